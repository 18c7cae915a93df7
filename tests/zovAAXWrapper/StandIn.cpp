#include "tests/zovAAXWrapper/StandIn.h"

#include <QtCore/QString>
#include <cstdarg>
#include <cstring>

#include "platform/os/desktop.h"
#include "zovAAXWrapper/ZOVAAX_GUI.h"
#include "zovAAXWrapper/ZOVAAX_Parameters.h"

namespace standIn {
namespace {

std::string name(int code) {
    std::string text;
    for (int shift = 24; shift >= 0; shift -= 8) text += static_cast<char>(code >> shift);
    return text;
}

class InitObject final : public zovPlugin::CInitObject, public zovPlugin::IRTASPluginInfoInterface {
public:
    InitObject() {
        ++world.initObjects;
        ++world.livingInitObjects;
        setId(zov::InterfaceId::PluginInfo);
        addInterface(this);
    }
    ~InitObject() override { --world.livingInitObjects; }
    const zovPlugin::PluginDescription& description() const override { return world.description; }

private:
    int count_ = 1;
    char* arguments_[2] = {const_cast<char*>("test"), nullptr};
    QCoreApplication application_{count_, arguments_};
};

}  // namespace

World world;

void reset() {
    static const kxParameterTypePercent percent;
    static const kxParameterTypeOnOff onOff;
    static const kxParameterTypeString list("One|Two|Three|Four");
    world = {};
    world.description.productId = fourCharCode("Zelk");
    world.description.vendorId = fourCharCode("Kxlm");
    world.description.productVersion = 1;
    world.description.productCategory = 2048;
    world.description.outputStemFormat = 1;
    world.description.midiChannelCount = 1;
    world.description.productNames = "Zelk\nZelk";
    world.description.vendorNames = "Zovantic";
    world.parameters = {
        {0, "Volume", 0, 0.25f, "Volume", &percent},
        {1, "Sync", 0, 0.5f, "Sync", &onOff},
        {2, "Hold", 0, 0.51f, "Hold", &onOff},
        {3, "Shape", 0, 0, "Shape", &list},
        {4, nullptr, 0, 0},
    };
    Os::setTimersByHand(true);
    zovPlugin::InitObjectFactory::instance().add(zovPlugin::initObjectName,
                                                 []() -> zovPlugin::CInitObject* { return new InitObject; });
    zovPlugin::PluginFactory::instance().add(
        zovPlugin::pluginInstanceName,
        [](zovPlugin::CExternalInterfaceAdapter* adapter) -> zovPlugin::CPlugin* { return new Plugin(adapter); });
}

void World::write(const char* format, ...) {
    if (silentLog) return;
    va_list arguments;
    va_start(arguments, format);
    log.push_back(QString::vasprintf(format, arguments).toStdString());
    va_end(arguments);
}

std::string World::takeLog() {
    std::string text;
    for (const std::string& line : log) text += (text.empty() ? "" : ", ") + line;
    log.clear();
    return text;
}

bool Root::setData(int key, const void* bytes, int length) {
    if (std::int32_t data[2]; key == fourCharCode("auxo") && length == sizeof data) {
        std::memcpy(data, bytes, sizeof data);
        world.write("auxo %d %d", data[0], data[1]);
    } else {
        world.write("data %s", name(key).c_str());
    }
    return true;
}

const void* Root::getData(int key, int& length) {
    const bool known = key == fourCharCode("ltcy") && world.latency > 0;
    length = known ? 4 : 0;
    return known ? &world.latency : nullptr;
}

int Root::chunkIdAt(int position) {
    return position < static_cast<int>(world.ownChunks.size()) ? world.ownChunks[position] : 0;
}

bool Root::setStreamInfo(zovPlugin::IStreamInfoInterface*) {
    world.write("prepare");
    return true;
}

void Root::tempoChanged(int flags, double jump) {
    world.write("transport %02x %g", flags, jump);
}

void Root::process(float* const*, float* const* out, int frames, int& flags, int) {
    world.write("process %d", frames);
    for (int side = 0; side < 2; ++side)
        for (int i = 0; i < frames; ++i)
            out[side][i] = (flags & zovPlugin::ProcessFlags::ClearOutputs ? 0 : out[side][i]) + world.outputs[side];
    flags = world.flagsAfterProcess;
}

void Root::setParameter(int index, float value) {
    world.write("set %d %g", index, value);
    if (index >= 0 && index < static_cast<int>(values.size())) values[index] = value;
}

bool Midi::midiInFromPort(MidiEvent& event, int port, int) {
    world.write("midi %d:%02x %02x %02x %02x", port, event.status, event.data1, event.data2, event.data3);
    return true;
}

bool Midi::midiIn(MidiEvent& event) {
    world.write("midi %02x %02x %02x %02x", event.status, event.data1, event.data2, event.data3);
    return true;
}

void Editor::getSize(int& width, int& height) {
    width = 1175;
    height = 585;
}
void Editor::reparent(void*, int, int) {
    world.write("reparent");
}
void Editor::detach() {
    world.write("detach");
}
void Editor::idle() {
    world.write("editor idle");
}
void Editor::parameterChanged(int index, float value) {
    world.write("show %d %g", index, value);
}
void Editor::highlightControl(int index, int colour) {
    world.write("highlight %d %d", index, colour);
}

bool Editor::restoreState(const char* bytes, long length, bool) {
    world.editorState.assign(bytes, static_cast<std::size_t>(length));
    world.write("editor state %s", world.editorState.c_str());
    return true;
}

const char* Editor::saveState(int& length) {
    if (world.editorState.empty()) return nullptr;
    length = static_cast<int>(world.editorState.size());
    return world.editorState.data();
}

Plugin* Plugin::last = nullptr;

Plugin::Plugin(zovPlugin::CExternalInterfaceAdapter* adapter) : adapter(adapter) {
    last = this;
    addInterface(&stream);
    addInterface(&root, zov::InterfaceId::DspRoot);
    addInterface(&midi, zov::InterfaceId::MidiInput);
    addInterface(&editor, zov::InterfaceId::Editor);
    for (std::size_t i = 0; i < world.parameters.size(); ++i) root.values[i] = world.parameters[i].defaultValue;
}

Plugin::~Plugin() {
    if (last == this) last = nullptr;
}

void Plugin::idle() {
    world.write("idle");
    if (const auto call = onIdle) call();  // which may delete this object
}

std::vector<char> Plugin::getChunk(int id) {
    const auto found = world.chunks.find(id);
    return found == world.chunks.end() ? std::vector<char>() : found->second;
}

bool Plugin::setChunk(int id, const void*, int length) {
    world.write("chunk %s %d", name(id).c_str(), length);
    return !world.refusesChunks;
}

Host::Host(aax::Stem stem, float sampleRate)
    : stem(stem),
      sampleRate(sampleRate),
      parameters(static_cast<aax::AAX_CInstrumentParameters*>(createEffectParameters())) {
    initResult = parameters->Initialize(this);
}

Host::~Host() = default;

aax::Result Host::GetSampleRate(float& rate) {
    rate = sampleRate;
    return sampleRate > 0 ? aax::Success : -1;
}

aax::Result Host::GetOutputStemFormat(aax::Stem& result) {
    result = stem;
    return aax::Success;
}

aax::Result Host::SetSignalLatency(std::int32_t samples) {
    world.write("latency %d", samples);
    return aax::Success;
}

void Host::ParameterGesture(const std::string& id, Gesture gesture, double value) {
    const char* names[] = {"touch", "edit", "release", "update"};
    world.write("%s %s %g", names[static_cast<int>(gesture)], id.c_str(), value);
}

aax::Result Host::SetViewSize(aax::Point size) {
    world.write("resize %gx%g", size.horizontal, size.vertical);
    return aax::Success;
}

aax::Result Host::GetModifiers(std::uint32_t& result) {
    result = modifiers;
    return aax::Success;
}

aax::Result Host::HandleParameterMouseDown(const std::string& id, std::uint32_t) {
    world.write("down %s", id.c_str());
    return aax::Success;
}

aax::Result Host::HandleParameterMouseUp(const std::string& id, std::uint32_t) {
    world.write("up %s", id.c_str());
    return aax::Success;
}

aax::AAX_CEffectGUI* Host::openView() {
    view.reset(createEffectGUI());
    view->Attach(parameters.get(), this);
    view->CreateViewContents();
    view->CreateViewContainer();
    return view.get();
}

void Host::closeView() {
    view->DeleteViewContainer();
    view.reset();
}

std::vector<char> record(const char* id, const std::vector<char>& data, std::int32_t size) {
    std::vector<char> bytes(sizeof(aax::ChunkRecord) + data.size());
    auto* header = reinterpret_cast<aax::ChunkRecord*>(bytes.data());
    header->size = size;
    header->chunk = static_cast<std::uint32_t>(fourCharCode(id));
    std::copy(data.begin(), data.end(), header->data());
    return bytes;
}

std::vector<char> Host::chunk(const char* id) {
    const auto code = static_cast<std::uint32_t>(fourCharCode(id));
    std::uint32_t size = 0;
    if (parameters->GetChunkSize(code, size)) return {};
    std::vector<char> bytes(sizeof(aax::ChunkRecord) + size);
    auto* header = reinterpret_cast<aax::ChunkRecord*>(bytes.data());
    if (parameters->GetChunk(code, header) || header->size != static_cast<std::int32_t>(size)) return {};
    return {bytes.begin() + sizeof(aax::ChunkRecord), bytes.end()};
}

void Host::restore(const char* id, const std::vector<char>& data) {
    const std::vector<char> bytes = record(id, data, static_cast<std::int32_t>(data.size()));
    parameters->SetChunk(static_cast<std::uint32_t>(fourCharCode(id)),
                         reinterpret_cast<const aax::ChunkRecord*>(bytes.data()));
}

bool Host::equals(const char* id, const std::vector<char>& data) {
    const std::vector<char> bytes = record(id, data, static_cast<std::int32_t>(data.size()));
    bool equal = false;
    parameters->CompareActiveChunk(reinterpret_cast<const aax::ChunkRecord*>(bytes.data()), equal);
    return equal;
}

}  // namespace standIn
