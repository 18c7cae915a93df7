#include "plugin/PresetBrowser.h"

#include <QtCore/QDir>

#include "kxQtGUI/debugTrace.h"
#include "kxQtGUI/kxContextMenu.h"
#include "kxQtGUI/makerFolders.h"

namespace {

constexpr int deepestFolder = 4;
const QString userPrefix = "User/";  // stands before the paths of saved presets

QString untilDot(const QString& name) {
    return name.section('.', 0, 0);
}

QString realFolder(const QString& path) {  // without links, with a "/" at its end
    const QString real = QDir(path).canonicalPath();
    return real.endsWith('/') ? real : real + '/';
}

bool leavesFolder(const QString& path) {
    return QString(path).replace('\\', '/').split('/').contains("..");
}

}  // namespace

PresetBrowser::PresetBrowser(const QString& product, const QString& extension, const QStringList& variants,
                             const QString& folder)
    : extension_(extension), variants_(variants) {
    root_ = QDir::fromNativeSeparators(makerFolderPath(MakerFolder::Programs, product, folder));
    if (root_.isEmpty() || !QDir().mkpath(root_)) {
        debugTrace(" Error: PresetBrowser could not find PlugIns settings dir! \n");
        root_.clear();
        return;
    }
    root_ += '/';
    rescan();
}

PresetBrowser::~PresetBrowser() {
    for (QMenu* menu : subMenus_) delete menu;
}

void PresetBrowser::rescan() {
    outdated_ = false;
    if (root_.isEmpty()) return;
    std::map<int, QString> files;
    for (const auto& [caller, current] : current_)
        if (current.position >= 0) files[caller] = items_[current.position / variantCount()].file;
    items_.clear();
    QSet<QString> entered;
    scan(root_, {}, 0, entered);
    for (auto& [caller, current] : current_) {
        const QString& file = files[caller];
        const auto item = std::ranges::find(items_, file, &PresetItem::file);
        const int variant = std::max(current.position, 0) % variantCount();
        if (item == items_.end()) {
            current.position = -1;
            setCurrentItem(caller, current.name);
        } else {
            currentIndex_ = static_cast<int>(item - items_.begin());
            current.position = currentIndex_ * variantCount() + variant;
        }
    }
}

void PresetBrowser::scan(const QString& folder, const QString& shownFolder, int depth, QSet<QString>& entered) {
    // Links lead to some folders twice, or back up. Those of our own are listed where they really lie.
    const QString real = realFolder(folder), root = realFolder(root_);
    if (depth > 0 && (root.startsWith(real) || (real.startsWith(root) && QFileInfo(folder).isSymLink()))) return;
    if (entered.contains(real)) return;
    entered += real;

    const auto entries =
        QDir(folder).entryInfoList(QDir::Dirs | QDir::Files | QDir::NoDotAndDotDot, QDir::Name | QDir::DirsFirst);
    for (const QFileInfo& entry : entries) {
        const QString name = untilDot(entry.fileName()), path = entry.filePath();
        if (entry.isDir()) {
            if (!name.isEmpty() && depth < deepestFolder) scan(path, shownFolder + name + '/', depth + 1, entered);
        } else if (path.endsWith(extension_)) {
            items_.push_back({shownFolder, name, path.mid(root_.size()).chopped(extension_.size())});
        }
    }
}

QString PresetBrowser::itemName(int index) const {
    return index >= 0 && index < itemCount() ? items_[index].name : QString();
}

QString PresetBrowser::itemPath(int index) const {
    return index >= 0 && index < itemCount() ? items_[index].folder + items_[index].name : QString();
}

int PresetBrowser::indexOfName(const QString& name) const {
    for (int i = 0; i < itemCount(); ++i)
        if (items_[i].name.compare(name, Qt::CaseInsensitive) == 0) return i;
    return 0;
}

QString PresetBrowser::findItemPath(const QString& key) const {
    const auto isMeant = [&](int index) { return itemPath(index) + extension_ == key; };
    if (currentIndex_ < itemCount() && isMeant(currentIndex_)) return fileAt(currentIndex_);
    if (!QFileInfo::exists(root_ + key))
        for (int i = 0; i < itemCount(); ++i)
            if (isMeant(i)) return fileAt(i);
    return root_ + key;
}

QString PresetBrowser::currentItemPath() const {
    const auto current = current_.find(0);
    if (current == current_.end() || current->second.name.isEmpty()) return {};
    const QString& path = isCurrentItemCertain() ? current->second.file : current->second.name;
    return leavesFolder(path) ? QString() : root_ + path + extension_;
}

bool PresetBrowser::isCurrentItemCertain() const {
    const auto current = current_.find(0);
    return current != current_.end() && !current->second.file.isEmpty();
}

std::array<QString, 3> PresetBrowser::namesOf(int position) const {
    const int index = position / variantCount();
    const QString &file = items_[index].file, &variant = variants_[position % variantCount()];
    return {file + variant, userPrefix + file + variant, itemPath(index) + variant};
}

