#include "plugin/CFenwrightPlugin.h"

#include <QtCore/QtEndian>

#include "framework/keyedData.h"
#include "framework/log.h"
#include "kxQtGUI/Action.h"
#include "plugin/QDataStreamQt43.h"

using namespace zov::InterfaceId;

namespace {

// A state holds the format's number, the product's name, the settings' version, the root's data and, only for `midi`,
// the assignments. Its last four bytes tell it from the bare data of old sessions.
constexpr int formatMarker = 202000000, settingsVersion = 0, newestSettingsVersion = 202000000;
constexpr quint32 trailer = 0xDEADBEEF;
const QString productName = "Zelk";

bool isStateId(int id) {
    return id == DataKey::State || id == DataKey::StateWithMidi || id == DataKey::AlternativeState ||
           id == DataKey::CheckedState;
}

bool hasTrailer(const QByteArray& bytes) {
    return bytes.size() > 4 && qFromBigEndian<quint32>(bytes.constEnd() - 4) == trailer;
}

std::vector<char> dataOf(Router& router, int id) {
    const auto bytes = askBytes(router, id);
    return {bytes.begin(), bytes.end()};
}

bool isOwnChunk(Router& router, int id) {
    for (int i = 0; const int own = router.chunkIdAt(i); ++i)
        if (own == id) return true;
    return false;
}

}  // namespace

CFenwrightPlugin::CFenwrightPlugin(zovPlugin::CExternalInterfaceAdapter* adapter) : adapter_(adapter) {
    addInterface(&stream_);
}

CFenwrightPlugin::~CFenwrightPlugin() {
    if (editor_) editor_->aboutToClose();
    router_.reset();
    editor_.reset();
    controller_.reset();
}

zov::CInterfaceComponent* CFenwrightPlugin::queryInterface(int id) {
    try {
        if (!router_ && (id == DspRoot || id == Editor)) build();
        if (!editor_ && id == Editor) buildEditor();
    } catch (const std::exception& error) {
        debugPrint(DebugMask::Always, "The instance can't be built: %s", error.what());
        return nullptr;
    }
    return CPlugin::queryInterface(id);
}

void CFenwrightPlugin::build() {
    auto* host = dynamic_cast<zovPlugin::IDSPParentInterface*>(adapter_);
    kxDSP* root = createRoot(host, &stream_);
    router_ = std::make_unique<Router>(root, host, dynamic_cast<zovPlugin::IAutomationInterface*>(adapter_));
    assignments_ = std::make_unique<InstanceAssignments>(*router_, host);
    addDefaultAssignments(*assignments_);
    addInterface(router_.get(), DspRoot);
    addInterface(dynamic_cast<zov::CInterfaceComponent*>(root), DspAsyncMidi);
    addInterface(assignments_.get());

    if (!editorCreators.controller) return;
    controller_ = editorCreators.controller(*this, *root);
    addInterface(controller_.get(), Controller);
    addInterface(controller_.get(), ProgramController);
    QObject::connect(assignments_.get(), &InstanceAssignments::programChange,
                     [this](int program) { controller_->programChange(program); });
}

void CFenwrightPlugin::buildEditor() {
    if (!editorCreators.editor) return;
    editor_ = editorCreators.editor(*this, controller_.get());
    addInterface(editor_.get(), Editor);
}

void CFenwrightPlugin::idle() {
    if (router_) router_->pollObserver();
    if (assignments_) assignments_->pollObserver();
    if (deferred_.empty()) return;
    const std::unique_ptr<Action> action = std::move(deferred_.front());
    deferred_.pop_front();
    action->trigger();
}

void CFenwrightPlugin::defer(std::unique_ptr<Action> action) {
    deferred_.push_back(std::move(action));
}

std::vector<char> CFenwrightPlugin::getChunk(int id) {
    if (!router_) return {};
    if (id != DataKey::State && id != DataKey::StateWithMidi)
        return id == DataKey::Latency || isOwnChunk(*router_, id) ? dataOf(*router_, id) : std::vector<char>();

    const std::vector<char> data = dataOf(*router_, id);
    QByteArray bytes;
    QDataStreamQt43 stream(&bytes, QIODevice::WriteOnly);
    stream << formatMarker << productName << settingsVersion;
    stream << QByteArray::fromRawData(data.data(), static_cast<int>(data.size()));
    if (id == DataKey::StateWithMidi) stream << assignments_->saveAssignments();
    stream << trailer;
    return {bytes.begin(), bytes.end()};
}

bool CFenwrightPlugin::setChunk(int id, const void* bytes, int length) {
    if (!router_) return false;
    if (isStateId(id)) {
        const QByteArray state = QByteArray::fromRawData(static_cast<const char*>(bytes), length);
        if (hasTrailer(state)) return readState(id, state);
    } else if (id == DataKey::PresetLoaded) {
        return tell(*router_, id);
    } else if (id != DataKey::HostControls && !isOwnChunk(*router_, id)) {
        return false;
    }
    return router_->setData(id, bytes, length);
}

bool CFenwrightPlugin::readState(int id, const QByteArray& bytes) {
    QDataStreamQt43 stream(bytes);
    qint32 marker, version = 0;
    QString product;
    stream >> marker >> product >> version;
    incompatibleSettings_ = version > newestSettingsVersion;
    if (incompatibleSettings_ && editorCreators.alert)
        defer(editorCreators.alert("incompatible settings",
                                   "The settings you are trying to load are incompatible with this version of the "
                                   "plug-in. \n Please upgrade to the latest version!"));
    if (editor_) editor_->setSettingsCompatible(!incompatibleSettings_);
    if (incompatibleSettings_) return true;

    QByteArray data;
    stream >> data;
    if (stream.status() != QDataStream::Ok) return false;
    bool taken = router_->setData(id, data.constData(), data.size());
    if (id == DataKey::StateWithMidi) {
        QByteArray assignments;
        stream >> assignments;
        taken |= assignments_->loadAssignments(assignments);
    }
    return taken;
}
