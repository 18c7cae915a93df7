// A plug-in object that does nothing but write down what the binding asks of it, and a host that does the same.
#pragma once

#include <QtCore/QCoreApplication>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "framework/kxDSP.h"
#include "framework/kxParameterType.h"
#include "framework/kxStreamInfo.h"
#include "framework/plugin.h"
#include "platform/aax/effect.h"

namespace standIn {

// What the next objects will be like, and what they did. A test starts from the defaults.
struct World {
    zovPlugin::PluginDescription description;
    std::vector<ParameterRecord> parameters;
    std::vector<int> ownChunks;
    std::map<int, std::vector<char>> chunks;  // what getChunk() answers
    std::string editorState;
    std::int32_t latency = 0;
    bool refusesChunks = false;
    int flagsAfterProcess = 0;  // what process() leaves in the flags word
    float outputs[2] = {0, 0};  // added to left and right
    bool silentLog = false;     // for renders that may not allocate

    int initObjects = 0, livingInitObjects = 0;
    std::vector<std::string> log;
    void write(const char* format, ...) __attribute__((format(printf, 2, 3)));
    std::string takeLog();  // joined by ", "
};
extern World world;
void reset();

class Root final : public zov::CInterfaceComponent, public zovPlugin::IDSPInterface {
public:
    bool setData(int key, const void* bytes, int length) override;
    const void* getData(int key, int& length) override;
    int chunkIdAt(int position) override;
    void setChildParameter(IDSPInterface*, int, float) override {}
    void childNotification(IDSPInterface*, int) override {}
    void release() override {}
    bool setStreamInfo(zovPlugin::IStreamInfoInterface*) override;
    void tempoChanged(int flags, double jump) override;
    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override;
    int getParameterCount(bool) override { return static_cast<int>(values.size()); }
    void setParameter(int index, float value) override;
    float getParameter(int index) override { return values[index]; }
    const ParameterRecord* getParameterInfo(int index) override { return &world.parameters[index]; }
    float valueOffset(int, bool&) override { return 0; }
    bool isAutomatable(int index) override { return index != lockedIndex; }
    int childParameterMapping(IDSPInterface*, int) override { return -1; }

    std::vector<Relaxed<float>> values = std::vector<Relaxed<float>>(world.parameters.size());
    int lockedIndex = -1;
};

class Midi final : public zov::CInterfaceComponent, public zovPlugin::IMIDIInterface {
public:
    bool midiInFromPort(MidiEvent& event, int port, int) override;
    bool midiIn(MidiEvent& event) override;
    void pollObserver() override {}
};

class Editor final : public zov::CInterfaceComponent, public zovPlugin::IRTASGUIInterface {
public:
    void getSize(int& width, int& height) override;
    void reparent(void* window, int, int) override;
    void detach() override;
    void idle() override;
    void parameterChanged(int index, float value) override;
    void highlightControl(int index, int colour) override;
    int getControlIndexFromPoint(int, int) override { return -1; }
    void repaintArea(int, int, int, int) override {}
    void setModifierGetter(std::unique_ptr<ModifierGetter> getter) override { modifiers = std::move(getter); }
    bool restoreState(const char* bytes, long length, bool) override;
    const char* saveState(int& length) override;

    std::unique_ptr<ModifierGetter> modifiers;
};

class Plugin final : public zovPlugin::CPlugin {
public:
    explicit Plugin(zovPlugin::CExternalInterfaceAdapter* adapter);
    ~Plugin() override;
    void idle() override;
    std::vector<char> getChunk(int id) override;
    bool setChunk(int id, const void* bytes, int length) override;

    static Plugin* last;  // null once it is gone
    zovPlugin::CExternalInterfaceAdapter* adapter;
    kxStreamInfo stream;
    Root root;
    Midi midi;
    Editor editor;
    std::function<void()> onIdle;
};

// A host around one instance.
class Host final : public aax::Controller, public aax::ViewContainer {
public:
    explicit Host(aax::Stem stem = aax::Stem::Stereo, float sampleRate = 44100);
    ~Host() override;

    aax::Result GetSampleRate(float& rate) override;
    aax::Result GetOutputStemFormat(aax::Stem& result) override;
    aax::Result SetSignalLatency(std::int32_t samples) override;
    void ParameterGesture(const std::string& id, Gesture gesture, double value) override;

    std::int32_t GetType() override { return viewType; }
    void* GetPtr() override { return this; }
    aax::Result SetViewSize(aax::Point size) override;
    aax::Result GetModifiers(std::uint32_t& result) override;
    aax::Result HandleParameterMouseDown(const std::string& id, std::uint32_t) override;
    aax::Result HandleParameterMouseUp(const std::string& id, std::uint32_t) override;

    aax::AAX_CEffectGUI* openView();
    void closeView();
    std::vector<char> chunk(const char* id);  // size, then data; empty on failure
    void restore(const char* id, const std::vector<char>& data);
    bool equals(const char* id, const std::vector<char>& data);

    aax::Stem stem;
    float sampleRate;
    std::uint32_t modifiers = 0;
    std::int32_t viewType = NativeWindow;
    aax::Result initResult;
    std::unique_ptr<aax::AAX_CInstrumentParameters> parameters;
    std::unique_ptr<aax::AAX_CEffectGUI> view;
};

std::vector<char> record(const char* id, const std::vector<char>& data, std::int32_t size);

}  // namespace standIn
