// What the piano roll doesn't show of its base.
#include "engine/patterns/PhrasePart.h"

#include <gtest/gtest.h>

#include "engine/core/N4Instance.h"
#include "engine/core/commonTypes.h"

using namespace Zov::N4;

namespace {

const ParameterRecord parameters[] = {
    {0, "Active", 0, 1, "", &onOffType},          {1, "Latch", 0, 0, "", &onOffType},
    {2, "Speed", 0, 0.25f, "", &phraseSpeedType}, {3, "Sync", 0, 0, "", &syncType},
    {4, "Depth", 0, 1, "", &percentType},         {5, "Groove", 0, 2.0f / 7, "", &grooveModeType},
};

// Strikes at the second half of each unit, at double speed.
class OffBeats : public PhrasePart {
public:
    OffBeats(kxDSP* owner, kxStreamInfo* stream, const Layout& layout) : PhrasePart(owner, stream, layout) {
        setParameterTable(parameters, 6, 6);
    }
    using PhrasePart::receiveScale;
    using PhrasePart::tellScale;

    void key(int velocity) {
        MidiEvent event = midiMessage(MidiEvent::NoteOn, 36, velocity);
        midiIn(event);
    }
    void run(int frames) {
        int flags = 0;
        process(nullptr, nullptr, frames, flags, 0);
    }

    std::vector<int> struckAt, stoppedAt;

private:
    std::optional<Loop> followPattern(int) override { return {}; }
    void keyDown(MidiEvent& event) override {
        hold(event, event.data1);
        trigger(0);
    }
    void locate() override {
        queue_.execute(MidiOutQueue::Clear);
        plan(findNext(starts_, std::identity()));
    }
    void handleQueuedEvent(QueuedEvent& entry, int offset) override {
        struckAt.push_back(offset);
        plan(stepOn(starts_, std::identity(), entry.id));
    }
    void stopped() override { stoppedAt.push_back(now()); }
    void plan(int index) { post({.kind = QueuedEvent::Own, .time = frameAt(shifted(starts_[index])), .id = index}); }

    std::array<double, 4> starts_ = {0.5, 1.5, 2.5, 3.5};
};

struct Owner : kxDSP_Parent {
    using kxDSP_Parent::kxDSP_Parent;
    bool setData(int key, const void* bytes, int) override {
        told +=
            (key == SequencerKey::Play ? "play " : "scale ") + std::to_string(*static_cast<const char*>(bytes)) + ";";
        return true;
    }
    std::string told;
};

struct PhrasePartTest : testing::Test {
    PhrasePartTest() { stream.setSampleRate(48000); }
    kxStreamInfo stream;
    Owner owner{nullptr};
    N4Instance instance{&owner, nullptr, &stream};
};

}  // namespace

TEST_F(PhrasePartTest, MayGrooveInQuarterNotesAndStopAfterAWhile) {
    OffBeats part(&instance, &stream, {4, 5, -1, 100, false, false});
    part.key(100);
    part.run(7950);
    part.key(0);
    part.run(64);
    part.run(64);
    EXPECT_EQ(part.struckAt, std::vector{50});
    EXPECT_EQ(part.stoppedAt, std::vector{36});
    EXPECT_TRUE(askBytes(part, SequencerKey::Groove).empty());

    // A key within that while keeps it going.
    part.key(100);
    part.key(0);
    part.run(99);
    part.key(100);
    part.run(99);
    EXPECT_TRUE(part.isRunning());
}

TEST_F(PhrasePartTest, TellsTheOwnerAtThePoll) {
    OffBeats part(&instance, &stream, {4, 5});
    part.key(100);
    part.key(0);
    part.run(1);
    EXPECT_EQ(owner.told, "");
    part.pollObserver();
    part.pollObserver();

    part.receiveScale({1, 9});
    part.tellScale(ScaleMessage{1, 9});
    part.tellScale(ScaleMessage{0, 9});
    part.tellScale(ScaleMessage{0, 9});
    EXPECT_EQ(owner.told, "play 1;play 0;scale 0;");
    EXPECT_FLOAT_EQ(ask<GrooveTable>(part, SequencerKey::Groove).value()[1], 0.25f / 3);
}
