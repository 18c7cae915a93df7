#include "synth/Engine.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <complex>
#include <memory>
#include <thread>
#include <vector>

#include "engine/dsp/Fourier.h"
#include "tests/support/RealTimeGuard.h"
#include "tests/support/signals.h"

namespace {

using namespace Zov::Spectral;

struct Sound {
    std::vector<float> left, right;
};

Sound render(Engine& engine, int frames, int block) {
    Sound sound{std::vector<float>(frames), std::vector<float>(frames)};
    RealTimeGuard guard;
    for (int done = 0; done < frames; done += block)
        engine.render(&sound.left[done], &sound.right[done], std::min(block, frames - done), done / 22050.0,
                      1 / 22050.0);
    return sound;
}

float peak(const std::vector<float>& sound, int from = 0) {
    float loudest = 0;
    for (std::size_t i = from; i < sound.size(); ++i) loudest = std::max(loudest, std::abs(sound[i]));
    return loudest;
}

TEST(Engine, NoteSoundsAndEndsInExactSilence) {
    const auto engine = std::make_unique<Engine>();
    engine->prepare(44100);
    engine->noteOn({60, 1});
    const Sound held = render(*engine, 8820, 147);
    EXPECT_GT(peak(held.left, 4410), 0.1f);
    EXPECT_EQ(held.left, held.right);

    engine->noteOff(60);
    const Sound released = render(*engine, 44100, 147);
    EXPECT_EQ(peak(released.left, 22050), 0);
    EXPECT_FALSE(engine->sounding());
}

// Frequency of the loudest partial.
float pitchOf(const Sound& sound) {
    constexpr int size = 8192;
    std::vector<std::complex<float>> spectrum(sound.left.end() - size, sound.left.end());
    for (int i = 0; i < size; ++i) spectrum[i] *= 1 - std::cos(6.2831853f * static_cast<float>(i) / size);
    Fourier(spectrum.size()).forward(spectrum);
    int loudest = 1;
    for (int bin = 1; bin < size / 2; ++bin)
        if (std::norm(spectrum[bin]) > std::norm(spectrum[loudest])) loudest = bin;
    return static_cast<float>(loudest) * 44100 / size;
}

TEST(Engine, OneVoiceGlidesAndReturnsToTheKeyStillHeld) {
    const auto engine = std::make_unique<Engine>();
    engine->prepare(44100);
    engine->setParameter(Polyphony, 0);
    engine->setParameter(GlideTime, 0.87f);  // one second
    engine->noteOn({69, 1});
    EXPECT_NEAR(pitchOf(render(*engine, 44100, 441)), 440, 6);
    engine->noteOn({81, 1});
    const float between = pitchOf(render(*engine, 24000, 441));
    EXPECT_GT(between, 500);
    EXPECT_LT(between, 800);
    EXPECT_NEAR(pitchOf(render(*engine, 44100, 441)), 880, 6);
    engine->noteOff(81);
    EXPECT_NEAR(pitchOf(render(*engine, 88200, 441)), 440, 6);
    engine->noteOff(69);
    render(*engine, 44100, 441);
    EXPECT_FALSE(engine->sounding());
}

// As when another preset is loaded while keys are down.
TEST(Engine, ChordMakesWayWhenOneVoiceRemains) {
    const auto engine = std::make_unique<Engine>();
    engine->prepare(44100);
    engine->setParameter(NumSine, 0.2f);  // 32 partials
    for (const int note : {36, 43, 48}) engine->noteOn({note, 1});
    engine->setParameter(Polyphony, 0);
    render(*engine, 4410, 441);
    engine->noteOff(43);
    render(*engine, 44100, 441);
    EXPECT_EQ(engine->soundingPartials(), 2 * 32);
    engine->noteOn({50, 1});
    render(*engine, 4410, 441);
    EXPECT_EQ(engine->soundingPartials(), 32);
    for (const int note : {36, 48, 50}) engine->noteOff(note);
    render(*engine, 44100, 441);
    EXPECT_FALSE(engine->sounding());
}

// From one sound to the next a gain goes down by what a new band adds.
TEST(Engine, HeldNoteTakesOverAnotherSoundWithoutABang) {
    const auto engine = std::make_unique<Engine>();
    engine->prepare(44100);
    engine->setParameter(Env1Sustain, 1);
    engine->setShaper(0, findShaper("Gain"));
    engine->setParameter(slotParameter(0, Main), 0.5f);
    engine->setParameter(slotParameter(0, Adjust1), 0.5f);
    engine->noteOn({69, 0.5f});
    const float before = peak(render(*engine, 4410, 441).left);

    engine->startLoading();
    engine->setShaper(1, findShaper("Band EQ"));
    for (const auto& [control, value] : {std::pair(0, 0.35f), {1, 1}, {2, 1}, {3, 0}})
        engine->setParameter(slotParameter(1, control), value);
    engine->setParameter(EasyGain, 1);
    EXPECT_LT(peak(render(*engine, 882, 441).left), 1.01f * before);  // the half of it isn't heard
    engine->setParameter(EasyGain, 0.5f);
    engine->setParameter(slotParameter(0, Main), 0.12f);
    engine->endLoading();
    const Sound after = render(*engine, 8820, 441);
    EXPECT_LT(peak(after.left), 1.5f * std::max(before, peak(after.left, 4410)));
}

TEST(Engine, SoundWithMorePreGainTakesOverWithoutABangOrATick) {
    const auto engine = std::make_unique<Engine>();
    engine->prepare(44100);
    engine->setParameter(Env1Sustain, 1);
    for (int slot = 0; const char* name : {"Gain", "Tail", "Second Tone", "Lowpass Filter"})
        engine->setShaper(slot++, findShaper(name));
    engine->setParameter(slotParameter(1, Adjust1), 1);  // the Tail's level
    engine->setParameter(slotParameter(3, Main), 0.3f);
    const auto load = [&](float preGain, float gain) {
        engine->startLoading();
        engine->setPreGain(preGain);
        engine->setParameter(slotParameter(0, Main), gain);
        engine->endLoading();
    };
    load(0.176f, 0.62f);
    engine->noteOn({69, 0.5f});
    engine->bend(-1);  // a second tone that started anew would now take other oscillators
    const Sound before = render(*engine, 4410, 441);
    load(1, 0.26f);  // as loud
    const Sound after = render(*engine, 4410, 441);
    EXPECT_LT(peak(after.left), 1.5f * peak(before.left));
    EXPECT_LT(largestStep(after.left), 1.5f * largestStep(before.left));
}

// Both sounds are silent, and any mixture of them is loud.
TEST(Engine, ThreadsLoadSoundsThatNeverMix) {
    const auto engine = std::make_unique<Engine>();
    engine->prepare(44100);
    engine->setParameter(Env1Sustain, 1);
    const Shaper* const gain = findShaper("Gain");
    engine->setShaper(0, gain);
    for (const int slot : {0, slotCount - 1}) engine->setParameter(slotParameter(slot, Main), 0);
    engine->noteOn({69, 1});

    std::atomic<bool> done = false;
    std::thread loader([&] {
        for (int i = 0; !done; ++i) {
            engine->startLoading();
            engine->setShaper(0, i % 2 ? gain : nullptr);
            engine->setShaper(slotCount - 1, i % 2 ? nullptr : gain);
            engine->endLoading();
        }
    });
    float loudest = 0;
    for (int i = 0; i < 100; ++i) loudest = std::max(loudest, peak(render(*engine, 44100, 32).left));
    done = true;
    loader.join();
    EXPECT_EQ(loudest, 0);
}

TEST(Engine, KnobsGlideOnWhileAShaperIsExchanged) {
    const auto engine = std::make_unique<Engine>();
    engine->prepare(44100);
    engine->setParameter(Env1Sustain, 1);
    engine->setShaper(0, findShaper("Gain"));
    engine->setParameter(slotParameter(0, Main), 0.1f);
    engine->noteOn({69, 1});
    render(*engine, 4410, 441);
    engine->setParameter(slotParameter(0, Main), 0.5f);
    engine->setShaper(1, findShaper("Pan"));
    const float soon = peak(render(*engine, 128, 64).left);
    EXPECT_LT(soon, 0.5f * peak(render(*engine, 4410, 441).left, 2205));
}

TEST(Engine, SourcesOfAFrequencyControlAddUpBeforeItsLimit) {
    const auto engine = std::make_unique<Engine>();
    engine->prepare(44100);
    engine->setParameter(Env1Sustain, 1);
    engine->setParameter(FreqDistType, 4.0f / 17);  // shifts up
    engine->setParameter(FreqDistModSrc1, 0.25f);   // envelope 1
    engine->setParameter(FreqDistModDepth1, 0);
    engine->setParameter(FreqDistModSrc3, 0.2f);  // velocity
    engine->setParameter(FreqDistModDepth3, 1);
    engine->noteOn({69, 1});
    EXPECT_NEAR(pitchOf(render(*engine, 8820, 441)), 440, 6);
}

// The bend lowers partials into hearing that were too high when the note began.
TEST(Engine, BentNoteKeepsItsSpectrum) {
    const auto engine = std::make_unique<Engine>();
    engine->prepare(44100);
    engine->setParameter(BendRange, 1);
    engine->setParameter(NumSine, 1);
    engine->noteOn({93, 1});
    render(*engine, 4410, 441);
    engine->bend(-1);
    const Sound bent = render(*engine, 44100, 441);
    EXPECT_NEAR(pitchOf(bent), 440, 6);
    double sum = 0;
    for (std::size_t i = 22050; i < bent.left.size(); ++i) sum += bent.left[i];
    EXPECT_LT(std::abs(sum / 22050), 1e-4);  // no partial stands still
}

TEST(Engine, PedalHoldsAndNotesMakeRoom) {
    const auto engine = std::make_unique<Engine>();
    engine->prepare(44100);
    engine->controller(64, 127);
    for (int note = 40; note < 70; ++note) {
        engine->noteOn({note, 1});
        engine->noteOff(note);
        render(*engine, 441, 441);
    }
    const Sound held = render(*engine, 44100, 441);
    EXPECT_GT(peak(held.left, 40000), 0.1f);
    EXPECT_LE(engine->soundingPartials(), mostVoices * 512);
    engine->controller(64, 0);
    render(*engine, 44100, 441);
    EXPECT_FALSE(engine->sounding());
}

TEST(Engine, AllNotesOffWaitsForThePedalWhichAResetLifts) {
    const auto engine = std::make_unique<Engine>();
    engine->prepare(44100);
    engine->noteOn({57, 1});
    engine->controller(64, 127);
    engine->controller(123, 0);
    render(*engine, 44100, 441);
    EXPECT_TRUE(engine->sounding());
    engine->controller(121, 0);
    render(*engine, 44100, 441);
    EXPECT_FALSE(engine->sounding());
}

TEST(Engine, RunWithThePedalKeepsItsBassAndSixteenNotes) {
    const auto engine = std::make_unique<Engine>();
    engine->prepare(44100);
    engine->setParameter(NumSine, 0);  // 16 partials
    engine->controller(64, 127);
    for (int note = 40; note < 70; ++note) {
        engine->noteOn({note, note == 40 ? 1 : 0.3f});
        engine->noteOff(note);
        render(*engine, 441, 441);
    }
    EXPECT_NEAR(pitchOf(render(*engine, 8820, 441)), 82.4f, 6);
    EXPECT_EQ(engine->soundingPartials(), 16 * 16);
}

TEST(Engine, ChordMadeOfOneKeyStaysUntilThatKeyGoesUp) {
    const auto engine = std::make_unique<Engine>();
    engine->prepare(44100);
    engine->setParameter(NumSine, 0);  // 16 partials
    for (const float semitones : {0.0f, 3.0f, 7.0f, 7.0f}) engine->noteOn({57, 1, 1, semitones});
    render(*engine, 44100, 441);
    EXPECT_EQ(engine->soundingPartials(), 3 * 16);
    engine->noteOff(57);
    render(*engine, 44100, 441);
    EXPECT_FALSE(engine->sounding());
}

// Displays and shared wave positions follow the newest note; when it ends, the one before takes over.
TEST(Engine, OlderNoteIsShownWhenTheNewestHasEnded) {
    const auto engine = std::make_unique<Engine>();
    engine->prepare(44100);
    engine->noteOn({48, 1});
    engine->noteOn({60, 1});
    for (const float fundamental : {261.6f, 130.8f}) {
        engine->shot.state = SpectrumShot::Wanted;
        render(*engine, 441, 441);
        EXPECT_EQ(engine->shot.state, SpectrumShot::Taken);
        EXPECT_NEAR(engine->shot.fundamental, fundamental, 0.1f);
        engine->noteOff(60);
        render(*engine, 44100, 441);
    }
}

// A second tone adds partials. Before its slot a high note has none of them, whatever a lower note has there.
TEST(Engine, DisplaysShowNothingOfOtherNotes) {
    const auto engine = std::make_unique<Engine>();
    engine->prepare(44100);
    engine->setShaper(0, findShaper("Second Tone"));
    engine->setParameter(slotParameter(0, 0), 1);
    engine->noteOn({36, 1});
    engine->noteOn({96, 1});
    engine->shot.state = SpectrumShot::Wanted;
    render(*engine, 441, 441);
    ASSERT_GT(engine->shot.count, 16);
    EXPECT_EQ(engine->shot.levels[0][engine->shot.count - 1], 0);
}

// The second note begins at an odd frame, which at high rates lies between two of the voices'.
TEST(Engine, SoundDoesNotDependOnHowBlocksAreCut) {
    for (const float rate : {48000.0f, 96000.0f, 192000.0f}) {
        std::vector<float> whole;
        for (const int block : {4096, 1, 63, 1000}) {
            const auto engine = std::make_unique<Engine>();
            engine->prepare(rate);
            engine->noteOn({45, 0.7f});
            render(*engine, 333, block);
            engine->noteOn({52, 0.7f});
            const Sound sound = render(*engine, 4096, block);
            if (whole.empty()) whole = sound.left;
            EXPECT_EQ(sound.left, whole) << rate << ", " << block;
        }
    }
}

// The same place in the song is summed up differently from blocks of another length.
TEST(Engine, SyncedLfoStepsDoNotDependOnRounding) {
    const auto valueAt = [](double beat) {
        Lfo lfo;
        return lfo.advance({.mode = LfoSettings::SampleHold, .sync = LfoSettings::Tempo}, 1, beat);
    };
    EXPECT_EQ(valueAt(3 - 1e-12), valueAt(3 + 1e-12));
    EXPECT_NE(valueAt(2.999), valueAt(3));
}

// Pitch, envelope and the song's time all count in the voices' own frames.
TEST(Engine, HighRatesGiveTheSoundOfLowOnes) {
    const auto play = [](int factor) {
        const auto engine = std::make_unique<Engine>();
        engine->prepare(48000 * static_cast<float>(factor));
        engine->setParameter(NumSine, 0);  // 16 partials, to 1 kHz
        for (const auto& [slot, kind] : {std::pair{0, findShaper("Phrase")}, {1, findShaper("Repeater")}}) {
            engine->setShaper(slot, kind);
            for (int i = 0; i < 5; ++i) engine->setParameter(slotParameter(slot, i), kind->controls[i].initial);
        }
        engine->setParameter(slotParameter(1, 2), 1);  // echoes in time with the song
        engine->noteOn({36, 1});
        std::vector<float> left(48000 * factor), right(left.size());
        engine->render(left.data(), right.data(), 48000 * factor, 0, 1 / (24000.0 * factor));
        return left;
    };
    const std::vector<float> low = play(1);
    for (const auto& [factor, late] : {std::pair{2, 5}, {4, 14}}) {
        const std::vector<float> high = play(factor);
        float worst = 0;
        for (int i = 0; i < 47990; ++i) worst = std::max(worst, std::abs(high[i * factor + late] - low[i]));
        EXPECT_LT(worst, 0.02f * peak(low)) << factor;
    }
}

}  // namespace
