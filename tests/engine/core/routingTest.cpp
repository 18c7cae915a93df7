// How events and notices reach the parts of a patch.
#include <gtest/gtest.h>

#include "engine/core/patchParameters.h"
#include "tests/engine/core/testEngine.h"

namespace Zov::N4 {
namespace {

// Halves each bend on its way down.
class Bender : public N4MidiPart {
public:
    using N4MidiPart::N4MidiPart;
    bool midiIn(MidiEvent& event) override {
        MidiEvent bent = event;
        if (event.status == MidiEvent::PitchState) bent.pitch /= 2;
        return N4MidiPart::midiIn(bent);
    }
};
const RegisteredModule<Bender> bender("Bender", MidiModule);

std::vector<float> takeBends(TestModule& part) {
    std::vector<float> bends;
    for (const MidiEvent& event : std::exchange(part.log.events, {}))
        if (event.status == MidiEvent::PitchState) bends.push_back(event.pitch);
    return bends;
}

TEST(Routing, PitchStateGoesDownTheTreeOnceAndToEffectsDirectly) {
    TestEngine engine("<N4Part Type='Bender' Children='2'/><N4Part Type='Tone'/><N4Part Type='Double'/>");
    engine.render();
    TestModule &player = engine.part(1), &effect = engine.part(2);
    player.recording = effect.recording = true;

    engine.midi(0xE0, 0x7F, 0x7F);
    EXPECT_EQ(takeBends(player), std::vector{0.5f});
    EXPECT_EQ(takeBends(effect), std::vector{1.0f});

    engine.patch().setParameter(PatchParameter::Cents, 0.6f);
    engine.render();
    EXPECT_EQ(takeBends(player), std::vector{0.5f});
    EXPECT_EQ(takeBends(effect), std::vector{1.0f});
    for (int i = 0; i < PatchParameter::Count; ++i) {
        const bool isPitch = i >= PatchParameter::Octave && i <= PatchParameter::BendRangeDown;
        engine.patch().setParameter(i, isPitch ? engine.patch().getParameter(i) : 0.4f);
    }
    engine.render();
    EXPECT_TRUE(takeBends(player).empty()) << "it may have been bent by a part above";

    engine.instance->prepare(nullptr);
    engine.render();
    EXPECT_EQ(takeBends(player).back(), 0.5f);

    engine.midi(0xB0, MidiController::ResetControllers, 0);
    EXPECT_EQ(takeBends(player), std::vector{0.0f});
    engine.patch().setParameter(PatchParameter::Cents, 0.5f);
    engine.render();
    EXPECT_EQ(takeBends(player), std::vector{0.0f}) << "the old bend is forgotten";
}

TEST(Routing, APartThatIsSwitchedOnAgainIsBentAsBefore) {
    TestEngine engine("<N4Part Type='Bender' Children='2'/><N4Part Type='Group' Children='1'/><N4Part Type='Tone'/>");
    auto& group = dynamic_cast<TestGroup&>(*engine.patch().part(1));
    engine.midi(0xE0, 0x7F, 0x7F);
    engine.part(2).recording = true;
    for (const bool bypassing : {true, false}) {
        group.bypassing = bypassing;
        for (int i = 0; i < 2; ++i) engine.render();
        engine.instance->pollObserver();
    }
    engine.render();
    engine.render();
    EXPECT_EQ(takeBends(engine.part(2)).back(), 0.5f);
}

TEST(Routing, EventsKnowTheirChannel) {
    TestEngine engine("<N4Part Type='Thru' Children='1'/><N4Part Type='Tone'/>");
    TestModule& player = engine.part(1);
    player.recording = true;
    for (const int status : {0x90, 0x91, 0x8F, 0xB4, 0xE7}) {
        engine.midi(status, 60, 100);
        EXPECT_EQ(player.log.events.back().channel, status & 15) << status;
    }
}

struct Noticer : N4Part {
    using N4Part::N4Part;
    void patchStateChanged(const PatchState& state) override { mainGain = state.mainGain; }
    void patchDisabled() override { ++disablings; }
    bool setData(int, const void*, int) override { return ++dataCalls; }
    float mainGain = -1;
    int disablings = 0, dataCalls = 0;
};
const RegisteredModule<Noticer> noticer("Noticer", InstrumentModule);

TEST(Routing, NoticesOfThePatchDoNotComeAsData) {
    TestEngine engine("<N4Part Type='Noticer'/>");
    auto& part = dynamic_cast<Noticer&>(*engine.patch().part(0));
    part.dataCalls = 0;
    engine.patch().setParameter(PatchParameter::Level, 0.5f);
    engine.patch().setParameter(PatchParameter::Disabled, 1);
    engine.render();
    engine.render();
    EXPECT_EQ(part.mainGain, 0.25f);
    EXPECT_EQ(part.disablings, 1);
    EXPECT_EQ(part.dataCalls, 0);
}

struct Groover : N4Part {
    using N4Part::N4Part;
    const void* getData(int key, int& length) override {
        length = key == PatchKey::MasterGroove ? sizeof offsets : 0;
        return length ? offsets : nullptr;
    }
    float offsets[16] = {};
};
const RegisteredModule<Groover> groover("Groover", MidiModule);

TEST(Routing, TheFirstPartWithAMasterGrooveGivesIt) {
    int length = 0;
    EXPECT_EQ(TestEngine("<N4Part Type='Tone'/>").instance->getData(PatchKey::MasterGroove, length), nullptr);
    TestEngine engine("<N4Part Type='Unknown'/><N4Part Type='Tone'/><N4Part Type='Groover'/><N4Part Type='Groover'/>");
    EXPECT_EQ(engine.instance->getData(PatchKey::MasterGroove, length),
              dynamic_cast<Groover&>(*engine.patch().part(2)).offsets);
    EXPECT_EQ(length, 64);
}

struct Dealer : N4MidiPart {
    using N4MidiPart::childCount;
    using N4MidiPart::entry;
    using N4MidiPart::N4MidiPart;
    using N4MidiPart::send;
    using N4MidiPart::sendToChild;
};
const RegisteredModule<Dealer> dealer("Dealer", GroupModule);

TEST(Routing, APartReachesOneChildOrAll) {
    TestEngine engine(
        "<N4Part Type='Dealer' Children='5'/><N4Part Type='Tone'/><N4Part Type='Thru' Children='1'/>"
        "<N4Part Type='Tone'/><N4Part Type='Unknown'/><N4Part Type='Tone'/><N4Part Type='Tone' Solo='1'/>");
    auto& part = dynamic_cast<Dealer&>(*engine.patch().part(0));
    engine.render();
    ASSERT_EQ(part.childCount(), 4);
    for (const int index : {1, 3, 5, 6}) engine.part(index).recording = true;
    const auto heard = [&engine] {
        std::vector<int> parts;
        for (const int index : {1, 3, 5, 6})
            if (!std::exchange(engine.part(index).log.events, {}).empty()) parts.push_back(index);
        return parts;
    };

    MidiEvent note = midiMessage(MidiEvent::NoteStart, 60, 100);
    const std::pair<int, std::vector<int>> cases[] = {{-1, {}}, {0, {1}}, {1, {}}, {2, {}}, {3, {5}}, {4, {}}};
    for (const auto& [child, parts] : cases) {
        part.sendToChild(child, note);
        EXPECT_EQ(heard(), parts) << child;
    }
    part.send(MidiEvent::NoteOff, 60, 0);
    EXPECT_EQ(heard(), (std::vector{1, 3, 5}));

    N4Patch::setBypassed(part.entry()[1], true);
    engine.render();
    part.sendToChild(0, note);
    EXPECT_TRUE(heard().empty());

    engine.patch().removePart(2);
    engine.render();
    EXPECT_EQ(part.childCount(), 3);
}

}  // namespace
}  // namespace Zov::N4
