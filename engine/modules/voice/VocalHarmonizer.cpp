// Four harmony voices to a sung lead, each with its own interval, place, formants and delay, behind one equaliser.
#include <array>
#include <cmath>

#include "engine/core/HeldNotes.h"
#include "engine/core/N4Effect.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/DelayRing.h"
#include "engine/dsp/Lanes.h"
#include "engine/dsp/PeakFilter.h"
#include "engine/dsp/noteValues.h"
#include "engine/dsp/onePole.h"
#include "engine/modules/voice/pitch/AutoTuneVoice.h"
#include "engine/modules/voice/pitch/Harmony.h"
#include "framework/keyedData.h"

namespace Zov::N4 {
namespace {

constexpr int voiceCount = 4;

// clang-format off
enum {
    Range, Key, Scale, TimeHumanize, TuneHumanize, Smooth, Reference, Sync, RootOctSplit, LeadVol, HarmVol,
    On1, Mode1 = On1 + voiceCount, Note1 = Mode1 + voiceCount, Vol1 = Note1 + voiceCount, Pan1 = Vol1 + voiceCount,
    Formant1 = Pan1 + voiceCount, Delay1 = Formant1 + voiceCount,
    EQOn = Delay1 + voiceCount, EQHigh, EQHighF, EQMid, EQMidF, EQLow, EQLowF,
};
// clang-format on

const kxParameterTypeExp smoothType(5, 200, "%.0f", "ms");
const kxParameterTypedB levelType(-100, 0, "%+.1f");
const kxParameterTypePan panType;
const kxParameterTypeFloat formantType(-7, 7, "%.1f"), bellType(-12, 12, "%.1f", "dB");
const kxParameterTypeFloat highType(1000, 20000, "%.0f", "Hz"), midType(200, 4000, "%.0f", "Hz"),
    lowType(20, 800, "%.0f", "Hz");
const kxParameterTypeSquared freeDelayType(0, 1000, "%.1f", "ms");

constexpr float delayQuarterNotes[] = {0,       1.f / 16, 1.f / 12, 3.f / 32, 0.125f,  1.f / 6, 3.f / 16,
                                       0.25f,   1.f / 3,  0.375f,   0.5f,     2.f / 3, 0.75f,   1,
                                       4.f / 3, 1.5f,     2,        2.5f,     3,       3.5f,    4};
const NoteValues syncedDelays{
    kxParameterTypeString(
        "0|1/64|1/32T|1/64D|1/32|1/16T|1/32D|1/16|1/8T|1/16D|1/8|1/4T|1/8D|1/4|1/2T|1/4D|1/2|5/8|3/4|7/8|4/4"),
    delayQuarterNotes};

const ParameterRecord parameters[] = {
    {Range, "Range", 0, 0.5f, "Voice Range", &voiceRangeType},
    {Key, "Key", 0, 0.64f, "Key", &scaleKeyType},
    {Scale, "Scale", 0, 0.08f, "Scale", &scaleNameType},
    {TimeHumanize, "TimeHumanize", 0, 0.4f, "Timing Humanize", &percentType},
    {TuneHumanize, "TuneHumanize", 0, 0.2f, "Tuning Humanize", &percentType},
    {Smooth, "Smooth", 0, 0.5f, "Smooth", &smoothType},
    {Reference, "Reference", 0, 0.5f, "Reference", &referencePitchType},
    {Sync, "Sync", 0, 1, "Delay Sync", &onOffType},
    {RootOctSplit, "RootOctSplit", 0, 0.64f, "Root Mode Split", &scaleKeyType},
    {LeadVol, "LeadVol", 0, 1, "LeadVol", &levelType},
    {HarmVol, "HarmVol", 0, 0.7f, "HarmVol", &levelType},
    {On1, "On1", 0, 1, "On 1", &onOffType},
    {On1 + 1, "On2", 0, 1, "On 2", &onOffType},
    {On1 + 2, "On3", 0, 1, "On 3", &onOffType},
    {On1 + 3, "On4", 0, 1, "On 4", &onOffType},
    {Mode1, "Mode1", 0, 0, "Mode 1", &Harmony::modeType},
    {Mode1 + 1, "Mode2", 0, 0, "Mode 2", &Harmony::modeType},
    {Mode1 + 2, "Mode3", 0, 0, "Mode 3", &Harmony::modeType},
    {Mode1 + 3, "Mode4", 0, 0, "Mode 4", &Harmony::modeType},
    {Note1, "Note1", 0, 0.36f, "Note 1", &Harmony::scaleNotes},
    {Note1 + 1, "Note2", 0, 0.36f, "Note 2", &Harmony::scaleNotes},
    {Note1 + 2, "Note3", 0, 0.72f, "Note 3", &Harmony::scaleNotes},
    {Note1 + 3, "Note4", 0, 0.72f, "Note 4", &Harmony::scaleNotes},
    {Vol1, "Vol1", 0, 1, "Vol 1", &levelType},
    {Vol1 + 1, "Vol2", 0, 1, "Vol 2", &levelType},
    {Vol1 + 2, "Vol3", 0, 1, "Vol 3", &levelType},
    {Vol1 + 3, "Vol4", 0, 1, "Vol 4", &levelType},
    {Pan1, "Pan1", 0, 0, "Pan 1", &panType},
    {Pan1 + 1, "Pan2", 0, 1, "Pan 2", &panType},
    {Pan1 + 2, "Pan3", 0, 0, "Pan 3", &panType},
    {Pan1 + 3, "Pan4", 0, 1, "Pan 4", &panType},
    {Formant1, "Formant1", 0, 0.5f, "Formant 1", &formantType},
    {Formant1 + 1, "Formant2", 0, 0.5f, "Formant 2", &formantType},
    {Formant1 + 2, "Formant3", 0, 0.5f, "Formant 3", &formantType},
    {Formant1 + 3, "Formant4", 0, 0.5f, "Formant 4", &formantType},
    {Delay1, "Delay1", 0, 0, "Delay 1", &freeDelayType},
    {Delay1 + 1, "Delay2", 0, 0, "Delay 2", &freeDelayType},
    {Delay1 + 2, "Delay3", 0, 0, "Delay 3", &freeDelayType},
    {Delay1 + 3, "Delay4", 0, 0, "Delay 4", &freeDelayType},
    {EQOn, "EQOn", 0, 0, "EQ On", &onOffType},
    {EQHigh, "EQHigh", 0, 0.5f, "EQ High", &bellType},
    {EQHighF, "EQHighF", 0, 0.5f, "EQ High F", &highType},
    {EQMid, "EQMid", 0, 0.5f, "EQ Mid", &bellType},
    {EQMidF, "EQMidF", 0, 0.5f, "EQ Mid Freq", &midType},
    {EQLow, "EQLow", 0, 0.5f, "EQ Low", &bellType},
    {EQLowF, "EQLowF", 0, 0.5f, "EQ Low Freq", &lowType},
};

// The four voices' records of one parameter, with another type.
using VoiceRecords = std::array<ParameterRecord, voiceCount>;
VoiceRecords recordsWith(int first, const kxParameterType& type) {
    VoiceRecords records;
    for (int i = 0; i < voiceCount; ++i) (records[i] = parameters[first + i]).type = &type;
    return records;
}
const VoiceRecords syncedDelayRecords = recordsWith(Delay1, syncedDelays.type);
const VoiceRecords noteRecordsByMode[] = {
    recordsWith(Note1, Harmony::scaleNotes), recordsWith(Note1, Harmony::chromaNotes),
    recordsWith(Note1, Harmony::fixedNotes), recordsWith(Note1, Harmony::triadNotes),
    recordsWith(Note1, Harmony::rootNotes),  recordsWith(Note1, Harmony::rootNotes),
};

// A delay that fades over to a new length. One that is set meanwhile waits for the end of the fade.
struct VoiceDelay {
    void process(float* samples, int frames, float fadeStep) {
        if (fade < 1 || wanted != length) return fadeOver(samples, frames, fadeStep);
        for (int i = 0; i < frames; ++i) {
            line.push(samples[i]);
            samples[i] = line[length];
        }
    }
    void fadeOver(float* samples, int frames, float fadeStep) {
        for (int i = 0; i < frames; ++i) {
            line.push(samples[i]);
            if (fade >= 1 && wanted != length) {
                oldLength = std::exchange(length, wanted);
                fade = 0;
            }
            samples[i] = line[length];
            if (fade < 1 && (fade += fadeStep) < 1) samples[i] += (line[oldLength] - samples[i]) * (1 - fade);
        }
    }
    void settle() {
        length = wanted;
        fade = 1;
    }

