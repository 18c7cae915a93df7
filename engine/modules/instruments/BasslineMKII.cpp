// A monophonic bass from saw over square to sine, with a fifth, a resonant boost that follows the note, and a shaped
// attack.
#include "engine/core/N4Instrument.h"
#include "engine/core/N4Voice.h"
#include "engine/core/NoteStack.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/Glide.h"
#include "engine/dsp/onePole.h"
#include "engine/modules/instruments/bassline/BasslineMKIIVoice.h"
#include "engine/modules/instruments/synths/SoundLabel.h"

namespace Zov::N4 {
namespace {

// clang-format off
enum {
    Wave, Sub, Fifth, StartPhaseMode, GlideTime, EQGain, EQFreq, EQEnv, Cutoff, Reso, EnvMod, HPFCutoff, Attack,
    AmpDecay, FilterDecay, PitchAttack, Drive, DriveType, VeloToAmp, VeloToFilter, VeloToEQ, RetriggerEnv,
    PitchBendRange, Level
};
// clang-format on

const kxParameterTypeWaveform waveType;
const kxParameterTypeString startPhaseType{"Free|0 Degr|180 Degr"}, driveType{"Overdrive|Clip"};
const kxParameterTypeExp glideType{0.01f, 2, nullptr, "s"}, ratioType{1, 240, "* %.1f"};
const kxParameterTypeExp cutoffType{20, 20000, nullptr, "Hz"}, highPassType{10, 500, nullptr, "Hz"};
const kxParameterTypeFloat boostType{0, 48, "%.1f", "dB"};
const kxParameterTypeEQEnv boostEnvelopeType;
const kxParameterTypeAttck attackType;
const kxParameterTypeInt bendType{0, 12};
const kxParameterTypedB levelType{-100, 6, "%+.1f", "dB"};

const ParameterRecord parameters[] = {
    {Wave, "Wave", 0, 0.5f, "Waveform", &waveType},
    {Sub, "Sub", 0, 0, "Sub-Octave", &percentType},
    {Fifth, "Fifth", 0, 0, "Fifth", &percentType},
    {StartPhaseMode, "StartPhaseMode", 0, 0, "Start Phase", &startPhaseType},
    {GlideTime, "Glide", 0, 0.5f, "Glide Time", &glideType},
    {EQGain, "EQGain", 0, 0, "Boost", &boostType},
    {EQFreq, "EQFreq", 0, 0.5f, "Boost Freq", &ratioType},
    {EQEnv, "EQEnv", 0, 0.5f, "Boost Env", &boostEnvelopeType},
    {Cutoff, "Cutoff", 1, 0.5f, "Cutoff", &cutoffType},
    {Reso, "Reso", 1, 0.5f, "Reso", &percentType},
    {EnvMod, "EnvMod", 1, 0.75f, "Filter Env", &bipolarType},
    {HPFCutoff, "HPFCutoff", 1, 0, "HP Cutoff", &highPassType},
    {Attack, "Attack", 2, 0.5f, "Attack", &attackType},
    {AmpDecay, "AmpDecay", 2, 0.88413f, "Amp Decay", &percentType},
    {FilterDecay, "FilterDecay", 2, 0.5f, "Filter Decay", &percentType},
    {PitchAttack, "PitchAttack", 2, 0, "Pitch Mod", &percentType},
    {Drive, "Drive", 3, 0, "Drive", &percentType},
    {DriveType, "DriveType", 3, 0, "Drive Type", &driveType},
    {VeloToAmp, "VeloToAmp", 4, 0.5f, "Velo-Amp", &percentType},
    {VeloToFilter, "VeloToFilter", 4, 0, "Velo-Filter", &percentType},
    {VeloToEQ, "VeloToEQ", 4, 0, "Velo-Boost", &percentType},
    {RetriggerEnv, "RetriggerEnv", 5, 0, "Env Retrigger", &onOffType},
    {PitchBendRange, "PitchBendRange", 5, 0.2f, "Bend Range", &bendType},
    {Level, "Level", 5, 0.7071f, "Level", &levelType},
};

class BasslineMKII final : public N4Instrument {
public:
    BasslineMKII(kxDSP* owner, kxStreamInfo* stream) : N4Instrument(owner, stream, parameters) {}

    bool setData(int key, const void* bytes, int length) override {
        return label_.setData(key, bytes, length) != SoundLabel::OtherKey;
    }
    const void* getData(int key, int& length) override { return label_.getData(key, length); }

private:
    void reset() override {
        held_.clear();
        voice_ = Bass::BasslineMKIIVoice(sampleRate_);
        volume_ = 1;
        bend_ = tuning_ = settings_.wheel = 0;
    }

