// The interfaces through which host binding, plug-in instance, engine and editor call each other, and the components
// that carry them, found by number.
#pragma once

#include <cstdint>
#include <map>
#include <string_view>

#include "framework/object.h"

struct MidiEvent;

// The first four characters, the first one in the highest byte; missing characters are 0.
constexpr std::int32_t fourCharCode(std::string_view text) {
    std::uint32_t code = 0;
    for (std::size_t i = 0; i < 4; ++i) code = code << 8 | (i < text.size() ? static_cast<std::uint8_t>(text[i]) : 0u);
    return static_cast<std::int32_t>(code);
}

namespace zov {

namespace InterfaceId {
enum : int {
    StreamInfo = 1,
    Automation = 2,
    MidiInput = 3,
    DspAsyncMidi = 4,
    Controller = 5,
    ProgramController = 6,
    DspRoot = 1002,
    DspParent = 1003,
    PluginInfo = 1004,
    Editor = 1005,
};
}

class CInterfaceComponent : public IObject {
public:
    virtual CInterfaceComponent* queryInterface(int id) { return id == id_ ? this : nullptr; }
    virtual void setOwner(CInterfaceComponent* owner) { owner_ = owner; }
    virtual bool isTopLevel() const { return !owner_ || owner_ == this; }
    virtual int getId() const { return id_; }
    virtual void setId(int id) { id_ = id; }

protected:
    CInterfaceComponent* owner_ = nullptr;
    int id_ = 0;
};

class CInterfaceCompound : public CInterfaceComponent {};

// Maps ids to components, none of which it owns. Callers cast what they get to the class that they expect.
class CMappedInterfaceCompound : public CInterfaceCompound {
public:
    CInterfaceComponent* queryInterface(int id) override;
    virtual CInterfaceComponent* addInterface(CInterfaceComponent* component);  // under the component's own id
    virtual bool removeInterface(int id);
    virtual bool removeInterface(CInterfaceComponent* component);
    // The component when it was entered, null when the id is taken: an entry is never replaced.
    virtual CInterfaceComponent* addInterface(CInterfaceComponent* component, int id);
    virtual int clearInterfaces();  // how many there were

private:
    std::map<int, CInterfaceComponent*> components_;
};

}  // namespace zov

namespace zovPlugin {

class IDSPInterface;

class IStreamInfoInterface {
public:
    virtual ~IStreamInfoInterface() = default;
};

// What a DSP node answers to its children, and the host binding to the DSP root.
// Keys are small numbers for one module's own data, four-character codes for data that crosses layers.
class IDSPParentInterface {
public:
    virtual ~IDSPParentInterface() = default;
    virtual bool setData(int key, const void* bytes, int length) = 0;  // false when the key or length isn't taken
    virtual const void* getData(int key, int& length) = 0;  // bytes stay the node's own; null and 0 when there are none
    virtual int chunkIdAt(int position) = 0;                // 0 past the last
    virtual void setChildParameter(IDSPInterface* child, int index, float value) = 0;
    virtual void childNotification(IDSPInterface* child, int index) = 0;
};

}  // namespace zovPlugin

struct ParameterRecord;

namespace zovPlugin {

// Bits of tempoChanged().
namespace Transport {
enum : int { Playing = 1, Stopped = 2, Started = 4, Jumped = 8, Tempo = 0x20, Meter = 0x40 };
}

// Bits of the flags word of process(). The width bits say which channels beyond left and right are in use.
namespace ProcessFlags {
enum : int {
    InputSilent = 1,   // set by the caller
    OutputSilent = 2,  // left set by a module that added no sound
    ClearOutputs = 4,  // the outputs hold nothing yet
    SurroundSides = 0x100000,
    Centre = 0x200000,
    LowFrequency = 0x400000,
    ExtraSides = 0x800000,
};
}

class IDSPInterface : public IDSPParentInterface {
public:
    virtual void release() = 0;  // tells the observers and deletes the node
    virtual bool setStreamInfo(IStreamInfoInterface* info) = 0;
    virtual void tempoChanged(int flags, double jump) = 0;  // jump in quarter notes, with Transport::Jumped
    virtual void process(float* const* in, float* const* out, int frames, int& flags, int offset) = 0;
    virtual int getParameterCount(bool all) = 0;  // all, or those shown to the host
    virtual void setParameter(int index, float value) = 0;
    virtual float getParameter(int index) = 0;
    virtual const ParameterRecord* getParameterInfo(int index) = 0;
    virtual float valueOffset(int index, bool& valid) = 0;  // what modulation adds to the set value
    virtual bool isAutomatable(int index) = 0;
    virtual int childParameterMapping(IDSPInterface* child, int index) = 0;  // own index of a child's parameter, or -1
};

class IMIDIInterface {
public:
    virtual ~IMIDIInterface() = default;
    virtual bool midiInFromPort(MidiEvent& event, int port, int flag) = 0;
    virtual bool midiIn(MidiEvent& event) = 0;
    virtual void pollObserver() = 0;  // every 50 ms on the user-interface thread
    virtual const void* pendingData(int& length) {
        length = 0;
        return nullptr;
    }
};

// The host's automation of its parameters; index is the host's.
class IAutomationInterface {
public:
    virtual ~IAutomationInterface() = default;
    virtual void touch(int index) = 0;
    virtual void setValue(int index, float value) = 0;
    virtual void release(int index) = 0;
    virtual bool parameterClicked(int index) = 0;
};

// The controller assignments as the DSP root meets them: it only names those that a new instance starts with.
class IAssignmentTable {
public:
    virtual ~IAssignmentTable() = default;
    virtual void append(int controller, IDSPInterface* node, int parameter) = 0;  // full range, active
};

// Takes MIDI from the user-interface thread for the audio thread.
class IDSPAsyncMidiInterface {
public:
    virtual ~IDSPAsyncMidiInterface() = default;
    virtual bool send(const std::uint8_t* threeBytes) = 0;  // false when the message was dropped
};

}  // namespace zovPlugin
