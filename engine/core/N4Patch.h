// A patch: a tree of named parts, rendered one after the other into the same buffers.
#pragma once

#include <mutex>
#include <string>
#include <vector>

#include "engine/core/HeldNotes.h"
#include "engine/core/N4Assignment.h"
#include "engine/core/N4PatchContext.h"
#include "engine/core/PartRecord.h"

namespace Zov::N4 {

// The audio thread renders, and hands in MIDI and transport notices. Parts are inserted, removed and read from XML on
// other threads, one at a time; that never disturbs a block that is being rendered. Parameters may be set by any
// thread.
class N4Patch : public kxDSP, public kxPartHost {
public:
    static constexpr int channelCount = SurroundChannel::Count;

    // Sources of assignments: 0..127 are the MIDI controllers.
    static constexpr int firstLaneSource = 186;  // twelve lanes of a loop automator

    N4Patch(N4Instance& owner, kxStreamInfo* stream);
    ~N4Patch() override;

    // Parts. Indices count the flattened tree.
    int partCount() const;
    kxDSP* part(int index) const;  // null outside the patch and for a part of unknown type
    // Inserts one part before the one that has this index, into the same group. Its index, or -1 when the element isn't
    // a part.
    int insertPart(int index, const XmlElement& part, std::string* message = nullptr);
    bool removePart(int index);  // with its sub-tree
    int partIndex(const kxDSP* part) const override;
    float partParameterValue(int part, int index) const override;
    void setPartParameter(int part, int index, float value);
    // Asks the parts that `part` stands in, the innermost first.
    const void* askParentPart(const kxDSP* part, int key, int& length) const;

    // Replaces everything. False, with nothing changed, when the element isn't a patch; what can't be used in it is
    // left out and told in the message.
    bool read(const XmlElement& patch, std::string* message = nullptr);
    XmlElement write() const;

    // For modules that run their children themselves; audio thread.
    // Renders one entry with what stands below it, in place in `channelCount` buffers.
    void renderPart(float* const* channels, int frames, int& flags, int offset, const PartEntry& entry);
    // Hands the event to an entry when its kind and the solo switches let it through.
    void sendMidi(const PartEntry& entry, MidiEvent& event);
    static void setBypassed(const PartEntry& entry, bool bypassed) { entry.record->bypassed = bypassed; }
    // For effects: switched on again, one that rested goes on where it was.
    static void setResting(const PartEntry& entry, bool resting) { entry.record->resting = resting; }
    // The buffers of output bus 0..31 for this block; bus 0 and every bus that leads nowhere are the main outputs.
    float* const* selectOutputBuffers(int bus, int channels);

    // Sets every destination of a source, value 0..1; audio thread. While any source drives a destination, the patch
    // keeps what others set there, and returns to it afterwards.
    void applyAssignments(int source, float value);
    void driveAssignments(int source, bool driven);

    const HeldNotes& heldNotes() const { return heldNotes_; }
    N4PatchContext& context() { return context_; }
    void freeAllVoices();  // audio thread, or while nobody renders

    bool setData(int key, const void* bytes, int length) override;
    const void* getData(int key, int& length) override;
    void setChildParameter(zovPlugin::IDSPInterface* child, int index, float value) override;
    bool prepare(kxStreamInfo* stream) override;
    void tempoChanged(int flags, double jump) override;
    // `out` are `channelCount` buffers in the engine's order, in which the parts work in place; `in` isn't used.
    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override;
    void setParameter(int index, float value) override;
    bool midiIn(MidiEvent& event) override;
    void pollObserver() override;
    bool isPart() const override { return false; }
    kxPartHost* partHost() override { return this; }
    N4Patch* patch() override { return this; }

private:
    struct Assignment : N4Assignment {
        int sourceNumber = 0;
        std::string name, destination;  // as written: "part/key", or a key of the patch itself
        PartRecord* record = nullptr;   // null: the patch itself
        int parameter = -1;             // -1: there is no such destination
        bool driven = false;            // by this source; audio thread

        // Of the destination, in the first assignment that leads there.
        std::atomic<int> driverCount{0};
        Relaxed<float> setValue = 0.0f;  // while anything drives it
        float drivenValue = 0;           // as the drivers left it; audio thread
    };
    // Everything that is exchanged as a whole when parts come and go.
    struct Tree {
        std::vector<std::shared_ptr<PartRecord>> records;  // in the order of the entries
        std::vector<PartEntry> entries;
        std::vector<std::shared_ptr<Assignment>> assignments;
        std::vector<PartRecord*> leaving;  // whose voices the audio thread has to free
        std::atomic<bool> entered{false};  // it has, and uses this tree
        std::vector<float> savedInputs;    // of parts that fade, one set of channels for each level of the tree
    };
    using TreeReader = RtPublished<Tree>::Reader;

    std::shared_ptr<PartRecord> createPart(const XmlElement& element, std::string* message);
    std::unique_ptr<Tree> copyTree() const;
    void publish(std::unique_ptr<Tree> tree);
    void readAssignment(Tree& tree, const XmlElement& element, std::string* message);
    void collectGarbage();
    void makeRoomForFades(Tree& tree) const;

    template <typename Visit>
    void forEachRunningPart(const Tree& tree, Visit visit);  // visit(kxDSP&)
    void updateState(const Tree& tree);
    void updateSolo(const Tree& tree);
    static void stopParts(const PartEntry& entry, PartRecord::BypassState state);  // with its sub-tree
    MidiEvent pitchEvent();
    void sendPitchState(const Tree& tree, std::uint8_t channel);
    void sendDown(const Tree& tree, MidiEvent& event);  // to the topmost parts, which pass it on
    static void sendToEffects(const Tree& tree, MidiEvent& event);
    void greet(kxDSP& part);  // tells a part that starts to run about state, tempo and pitch
    // A record that is null means the patch itself.
    static Assignment* keeperOf(const Tree& tree, const PartRecord* record, int parameter);  // may be null
    float presentValue(const PartRecord* record, int parameter) const;
    float valueAsSet(const Tree& tree, const PartRecord* record, int parameter) const;
    void keepTurned(Assignment& keeper) const;  // knobs set the part itself, past the patch
    void applyValue(PartRecord* record, int parameter, float value);
    void setValue(const Tree& tree, PartRecord* record, int parameter, float value);  // kept while it is driven

    N4PatchContext context_;
    HeldNotes heldNotes_;
    std::string title_, texts_[10];
    XmlElement system_;

    RtPublished<Tree> tree_;
    std::mutex edit_;                                   // held by whoever exchanges the tree
    std::vector<std::shared_ptr<PartRecord>> leaving_;  // parts that left, until the audio thread has let go of them
    int maxBlockSize_ = 0;
    int latency_ = 0;

    std::atomic<bool> stateChanged_{true}, pitchChanged_{true}, soloChanged_{false}, disabledNow_{false};
    Relaxed<std::uint8_t> anySolo_ = std::uint8_t{0};
    Relaxed<float> bend_ = 0.0f;      // -1..1
    Relaxed<float> fadeStep_ = 0.0f;  // per frame

    Tree* rendering_ = nullptr;  // while process() runs
    int fadeDepth_ = 0;
};

}  // namespace Zov::N4