    DelayRing line;
    int wanted = 0, length = 0, oldLength = 0;
    float fade = 1;
};

// One band of the equaliser, for both sides.
struct Bell {
    static constexpr int interval = 32;  // frames between two designs while it glides

    void glide(float sampleRate) {
        if (gain.current == gain.target && frequency.current == frequency.target) return;
        for (Glide* value : {&gain, &frequency}) {
            const float before = value->current;
            value->start(interval * 32 / sampleRate);
            if (value->next() == before) value->settle();
        }
        design(sampleRate);
    }
    void settle(float sampleRate) {
        gain.settle();
        frequency.settle();
        design(sampleRate);
    }
    void design(float sampleRate) {
        for (PeakFilter& side : sides) side.init(frequency.current, gain.current, sampleRate);
    }

    void clear() {
        for (PeakFilter& side : sides) side.clear();
    }
    Lanes process(Lanes x) { return Lanes{sides[0].process(x[0]), sides[1].process(x[1])}; }

    Glide gain, frequency;  // a factor; Hz
    PeakFilter sides[2];
};

class VocalHarmonizer final : public N4Effect, AutoTuneVoiceUser {
public:
    VocalHarmonizer(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {
        for (Voice& voice : voices_) {
            voice.singer.options = {.refine = false, .keepsFormants = true};
            glides_.add(voice.left);
            glides_.add(voice.right);
        }
    }

    const ParameterRecord* getParameterInfo(int index) override {
        if (index >= Note1 && index < Note1 + voiceCount)
            return &noteRecordsByMode[modeOf(index - Note1)][index - Note1];
        if (index >= Delay1 && index < Delay1 + voiceCount && switchedOn(Sync))
            return &syncedDelayRecords[index - Delay1];
        return N4Effect::getParameterInfo(index);
    }

    void setParameter(int index, float x) override {
        N4Effect::setParameter(index, x);
        if (index >= Mode1 && index < Mode1 + voiceCount) reportAgain(Note1 + index - Mode1);
        for (int i = 0; index == Sync && i < voiceCount; ++i) reportAgain(Delay1 + i);
    }

    const void* getData(int key, int& length) override {
        switch (key) {
            case fourCharCode("tune"): return answers_.copy(key, std::clamp(shownShift_ + 0.5f, 0.0f, 1.0f), length);
            case fourCharCode("gTxt"): triad_.getChordName(chordName_); return answer(chordName_, length);
            default: return noAnswer(length);
        }
    }

    bool midiIn(MidiEvent& event) override {
        if (startsNote(event)) triad_.add(event.data1);
        if (endsNote(event)) triad_.remove(event.data1);
        if (endsAll(event)) triad_.clear();
        return startsNote(event);
    }

private:
    struct Voice {
        AutoTuneVoice singer;
        Harmony harmony;
        ShiftGlide glide;
        VoiceDelay delay;
        Glide left, right;
        float sung[AutoTuneVoice::longestBlock];
    };

    Harmony::Mode modeOf(int voice) const { return static_cast<Harmony::Mode>(stepOf(Mode1 + voice)); }
    int longestDelay() const { return static_cast<int>(3 * sampleRate_); }

    void reset() override {
        constexpr float driftSeconds[] = {2, 3, 4, 1.5f};
        input_.reset(sampleRate_);
        for (int i = 0; i < voiceCount; ++i) {
            voices_[i].singer.prepare(sampleRate_, *this, i, 1 / driftSeconds[i]);
            voices_[i].glide = {};
            voices_[i].delay.line.resize(longestDelay());
        }
        for (Bell& bell : bells_) bell = {};
        untilDesign_ = 1;
        offset_ = Lanes{};
        triad_ = {};
        shownShift_ = 0;
        setLongestPath(longestDelay());  // whatever is set, so that a delay made longer at rest finds nothing old
    }

    void update() override {
        const auto squared = [this](int index) { return getParameter(index) * getParameter(index); };
        context_.scale = {stepOf(Key), stepOf(Scale)};
        context_.rootSplit = stepOf(RootOctSplit);
        reference_ = realValue(Reference);
        leadLevel_.target = squared(LeadVol);
        harmonyLevel_.target = squared(HarmVol);
        equalised_.target = switchedOn(EQOn);
        for (int i = 0; i < 3; ++i) {
            bells_[i].gain.target = std::pow(10.0f, realValue(EQHigh + 2 * i) / 20);
            bells_[i].frequency.target = realValue(EQHighF + 2 * i);
        }
        for (int i = 0; i < voiceCount; ++i) {
            Voice& voice = voices_[i];
            voice.singer.setRange(stepOf(Range));
            voice.singer.options.formantFactor = std::exp2(realValue(Formant1 + i) / 12);
            voice.singer.options.pitchDrift = 0.04f * getParameter(TuneHumanize);
            voice.singer.options.timingDrift = 0.03f * getParameter(TimeHumanize);
            voice.harmony = Harmony(modeOf(i), getParameter(Note1 + i));
            voice.glide.setRetuneTime(realValue(Smooth));
            voice.delay.wanted = static_cast<int>(delayOf(i));
            const float level = switchedOn(On1 + i) ? squared(Vol1 + i) : 0, pan = getParameter(Pan1 + i);
            voice.left.target = level * std::min(2 - 2 * pan, 1.0f);
            voice.right.target = level * std::min(2 * pan, 1.0f);
        }
    }

    float delayOf(int voice) {
        if (!switchedOn(Sync) || !stream_) return realValue(Delay1 + voice) * sampleRate_ / 1000;
        const float quarterNotes = syncedDelays.at(getParameter(Delay1 + voice));
        return quarterNotes > 0 ? syncedLength(*stream_, quarterNotes, longestDelay()) : 0;
    }

    void settle() override {
        for (Voice& voice : voices_) voice.delay.settle();
        for (Bell& bell : bells_) bell.settle(sampleRate_);
    }

    void render(const Block& block) override {
        for (int done = 0; done < block.frames; done += AutoTuneVoice::longestBlock) {
            const int count = std::min(block.frames - done, AutoTuneVoice::longestBlock);
            input_.push(block.left + done, block.right + done, count);
            for (Voice& voice : voices_) {
                voice.singer.process(input_, voice.sung, count);
                voice.delay.process(voice.sung, count, 50 / sampleRate_);
            }
            mix(block.left + done, block.right + done, count);
        }
    }

    void mix(float* left, float* right, int frames) {
        const bool equalises = equalised_.current != 0 || equalised_.target != 0;
        if (!equalises)
            for (Bell& bell : bells_) bell.clear();
        const float offsetShare = onePoleCoefficient(10 / sampleRate_);
        Lanes offset = offset_;
        for (int i = 0; i < frames; ++i) {
            glides_.next();
            if (--untilDesign_ == 0) {
                untilDesign_ = Bell::interval;
                for (Bell& bell : bells_) bell.glide(sampleRate_);
            }
            Lanes harmony = -offset;
            for (const Voice& voice : voices_)
                harmony += Lanes{voice.left.current, voice.right.current} * voice.sung[i];
            offset += harmony * offsetShare;
            if (equalises)
                harmony +=
                    (bells_[2].process(bells_[1].process(bells_[0].process(harmony))) - harmony) * equalised_.current;
            const Lanes output = harmony * harmonyLevel_.current + Lanes{left[i], right[i]} * leadLevel_.current;
            left[i] = output[0];
            right[i] = output[1];
        }
        offset_ = offset;
    }

    float targetFrequency(bool voiced, float frequency, float periodMs, int index) override {
        Voice& voice = voices_[index];
        if (!voiced) {
            voice.glide.voicedMs = 0;
            return frequency;
        }
        context_.chord = triad_.getChordName();
        voice.glide.approach(voice.harmony.shiftFor(60 + 12 * std::log2(frequency / reference_), context_), periodMs);
        if (index == voiceCount - 1) shownShift_ = voice.glide.shift - static_cast<float>(voice.harmony.interval);
        return frequency * std::exp2(voice.glide.shift / 12);
    }

    PeriodFinder::Input input_;
    Voice voices_[voiceCount];
    CurrentOrLastTriad triad_;
    Harmony::Context context_;
    float reference_ = 440;
    Lanes offset_ = {};  // left and right: grains cut short of their period have one, as large as their sound
    Bell bells_[3];
    int untilDesign_ = 1;
    Glide leadLevel_{glides_}, harmonyLevel_{glides_}, equalised_{glides_};
    Relaxed<float> shownShift_ = 0.0f;
    char chordName_[16] = {};  // as last answered
    Answers answers_;
};

const RegisteredModule<VocalHarmonizer> registered("VocalHarmonizer", EffectModule);

}  // namespace
}  // namespace Zov::N4
