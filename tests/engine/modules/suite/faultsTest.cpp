// The suite is worth what it catches: modules with one fault each, put in on purpose.
#include <gtest/gtest-spi.h>
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>

#include "engine/core/N4Instrument.h"
#include "engine/core/N4MidiPart.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "framework/keyedData.h"
#include "tests/engine/modules/suite/checks.h"

namespace Zov::N4 {
namespace {

using namespace zovPlugin;

enum class Fault {
    None,
    NotANumber,
    Allocation,
    Printing,
    KeptState,
    BlockSize,
    Offset,
    SilenceFlag,
    NoRest,
    DeadParameter,
    DeadChannel,
    HangingNote,
    HangingKey,
    RepeatedParameter,
    UncheckedData,
    LostData,
    Race,
};
Fault fault = Fault::None;

enum { Level, Tone, Trim };
const ParameterRecord parameters[] = {
    {Level, "Level", 0, 0.5f, "Level", &percentType},
    {Tone, "Tone", 0, 0.5f, "Tone", &percentType},
    {Trim, "Trim", 0, 0},
};

// A low-pass with a gain, and another gain as data.
class FaultyEffect final : public kxDSP {
public:
    FaultyEffect(kxDSP* owner, kxStreamInfo* stream) : kxDSP(owner, stream) { setParameterTable(parameters, 2, 3); }

    bool prepare(kxStreamInfo* stream) override {
        if (fault != Fault::KeptState) state_[0] = state_[1] = 0;
        return kxDSP::prepare(stream);
    }
    void setParameter(int index, float value) override {
        kxDSP::setParameter(index, value);
        if (fault == Fault::Race) state_[0] = 0;
    }
    bool setData(int key, const void* bytes, int length) override {
        float trim = 0;
        if (key != Trim || length != sizeof trim || fault == Fault::LostData) return false;
        std::memcpy(&trim, bytes, sizeof trim);
        if (!(std::abs(trim) <= 1) && fault != Fault::UncheckedData) return false;
        trim_ = trim;
        return true;
    }
    const void* getData(int key, int& length) override {
        answer_ = trim_;
        length = key == Trim ? sizeof answer_ : 0;
        return key == Trim ? &answer_ : nullptr;
    }

    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override {
        if (flags & ProcessFlags::InputSilent && std::abs(state_[0]) + std::abs(state_[1]) < 1e-6f &&
            fault != Fault::NoRest)
            return;
        if (fault != Fault::SilenceFlag) flags &= ~ProcessFlags::OutputSilent;
        if (fault == Fault::Allocation) log_.push_back(frames);
        if (fault == Fault::Printing) std::fputs(".", stderr);
        if (fault == Fault::Offset) offset = 0;
        const float tone = fault == Fault::DeadParameter ? 0.5f : getParameter(Tone);
        float gain = trim_ * getParameter(Level);
        if (fault == Fault::NotANumber) gain *= tone / tone;
        for (int side = 0; side < (fault == Fault::DeadChannel ? 1 : 2); ++side) {
            if (fault == Fault::BlockSize) state_[side] *= 0.9f;
            for (int i = offset; i < offset + frames; ++i)
                out[side][i] = gain * (state_[side] += (in[side][i] - state_[side]) * (0.01f + 0.2f * tone));
        }
    }

private:
    float state_[2] = {}, answer_ = 0;
    Relaxed<float> trim_ = 1.0f;
    std::vector<int> log_;
};

// Transposes; the faulty one ends a note where it would start it now.
class FaultyMidiPart final : public N4MidiPart {
public:
    FaultyMidiPart(kxDSP* owner, kxStreamInfo* stream) : N4MidiPart(owner, stream) {
        setParameterTable(parameters, 1, 1);
    }

