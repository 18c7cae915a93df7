// What an AAX host offers to a plug-in, as far as this one asks for it. Every call returns Success or an error code.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace aax {

using Result = std::int32_t;
enum : Result {
    Success = 0,
    ErrorNullObject = -20004,
    ErrorInvalidChunkIndex = -20006,
    ErrorIncorrectChunkSize = -20008,
    ErrorInvalidParameter = -20099,  // no parameter of that id
};

// Channel layouts; the low half counts the channels.
enum class Stem : std::uint32_t {
    None = 0xFF9C0000,
    Mono = 0x00000001,
    Stereo = 0x00010002,
    LCR = 0x00020003,
    Quad = 0x00040004,
    Surround50 = 0x00050005,
    Surround51 = 0x00060006,
    Surround70 = 0x00090007,
    Surround71 = 0x000A0008,
};
constexpr int channelCount(Stem stem) {
    return static_cast<int>(static_cast<std::uint32_t>(stem) & 0xFFFF);
}

// ---- rendering

struct MidiPacket {
    std::uint32_t time;  // frame within the call
    std::uint32_t length;
    std::uint8_t data[4];
    std::uint32_t immediate;
};

struct MidiBuffer {
    std::int32_t count;
    MidiPacket* packets;  // ascending times
};

class MidiNode {
public:
    virtual ~MidiNode() = default;
    virtual MidiBuffer* GetNodeBuffer() = 0;
};

class Transport {
public:
    virtual ~Transport() = default;
    virtual Result IsTransportPlaying(bool& playing) = 0;
    virtual Result GetCurrentTempo(double& quarterNotesPerMinute) = 0;
    virtual Result GetCurrentMeter(std::int32_t& numerator, std::int32_t& denominator) = 0;
    virtual Result GetCurrentNativeSampleLocation(std::int64_t& sample) = 0;
    // Bars from 0, beats in quarter notes from 1, 960000 ticks a quarter note.
    virtual Result GetBarBeatPosition(std::int32_t& bars, std::int32_t& beats, std::int64_t& ticks,
                                      std::int64_t sample) = 0;
};

class TransportNode {
public:
    virtual ~TransportNode() = default;
    virtual Transport* GetTransport() = 0;
};

struct RenderContext {
    float** inputs;   // the main channels
    float** outputs;  // the main channels, then left and right of each auxiliary output; null when not connected
    std::int32_t* frames;
    MidiNode* midi;
    TransportNode* transport;
    MidiNode** extraMidi;
};

// ---- one instance

class Controller {
public:
    virtual ~Controller() = default;
    virtual Result GetSampleRate(float& rate) = 0;
    virtual Result GetOutputStemFormat(Stem& stem) = 0;
    virtual Result SetSignalLatency(std::int32_t samples) = 0;

    // What the plug-in does with a parameter, for the host to record; user-interface thread.
    enum class Gesture { Touch, Set, Release, Update };
    virtual void ParameterGesture(const std::string& id, Gesture gesture, double value) = 0;
};

struct Point {
    float vertical, horizontal;
};

class ViewContainer {
public:
    enum : std::int32_t { NativeView = 1, NativeWindow = 3 };  // GetType(); NativeWindow: GetPtr() is the X11 window

    virtual ~ViewContainer() = default;
    virtual std::int32_t GetType() = 0;
    virtual void* GetPtr() = 0;
    virtual Result SetViewSize(Point size) = 0;
    virtual Result GetModifiers(std::uint32_t& modifiers) = 0;  // 8 Ctrl, 2 the second key of the automation menu
    virtual Result HandleParameterMouseDown(const std::string& id, std::uint32_t modifiers) = 0;
    virtual Result HandleParameterMouseUp(const std::string& id, std::uint32_t modifiers) = 0;
};

// A piece of state in the host's session. The data follow the header; numbers are in native byte order.
struct ChunkRecord {
    std::int32_t size;  // of the data
    std::int32_t version;
    std::uint32_t manufacturer, product, plugin, chunk;  // four-character codes
    char name[32];

    char* data() { return reinterpret_cast<char*>(this + 1); }
    const char* data() const { return reinterpret_cast<const char*>(this + 1); }
};
static_assert(sizeof(ChunkRecord) == 56);

// ---- describing the plug-in

// One variant of an instrument.
struct InstrumentSetup {
    struct AuxOutput {
        Stem stem;
        std::string name;
    };

    bool needsGlobalMidi = false;
    std::string globalMidiName;
    std::uint32_t globalMidiMask = 0;  // kinds of events
    bool needsInputMidi = false;
    std::string inputMidiName;
    std::uint32_t inputMidiChannels = 0;  // one bit for each channel
    std::int32_t extraInputMidiNodes = 0;
    bool needsTransport = false;
    std::string transportName;
    std::vector<AuxOutput> auxOutputs;
    Stem inputStem = Stem::None, outputStem = Stem::None;
    bool hostMakesEditor = false;
    bool canBypass = false;
    std::uint32_t manufacturer = 0, product = 0, plugin = 0;
};

class PropertyMap {
public:
    virtual ~PropertyMap() = default;
    virtual Result AddProperty(std::int32_t id, std::int32_t value) = 0;
};

class AAX_CEffectParameters;
class AAX_CEffectGUI;

// The host owns what it hands out here.
class Descriptor {
public:
    enum : std::int32_t { PageTable = 1 };  // type of a resource

    virtual ~Descriptor() = default;
    virtual Result AddName(const std::string& name) = 0;
    virtual Result AddCategory(std::uint32_t category) = 0;
    virtual Result AddResourceInfo(std::int32_t type, const std::string& name) = 0;
    virtual Result AddInstrument(const InstrumentSetup& variant) = 0;
    virtual PropertyMap* NewPropertyMap() = 0;
    virtual Result SetProperties(PropertyMap* properties) = 0;
    virtual Result AddProcPtr(AAX_CEffectParameters* (*create)()) = 0;
    virtual Result AddProcPtr(AAX_CEffectGUI* (*create)()) = 0;
};

class Collection {
public:
    virtual ~Collection() = default;
    virtual Descriptor* NewDescriptor() = 0;
    virtual Result AddEffect(const std::string& id, Descriptor* effect) = 0;
    virtual Result SetManufacturerName(const std::string& name) = 0;
    virtual Result AddPackageName(const std::string& name) = 0;
    virtual Result SetPackageVersion(std::uint32_t version) = 0;
    virtual void Assertion(const char* file, int line, const char* text) = 0;  // something that should not happen did
};

// What a plug-in library exports as `zelkModule`.
struct Module {
    Result (*describe)(Collection& collection);
    // The plug-in's windows and timers live on the host's user-interface thread, which spends its spare time here.
    void (*pumpEvents)(int milliseconds);
    // Runs the plug-in's timers by hand, for a host whose time isn't that of the clock; from then on only so.
    void (*fireTimers)(int times);
};

}  // namespace aax