void PresetBrowser::setCurrentItem(int callerId, const QString& name) {
    if (outdated_) rescan();
    Current current{name, -1, {}};
    int meant = 0;
    std::ptrdiff_t best = 3;
    for (int position = 0; position < itemCount() * variantCount(); ++position) {
        const auto names = namesOf(position);
        const std::ptrdiff_t kind = std::ranges::find(names, name) - names.begin();
        meant += kind < 3;
        if (kind >= best) continue;
        best = kind;
        current.position = position;
    }
    if (current.position >= 0) {
        currentIndex_ = current.position / variantCount();
        // The name that menus show may have meant another file, which is gone.
        if (meant == 1 && best < 2) current.file = items_[currentIndex_].file;
    }
    current_[callerId] = current;
}

QString PresetBrowser::nameToKeep(const QString& path, bool saved) const {
    const QString file = (path.startsWith(root_) ? path.mid(root_.size()) : path).chopped(extension_.size());
    const auto meansAnother = [&](const QString& name) {
        for (int i = 0; i < itemCount(); ++i)
            if (items_[i].file != file && std::ranges::count(namesOf(i * variantCount()), name) > 0) return true;
        return false;
    };
    const QString usual = saved ? userPrefix + file : file, other = saved ? file : userPrefix + file;
    return meansAnother(usual) && !meansAnother(other) ? other : usual;
}

void PresetBrowser::nextPatch(int callerId, unsigned variantMask) {
    if (variantMask) step(callerId, variantMask, 1);
}

void PresetBrowser::previousPatch(int callerId, unsigned variantMask) {
    step(callerId, variantMask, -1);
}

void PresetBrowser::step(int callerId, unsigned variantMask, int direction) {
    if (outdated_) rescan();
    const int count = itemCount() * variantCount();
    if (count == 0) return;
    caller_ = callerId;
    int position = current_[callerId].position;
    if (position < 0 && direction < 0) position = 0;
    for (int tries = variantCount(); tries > 0; --tries) {
        position = (position + direction + count) % count;
        if (variantMask >> position % variantCount() & 1) break;
    }
    select(position);
}

// Stepping goes on from here even if the file can't be loaded.
void PresetBrowser::select(int position) {
    current_[caller_].position = position;
    currentIndex_ = position / variantCount();
    emit loadItem(caller_, itemPath(currentIndex_) + extension_, position % variantCount());
}

bool PresetBrowser::loadPatchByIndex(unsigned index) {
    if (index >= items_.size()) return false;
    select(static_cast<int>(index) * variantCount());
    return true;
}

void PresetBrowser::itemSelected(QAction* action) {
    bool isPosition = false;
    const int position = action->data().toInt(&isPosition);
    if (isPosition && position >= 0 && position < itemCount() * variantCount()) {
        select(position);
    } else {
        currentIndex_ = 0;
        emit loadUnknownItem(action->text());
    }
}

bool PresetBrowser::attachMenu(QMenu* menu, int callerId, unsigned variantMask) {
    rescan();
    caller_ = callerId;
    for (QMenu* old : subMenus_) delete old;
    subMenus_.clear();

    const int current = current_[callerId].position;
    const QString currentFolder = current < 0 ? QString() : items_[current / variantCount()].folder;
    const auto mark = [current](QAction* action, bool isCurrent) {
        if (current < 0) return;
        action->setCheckable(true);
        action->setChecked(isCurrent);
    };
    std::map<QString, QMenu*> menus{{"", menu}};  // by folder
    std::map<QString, int> alike;                 // how many entries of a menu would read the same
    for (const PresetItem& item : items_) ++alike[item.folder + item.name];
    for (int index = 0; index < itemCount(); ++index) {
        const PresetItem& item = items_[index];
        QMenu* parent = menu;
        for (int end = item.folder.indexOf('/'); end >= 0; end = item.folder.indexOf('/', end + 1)) {
            const QString folder = item.folder.left(end + 1);
            QMenu*& child = menus[folder];
            if (!child) {
                child = subMenu(parent, folder.section('/', -2, -2));
                mark(child->menuAction(), currentFolder.startsWith(folder));
            }
            parent = child;
        }
        const QString whole = item.file.mid(item.file.startsWith(item.folder) ? item.folder.size() : 0);
        const QString& name = alike[item.folder + item.name] > 1 ? whole : item.name;
        for (int variant = 0; variant < variantCount(); ++variant) {
            if (!(variantMask >> variant & 1)) continue;
            const int position = index * variantCount() + variant;
            QAction* action = parent->addAction(name + variants_[variant]);
            action->setData(position);
            mark(action, position == current);
        }
    }
    connect(menu, &QMenu::triggered, this, &PresetBrowser::itemSelected, Qt::UniqueConnection);
    return !items_.empty();
}

// In the looks of its parent.
QMenu* PresetBrowser::subMenu(QMenu* parent, const QString& title) {
    QMenu* menu;
    if (const auto* styled = dynamic_cast<kxContextMenu*>(parent)) {
        menu = new kxContextMenu(title, parent, styled->menuStyle());
    } else {
        menu = new QMenu(title, parent);
        menu->setAutoFillBackground(parent->autoFillBackground());
        menu->setPalette(parent->palette());
        menu->setFont(parent->font());
        menu->setWindowOpacity(parent->windowOpacity());
    }
    parent->addMenu(menu);
    subMenus_.emplace_back(menu);
    return menu;
}