    void update() override {
        Bass::MKIISettings& s = settings_;
        s.sampleRate = sampleRate_;
        s.controlStep = controlStep(*stream_);
        updateOscillators();
        updateFilters();

        const float attack = value(Attack);
        s.attackLevel = attack < 0.5f ? 0 : 1 + 7 * (2 * attack - 1);
        s.attackRate = attack < 0.5f ? 10 / (sampleRate_ * (0.5f - attack)) : 0;
        s.ampDecay = value(AmpDecay) > 0.995f ? 1 : std::exp(-std::exp(4.5 - 5.7 * value(AmpDecay)) / sampleRate_);

        const float drive = value(Drive);
        s.driveGain = Bass::driveGainOf(drive);
        s.clipLevel = Bass::clipLevelOf(drive);
        s.inputGain = 20 * drive * drive * drive + 0.125f;
        s.makeUp = drive >= 0.21f ? 8.058798f : 2.5f / s.inputGain;
        s.clips = switchedOn(DriveType);

        s.velocityToAmp = value(VeloToAmp);
        s.velocityToFilter = value(VeloToFilter);
        s.velocityToBoost = value(VeloToEQ);
        s.gain = volume_ * Bass::gainOf(value(Level), s.slope);
    }

    void updateOscillators() {
        Bass::MKIISettings& s = settings_;
        const float wave = value(Wave), sine = std::max(4 * (wave - 0.75f), 0.0f);
        s.slope = wave < 0.75f ? Bass::slopeOf(4 * wave / 3) : 0;
        s.squareLevel = (1 - sine) * (1 - sine);
        s.sineLevel = 2.5f * sine;
        s.subLevel = 0.71f * value(Sub);
        s.fifthLevel = value(Fifth);
        s.startPhase = stepOf(StartPhaseMode);
        s.glide = Bass::glideShare(value(GlideTime), sampleRate_);
        s.pitchAttack = 7 * value(PitchAttack) * value(PitchAttack);
        s.bend = std::exp2((realValue(PitchBendRange) * bend_ + tuning_) / 12);
    }

    // What an envelope moves rests further off the more it is moved.
    void updateFilters() {
        Bass::MKIISettings& s = settings_;
        const float sweep = std::max(2 * value(EQEnv) - 1, 0.0f), swell = std::max(0.5f - value(EQEnv), 0.0f);
        s.boostRatio = ratioType.realValue(value(EQFreq) - 0.5f * sweep * sweep);
        s.boostRatioAmount = 100 * std::pow(sweep, 4.0f);
        s.boostGain = boostType.realValue(value(EQGain) - swell);
        s.boostGainAmount = 96 * swell;

        const float depth = 2 * value(EnvMod) - 1;
        s.cutoffPosition = value(Cutoff);
        s.cutoffOffset = -0.5f * depth * std::abs(depth);
        s.filterAmount = depth < 0 ? 0.99f * depth : 100 * std::pow(depth, 4.0f);
        s.damping = 1.48f * (1 - value(Reso)) * (1 - value(Reso)) + 0.02f;
        s.filterDecay = value(FilterDecay) > 0.995f ? 0 : Bass::decayShare(value(FilterDecay), sampleRate_);
        s.leak = onePoleCoefficient(realValue(HPFCutoff) / sampleRate_);
    }

    void settle() override { voice_.settle(settings_); }

    bool play(const MidiEvent& event) override {
        if (Bass::startsBassNote(event)) {
            held_.push(event);
            voice_.slideTo(Bass::hertzOf(event), settings_);
            if (held_.count() == 1)
                voice_.startPhrase(event.data2, settings_);
            else if (switchedOn(RetriggerEnv))
                voice_.retrigger(event.data2, settings_, true);
        } else if (startsNote(event) || endsNote(event)) {
            if (const MidiEvent* const before = held_.remove(event.data1))
                voice_.slideTo(Bass::hertzOf(*before), settings_);
            else
                voice_.release();
        } else if (event.status == MidiEvent::PitchState) {
            bend_ = event.pitch;  // the range is the instrument's own
            tuning_ = event.finePitch;
            changed();
        } else if (endsAll(event)) {
            held_.clear();
            voice_.stop();
        } else if (isController(event, MidiController::ModWheel)) {
            settings_.wheel = static_cast<float>(event.data2) * 20 / 127;
        } else if (isController(event, MidiController::Volume)) {
            volume_ = Bass::volumeOf(event.data2);
            changed();
        } else {
            return isController(event);
        }
        return true;
    }

    bool render(float* left, float* right, int frames) override {
        constexpr int piece = 128;
        for (int done = 0; done < frames; done += piece) {
            float sound[piece];
            const int count = std::min(piece, frames - done);
            if (!voice_.render(sound, count, settings_)) return done > 0;
            for (int i = 0; i < count; ++i) {
                left[done + i] += sound[i];
                right[done + i] += sound[i];
            }
        }
        return frames > 0;
    }

    Bass::MKIISettings settings_{};
    Bass::BasslineMKIIVoice voice_;
    NoteStack held_;
    float volume_ = 1, bend_ = 0, tuning_ = 0;  // gain; -1..1; semitones
    SoundLabel label_{*this};
};

const RegisteredModule<BasslineMKII> registered("BasslineMKII", InstrumentModule);

}  // namespace
}  // namespace Zov::N4
