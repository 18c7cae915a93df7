#include <set>

#include "engine/modules/instruments/randomizers/AbstractRandomizerModel.h"
#include "tests/engine/modules/instruments/playing.h"

namespace {

using Zov::N4::AbstractRandomizerModel;

struct Randomized : Played {
    explicit Randomized(const char* type) : Played(type) {
        int length = 0;
        randomizer =
            static_cast<AbstractRandomizerModel*>(const_cast<void*>(module->getData(fourCharCode("rand"), length)));
        EXPECT_EQ(length, 56);
    }
    std::vector<float> values() {
        std::vector<float> all;
        for (int i = 0; i < module->getParameterCount(true); ++i) all.push_back(module->getParameter(i));
        return all;
    }
    // What each parameter comes to in many randomizations.
    std::vector<std::set<float>> outcomes() {
        std::vector<std::set<float>> seen(module->getParameterCount(true));
        for (int round = 0; round < 300; ++round) {
            randomizer->randomize();
            for (int i = 0; i < std::ssize(seen); ++i) seen[i].insert(module->getParameter(i));
        }
        return seen;
    }
    AbstractRandomizerModel* randomizer;
};

TEST(Randomizers, UndoAndRedoWalkTheSeriesUntilSomebodyEdits) {
    for (const char* type : {"VintageBassline", "ElectricPianoModel", "AnaloguePoly"}) {
        SCOPED_TRACE(type);
        Randomized synth(type);
        AbstractRandomizerModel& randomizer = *synth.randomizer;
        randomizer.undo();
        const std::vector<float> base = synth.values();
        randomizer.randomize();
        const std::vector<float> first = synth.values();
        synth.hear(0.01);
        randomizer.randomize();
        EXPECT_TRUE(first != base && synth.values() != first);
        randomizer.undo();
        randomizer.undo();
        EXPECT_EQ(synth.values(), base);
        EXPECT_TRUE(!randomizer.canUndo() && randomizer.canRedo());
        randomizer.redo();
        EXPECT_EQ(synth.values(), first);

        synth->setParameter(3, 0.123f);
        const std::vector<float> edited = synth.values();
        randomizer.randomize();
        randomizer.undo();
        EXPECT_EQ(synth.values(), edited);
        EXPECT_FALSE(randomizer.canUndo());
    }
}

TEST(Randomizers, ACategoryThatIsOffReturnsToTheSoundThatTheSeriesBeganWith) {
    Randomized synth("AnaloguePoly");
    AbstractRandomizerModel& randomizer = *synth.randomizer;
    const std::vector<float> base = synth.values();
    randomizer.randomize();
    randomizer.setAllEnabled(false);
    for (const auto& [index, mode] : {std::pair{1, 2}, {0, 2}, {0, 2}, {2, 3}, {6, 1}, {-1, 1}})
        randomizer.setCategoryEnabled(index, mode);
    std::string names;
    for (const auto& category : randomizer.categories()) names += category.name + (category.enabled ? "+" : "-");
    EXPECT_EQ(names, "Easy Edit-Filter+Oscillators-Envelopes-Modulation-Amp-");
    randomizer.randomize();
    for (int i = 0; i < 68; ++i)
        EXPECT_EQ(synth.values()[i] != base[i], (i >= 30 && i <= 35) || i == 60 || i == 61) << i;
}

TEST(Randomizers, KeepSwitchesAndListsOnTheirEntries) {
    using Outcomes = std::vector<std::pair<const char*, std::set<float>>>;
    const std::pair<const char*, Outcomes> cases[] = {
        {"VintageBassline", {{"Invert", {0, 1}}, {"DriveType", {0, 1}}}},
        {"ElectricPianoModel",
         {{"BellOn", {1}}, {"PickupOn", {0, 1}}, {"TremoloMode", {0, 1}}, {"Polyphony", {0.25f}}}},
        {"AnaloguePoly",
         {{"Polyphony", {1}},
          {"Osc2Quad", {0}},
          {"Doubling", {0, 1}},
          {"ModLfoMode", {0, 0.5f, 1}},
          {"Osc1Range", {0, 0.25f, 0.5f, 0.75f, 1}}}},
    };
    for (const auto& [type, expected] : cases) {
        Randomized synth(type);
        const auto seen = synth.outcomes();
        for (const auto& [key, values] : expected) EXPECT_EQ(seen[synth.indexOf(key)], values) << key;
    }
}

}  // namespace
