#include "editor/ZelkController.h"

#include <QtCore/QDir>

#include "editor/CallAction.h"
#include "editor/prompts.h"
#include "platform/os/desktop.h"
#include "plugin/CFenwrightPlugin.h"
#include "synth/dataKeys.h"
#include "synth/parameters.h"
#include "synth/shapers/Shaper.h"

using namespace ZelkRootData;

namespace {

constexpr int lastProgramNumber = 127;

const char* const groupTitles[] = {"Basic Modules",      "Filtering Modules", "Effect Modules",
                                   "Rhythmical Modules", "Time Modules",      "Tools",
                                   "Wave-Based Modules"};

}  // namespace

ZelkController::ZelkController(CFenwrightPlugin& plugin, kxDSP& root)
    : ActionNode(&root),
      plugin_(plugin),
      root_(root),
      rootProxy_(&root, this),
      browser_("Zelk", ".tfx", QStringList(""), "Presets"),
      morphFolder_(QDir::cleanPath(browser_.presetFolder() + "../Morph")) {
    setNodeName("ZelkController");
    setId(zov::InterfaceId::Controller);
    rootProxy_.attach();
    connect(&browser_, &PresetBrowser::loadItem, this, &ZelkController::loadItem);
    connect(&browser_, &PresetBrowser::fixItem, this, &ZelkController::fixItem);
    if (!browser_.presetFolder().isEmpty()) QDir().mkpath(morphFolder_);

    const auto add = [this](const QString& name, auto work) { addAction(name, std::make_unique<CallAction>(work)); };
    add("PresetRight", [this] { stepPreset(1); });
    add("PresetLeft", [this] { stepPreset(-1); });
    add("SavePatch", [this](QWidget*) { savePatch(); });
    add("OpenPatchMenu", [this](QWidget* button) { showPresetMenu(button); });
    add("Randomize", [this] { randomize(); });
    add("ApplyEasy", [this] { send(ApplyMacros); });

    const char* const waves[] = {"", "21", "22"};
    for (int slot = 0; slot < 3; ++slot) {
        const QString ending = waves[slot];
        add("LoadWave" + ending, [=, this](QWidget*) { loadWave(slot); });
        add("PrevWave" + ending, [=, this] { stepWave(slot, -1); });
        add("NextWave" + ending, [=, this] { stepWave(slot, 1); });
        if (slot > 0) add("ClearWave" + ending, [=, this] { clearWave(slot); });
    }
    for (int slot = 0; slot < Zov::Spectral::slotCount; ++slot)
        add(QString("ShowShaper%1Menu").arg(slot + 1), [=, this](QWidget* button) { showModuleMenu(button, slot); });

    for (int corner = 0; corner < 4; ++corner)
        add(QString("MorphState") + "ABCD"[corner], [=, this] { selectMorphState(corner); });
    add("ShowMorphDiscMenu", [this](QWidget* button) { showMorphDiscMenu(button); });
    add("ClearPath", [this] { send(ClearPath); });
    add("AssignUserMorph",
        [this] { send(Os::pressedModifiers() & Qt::ShiftModifier ? ReleaseUserTarget : ToggleAssigning); });
    add("ClearMorphButtonsIfNotUsed", [this] { send(ReleaseEqualValues); });
    add("ShowInfo", [this](QWidget* sender) { emit showInfo(sender->objectName()); });
    send(DebugText, QString());
}

ZelkController::~ZelkController() {
    delete menu_;
}

// The root knows which preset its sound is, whoever has loaded it.
void ZelkController::notify(kxDSP*, int kind, int index, float, const void*, int) {
    if (kind != DataChanged) return;
    if (index == PresetPath) browser_.setCurrentItem(0, text(PresetPath));
    if (index == StateRead) browser_.setOutdated();  // a session or preset was saved: there may be new files
}

void ZelkController::programChange(int program) {
    const int last = std::exchange(lastProgram_, program);
    if (program == last) return;
    const bool roundTheEnd = last == lastProgramNumber && program == 0;
    const bool roundTheStart = last == 0 && program == lastProgramNumber;
    stepPreset(roundTheEnd || (last < program && !roundTheStart) ? 1 : -1);
}

void ZelkController::loadDefaultPreset() {
    browser_.loadPatchByIndex(browser_.indexOfName("Default"));
}

void ZelkController::Loading::tell(bool isLoading) {
    ::tell(root_, ZelkRootData::Loading, isLoading);
}

// Menus.

kxContextMenu* ZelkController::newMenu(const QString& title) {
    if (menu_) menu_->deleteLater();
    menu_ = new ZelkMenu(title, editor_);
    return menu_;
}

void ZelkController::popUp(QMenu* menu, const QWidget* button) {
    menu->popup(button->mapToGlobal(QPoint(3, button->height() - 3)));
}

void ZelkController::showPresetMenu(QWidget* button) {
    kxContextMenu* menu = newMenu("");
    if (!browser_.attachMenu(menu, 0, 1)) return;
    connect(menu, &QMenu::triggered, this, [this] {  // after the browser
        if (!unreadablePreset_.isEmpty())
            Prompts::warn(editor_, tr("Load Setting"), tr("The file could not be read:\n%1").arg(unreadablePreset_));
    });
    popUp(menu, button);
}

void ZelkController::showModuleMenu(QWidget* button, int slot) {
    kxContextMenu* menu = newMenu("Additive Modules");
    const QString current = text(ShaperName + slot);
    menu->addAction("None");
    std::map<int, QMenu*> groups;
    for (const Zov::Spectral::Shaper* kind : Zov::Spectral::allShapers()) {
        QMenu*& group = groups[kind->group];
        if (!group) menu->addMenu(group = new ZelkMenu(groupTitles[kind->group], menu));
        QAction* entry = group->addAction(kind->name);
        if (entry->text() == current) {
            for (QAction* mark : {entry, group->menuAction()}) {
                mark->setCheckable(true);
                mark->setChecked(true);
            }
        }
        const bool isTaken = (entry->text() == "Wave" && number(WaveShaperSlot, -1) >= 0) ||
                             (entry->text() == "Double Wave" && number(DoubleWaveShaperSlot, -1) >= 0);
        entry->setEnabled(!isTaken);  // there can be only one of each
    }
    connect(menu, &QMenu::triggered, this, [=, this](QAction* entry) { send(SetShaper + slot, entry->text()); });
    popUp(menu, button);
}
