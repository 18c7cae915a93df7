// Base of every DSP node: engine modules, parts, patches, instances and the product's root.
#pragma once

#include <map>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "framework/MidiEvent.h"
#include "framework/interfaces.h"
#include "framework/kxParameterType.h"
#include "framework/kxStreamInfo.h"
#include "framework/observer.h"

// One row of a module's parameter table. Tables are static and constant; a module whose records change keeps copies of
// its own and answers them from getParameterInfo().
struct ParameterRecord {
    static constexpr int text = fourCharCode("text");

    int index;
    const char* key;  // name in patches, automation and paths; null for a gap
    int flags;        // 0, `text` a data slot, `butn` a momentary button, or a module's own small group number
    float defaultValue;
    const char* label = nullptr;
    const kxParameterType* type = nullptr;
    const char* info = nullptr;
    int style = 0;  // 1 and 3: no MIDI learn
    int spare[2] = {};

    // Set as data under its index, not as a value.
    bool isDataSlot() const { return flags == text || (key && !type); }
};

namespace Zov::N4 {
class N4Patch;
class N4Instance;
struct PatchState;
}  // namespace Zov::N4

// What a patch keeps for its parts beside their own values.
class kxPartHost {
public:
    virtual ~kxPartHost() = default;
    virtual int partIndex(const kxDSP* part) const = 0;               // -1 when it isn't one of the patch's parts
    virtual float partParameterValue(int part, int index) const = 0;  // as set, not as modulated
};

// Parameters are normalised 0..1; any thread may set and read them. `process`, `midiIn`, `setParameter` and
// `tempoChanged` run on the audio thread too: they neither allocate, lock nor call the system.
class kxDSP : public zov::Node, public zovPlugin::IDSPInterface, public zovPlugin::IMIDIInterface {
public:
    // Indices under which a patch keeps each part's mute and solo.
    static constexpr int muteIndex = fourCharCode("mute");
    static constexpr int soloIndex = fourCharCode("solo");

    class kxParameter : public IAttribute {
    public:
        kxParameter(kxDSP* node, int index) : node(node), index(index) {}
        kxDSP* const node;
        const int index;
    };

    // The owner is the patch or the module that embeds this one; it may be null.
    kxDSP(zov::Node* owner, kxStreamInfo* stream);
    ~kxDSP() override;

    // Binds the table, sets every value to its default and offers it as an attribute; a repeated key means the later
    // index. Does not call setParameter().
    void setParameterTable(const ParameterRecord* table, int shown, int total);

    bool setData(int key, const void* bytes, int length) override;
    const void* getData(int key, int& length) override;
    // What a patch keeps of a data slot, borrowed until the next call: getData()'s answer, unless that moves by itself.
    virtual std::span<const char> savedData(int index);
    int chunkIdAt(int) override { return 0; }
    void setChildParameter(zovPlugin::IDSPInterface* child, int index, float value) override;
    void childNotification(zovPlugin::IDSPInterface*, int) override {}

    void release() override;
    bool setStreamInfo(zovPlugin::IStreamInfoInterface* info) override;
    virtual bool prepare(kxStreamInfo* stream);  // null: back to silence at the rate it has
    void tempoChanged(int, double) override {}
    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override;
    int getParameterCount(bool all) override { return all ? total_ : shown_; }
    void setParameter(int index, float value) override;           // stores, calls changed() and reports
    float getParameter(int index) override;                       // 0 outside the table
    const ParameterRecord* getParameterInfo(int index) override;  // null outside the table
    float valueOffset(int index, bool& valid) override;
    bool isAutomatable(int) override { return true; }
    int childParameterMapping(zovPlugin::IDSPInterface*, int) override { return -1; }

    bool midiInFromPort(MidiEvent& event, int, int) override { return midiIn(event); }
    bool midiIn(MidiEvent&) override { return false; }
    void pollObserver() override;

    // The patch's notices to its parts. They come on the audio thread, where setData() never does.
    virtual void patchStateChanged(const Zov::N4::PatchState&) {}
    virtual void patchDisabled() {}  // what could sound for ever has to end

    IAttribute* getAttribute(std::string_view name) override;

    virtual bool isPart() const { return true; }        // counts as a part of the patch that is its parent
    virtual kxPartHost* partHost() { return nullptr; }  // a patch answers itself
    virtual Zov::N4::N4Patch* patch();                  // the patch this node stands in; null outside one
    virtual Zov::N4::N4Instance* instance();            // the engine instance
    zov::Node* instanceOwner();                         // the node that owns the engine instance; may be null

    // The observer chain, made on first use; user-interface thread.
    N4ObserverChain& observers();
    void report(int kind, int index, float value = 0, const void* data = nullptr, int extra = 0);

    static const ParameterRecord* muteOrSoloRecord(int index);  // null for any other index

protected:
    void applyParameters();  // sets every parameter to the value it has

    // How process() learns of changes: it asks takeChange() at the start of a block and then derives all it needs from
    // the stored values, in one place. setParameter() and prepare() call changed(); any thread may.
    void changed() { changed_.store(true, std::memory_order_release); }
    bool isChanged() const { return changed_.load(std::memory_order_acquire); }
    bool takeChange() { return isChanged() && changed_.exchange(false, std::memory_order_acquire); }

    // The stored value as its type in the bound table reads it: in its unit, as the place in a list, as a switch.
    float realValue(int index) const { return table_[index].type->realValue(values_[index]); }
    int stepOf(int index) const { return table_[index].type->stepOf(values_[index]); }
    bool switchedOn(int index) const { return values_[index] > 0.5f; }

    kxStreamInfo* stream_;
    int shown_ = 0, total_ = 0;

private:
    const ParameterRecord* table_ = nullptr;
    std::vector<Relaxed<float>> values_;
    std::vector<std::unique_ptr<kxParameter>> attributes_;
    std::map<std::string, kxParameter*, std::less<>> attributesByKey_;
    std::atomic<N4ObserverChain*> observers_{nullptr};
    std::atomic<bool> changed_{true};
};

// A node that is nothing but somebody's DSP parent: the host binding.
class kxDSP_Parent : public zov::Node, public zovPlugin::IDSPParentInterface {
public:
    using zov::Node::Node;
    bool setData(int, const void*, int) override { return false; }
    const void* getData(int, int& length) override {
        length = 0;
        return nullptr;
    }
    int chunkIdAt(int) override { return 0; }
    void setChildParameter(zovPlugin::IDSPInterface*, int, float) override {}
    void childNotification(zovPlugin::IDSPInterface*, int) override {}
};