    bool midiIn(MidiEvent& event) override {
        MidiEvent moved = event;
        if (startsNote(event) || (endsNote(event) && fault == Fault::HangingNote))
            sounding_[event.data1] = static_cast<std::uint8_t>(event.data1 + 12 * getParameter(Level));
        if (startsNote(event) || endsNote(event)) moved.data1 = sounding_[event.data1];
        return N4MidiPart::midiIn(moved);
    }

private:
    std::uint8_t sounding_[256] = {};
};

// A tone while a key is down. The faulty ones hold it for ever, or only repeat a parameter when they are asked.
class FaultyInstrument final : public N4Instrument {
public:
    FaultyInstrument(kxDSP* owner, kxStreamInfo* stream)
        : N4Instrument(owner, stream, std::span(parameters).first(2)) {}

    const void* getData(int key, int& length) override {
        answer_ = value(Tone);
        return key == 77 ? answer(answer_, length) : noAnswer(length);
    }

private:
    void reset() override { key_ = phase_ = 0; }
    void update() override {}
    bool play(const MidiEvent& event) override {
        if (startsNote(event))
            key_ = event.data1;
        else if (endsAll(event) || (endsNote(event) && fault != Fault::HangingKey))
            key_ = 0;
        return true;
    }
    bool render(float* left, float* right, int frames) override {
        const float step = fault == Fault::RepeatedParameter ? 0.01f : 0.01f + 0.01f * value(Tone);
        for (int i = 0; i < frames && key_ > 0; ++i) {
            phase_ = std::fmod(phase_ + step, 1.0f);
            left[i] += value(Level) * phase_;
            right[i] += value(Level) * phase_;
        }
        return key_ > 0;
    }

    int key_ = 0;
    float phase_ = 0, answer_ = 0;
};

using Check = void (*)(const std::string&);

bool catches(Check check, Fault putIn, const std::string& module = "FaultyEffect") {
    // Entered only now, when the suite has long made its list of modules.
    static const RegisteredModule<FaultyEffect> effect("FaultyEffect", EffectModule);
    static const RegisteredModule<FaultyMidiPart> midiPart("FaultyMidiPart", MidiModule);
    static const RegisteredModule<FaultyInstrument> instrument("FaultyInstrument", InstrumentModule);
    fault = putIn;
    testing::TestPartResultArray failures;
    const testing::ScopedFakeTestPartResultReporter reporter(&failures);
    check(module);
    return failures.size() > 0;
}

TEST(TheSuite, CatchesEachFaultAndPassesTheModuleWithoutIt) {
    const struct {
        Fault putIn;
        Check check;
        std::string module = "FaultyEffect";
    } cases[] = {
        {Fault::NotANumber, staysFinite},
        {Fault::Allocation, neitherAllocatesNorPrints},
        {Fault::Printing, neitherAllocatesNorPrints},
        {Fault::KeptState, forgetsAllButItsValues},
        {Fault::BlockSize, ignoresHowBlocksAreCut},
        {Fault::Offset, ignoresHowBlocksAreCut},
        {Fault::SilenceFlag, restsAndWakes},
        {Fault::NoRest, restsAndWakes},
        {Fault::DeadParameter, usesEveryParameter},
        {Fault::DeadChannel, usesBothChannels},
        {Fault::HangingNote, leavesNoNoteHanging, "FaultyMidiPart"},
        {Fault::HangingKey, leavesNoNoteHanging, "FaultyInstrument"},
        {Fault::RepeatedParameter, usesEveryParameter, "FaultyInstrument"},
        {Fault::UncheckedData, survivesDamagedData},
        {Fault::LostData, isSavedAndLoaded},
    };
    for (const auto& [putIn, check, module] : cases) {
        EXPECT_FALSE(catches(check, Fault::None, module)) << static_cast<int>(putIn);
        EXPECT_TRUE(catches(check, putIn, module)) << static_cast<int>(putIn);
    }
}

#ifdef __SANITIZE_THREAD__
TEST(TheSuite, CatchesARaceBetweenThreads) {
    EXPECT_FALSE(catches(isEditedWhileItRenders, Fault::None));
    EXPECT_DEATH((catches(isEditedWhileItRenders, Fault::Race), std::abort()), "data race");
}
#endif

}  // namespace
}  // namespace Zov::N4
