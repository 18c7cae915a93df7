// A monophonic bass: one oscillator through a resonant low-pass. Held notes slide, loud ones are accents.
#include "engine/core/N4Instrument.h"
#include "engine/core/N4Voice.h"
#include "engine/core/NoteStack.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/Glide.h"
#include "engine/modules/instruments/bassline/bassParts.h"
#include "engine/modules/instruments/randomizers/AbstractRandomizerModel.h"
#include "framework/keyedData.h"

namespace Zov::N4 {
namespace {

enum { Wave, Sub, GlideTime, Cutoff, Reso, EnvMod, Invert, Decay, AccentDecay, AccentLevel, Drive, DriveType, Level };

const kxParameterTypeExp glideType{0.01f, 2, nullptr, "s"}, cutoffType{20, 20000, nullptr, "Hz"};
const kxParameterTypeString driveType{"Full|Bright"};
const kxParameterTypedB levelType{-100, 6, "%+.1f", "dB"};

const ParameterRecord parameters[] = {
    {Wave, "Wave", 0, 0.5f, "Waveform", &bipolarType, "Saw Octaves...Saw ... Square"},
    {Sub, "Sub", 0, 0, "Sub-Octave", &percentType},
    {GlideTime, "Glide", 0, 0.5f, "Glide Time", &glideType},
    {Cutoff, "Cutoff", 0, 0.5f, "Cutoff", &cutoffType},
    {Reso, "Reso", 0, 0.5f, "Reso", &percentType},
    {EnvMod, "EnvMod", 0, 0.5f, "Env Mod", &percentType},
    {Invert, "Invert", 0, 0, "Env Invert", &onOffType},
    {Decay, "Decay", 0, 0.5f, "Decay", &percentType},
    {AccentDecay, "AccentDecay", 0, 0.35f, "Accent Decay", &bipolarType, "Accent to Filt Env Decay"},
    {AccentLevel, "AccentLevel", 0, 0.5f, "Accent Level", &percentType, "Accent to Amp Env Level"},
    {Drive, "Drive", 0, 0, "Drive", &percentType},
    {DriveType, "DriveType", 0, 0, "Drive Type", &driveType},
    {Level, "Level", 0, 0.7071f, "Level", &levelType},
};

class VintageBasslineRandomizer final : public AbstractRandomizerModel {
public:
    VintageBasslineRandomizer(kxDSP& module, kxDSP* owner)
        : AbstractRandomizerModel(module, owner,
                                  {{"Oscillator", Wave, GlideTime},
                                   {"Filter", Cutoff, EnvMod},
                                   {"Envelope", Invert, Decay},
                                   {"Accent", AccentDecay, AccentLevel},
                                   {"Distortion", Drive, Level}}) {}

private:
    float newValue(int index, float old, float drawn) override {
        const float blended = blend(old, drawn), centred = 2 * blended - 1;
        if (index == Invert || index == DriveType) return blended > 0.5f;
        return index == Level ? (std::abs(centred) * centred + 1) / 2 : blended;
    }
};

class VintageBassline final : public N4Instrument {
public:
    VintageBassline(kxDSP* owner, kxStreamInfo* stream)
        : N4Instrument(owner, stream, parameters), randomizer_(*this, owner) {}

    void setParameter(int index, float x) override {
        kxDSP::setParameter(index, x);
        randomizer_.resetSnapshot();
    }

    const void* getData(int key, int& length) override {
        static constexpr std::int32_t layout[] = {1, 1, 1, 1, 4};
        switch (key) {
            case DataKey::ActivityLayout: return answer(layout, length);
            case DataKey::Activity: return answers_.copy<std::int32_t>(key, picture_, length);
            case AbstractRandomizerModel::dataKey: return randomizer_.answer(length);
            default: return noAnswer(length);
        }
    }

private:
    struct Settings {  // rates and shares are per frame
        float slope, subLevel, glide;
        float cutoff, damping, envelopeAmount, decay, accentDecay;
        float accentLevel, clipLevel, level;
        double release;  // factor
        bool bright;
    };
    struct Voice {
        float targetPitch = 0, pitch = 0, bend = 0.5f;  // cycles a frame, and their factor
        bool retriggers = false;                        // the next note does, though another is held
        bool hasStartPitch = false;                     // the next note slides from `pitch`
        Bass::Oscillator oscillator;
        float wave = 0;
        Bass::Filter filter;
        float cutoff = 0;
        bool accented = false;
        double target = 0, envelope = 0;  // the envelope follows its target, which decays
        double decay = 0, attack = 0;     // factors
        float offset = 0, targetPan = 0.5f, pan = 0.5f;

        bool isSilent() const { return target + envelope < 1e-6; }
    };

    void reset() override {
        held_.clear();
        voice_ = {};
        voice_.targetPitch = voice_.pitch = Bass::hertzOf(60) / sampleRate_;
        secondsSinceKey_ = 100;
        picture_ = 0;
    }

    void update() override {
        Settings& s = settings_;
        s.slope = Bass::slopeOf(value(Wave));
        s.release = factorFor(400 + 1200 * (1 - value(Wave)) * (1 - value(Wave)));
        s.subLevel = 0.71f * value(Sub);
        s.glide = Bass::glideShare(value(GlideTime), sampleRate_);

        // The resting cutoff makes way for the envelope.
        const float depth = value(EnvMod), squared = depth * depth;
        const bool inverted = value(Invert) >= 0.5f;
        s.cutoff = Bass::cutoffOf(value(Cutoff) + (inverted ? 0.5f : -0.5f) * squared, sampleRate_);
        s.envelopeAmount = inverted ? -0.99f * depth : 100 * squared * squared;
        const float resonance = (1 - 0.2f * value(Drive)) * value(Reso);
        s.damping = 1.48f * (1 - resonance) * (1 - resonance) + 0.02f;
        s.decay = Bass::decayShare(value(Decay), sampleRate_);
        s.accentDecay = Bass::decayShare(value(Decay) + 3 / 4.6f * (value(AccentDecay) - 0.5f), sampleRate_);

        s.accentLevel = 3 * value(AccentLevel);
        drive_.target = Bass::driveGainOf(value(Drive));
        s.clipLevel = Bass::clipLevelOf(value(Drive));
        s.bright = value(DriveType) >= 0.5f;
        gain_.target = volume_ * Bass::gainOf(value(Level), s.slope);
    }

    void settle() override {
        gain_.settle();
        drive_.settle();
    }

    double factorFor(double decayPerSecond) const { return std::exp(-decayPerSecond / sampleRate_); }

    bool play(const MidiEvent& event) override {
        if (Bass::startsBassNote(event)) {
            startNote(event);
        } else if (startsNote(event) || endsNote(event)) {
            if (const MidiEvent* const before = held_.remove(event.data1))
                voice_.targetPitch = Bass::hertzOf(*before) / sampleRate_;
            else
                releaseNote();
        } else if (event.status == MidiEvent::PitchState) {
            voice_.bend = 0.5f * std::exp2((bendSemitones(event) + event.finePitch) / 12);
        } else if (endsAll(event)) {
            held_.clear();
            releaseNote();
        } else if (isController(event, MidiController::Volume)) {
            volume_ = Bass::volumeOf(event.data2);
            changed();
        } else if (isController(event, MidiController::PortamentoFrom)) {
            if (event.data2 < 128) voice_.targetPitch = voice_.pitch = Bass::hertzOf(event.data2) / sampleRate_;
            voice_.hasStartPitch = true;
        } else {
            return isController(event);
        }
        return true;
    }

    void startNote(const MidiEvent& event) {
        held_.push(event);
        voice_.targetPitch = Bass::hertzOf(event) / sampleRate_;
        if (held_.count() == 1 || voice_.retriggers) retrigger(event);
        if (event.status == MidiEvent::Hit)
            voice_.targetPan = event.pan;
        else
            voice_.retriggers = event.releaseHeld;
        voice_.hasStartPitch = false;
    }

    void retrigger(const MidiEvent& event) {
        Voice& v = voice_;
        const Settings& s = settings_;
        const bool isHit = event.status == MidiEvent::Hit;
        const int velocity = event.data2;
        if (!v.hasStartPitch) v.pitch = v.targetPitch;
        v.cutoff = s.cutoff * (1 + s.envelopeAmount) * (isHit ? event.cutoff * event.cutoff : 1);
        v.accented = velocity > 100;
        v.target = v.accented ? 1 + s.accentLevel : 1;
        v.decay = factorFor(isHit && event.decay < 1 ? std::exp(-0.5396 - 4.5 * (event.decay - 1)) : 0.583);
        v.attack = velocity < 50 ? 1 - std::exp(0.07 * (velocity - 50)) * (1 - s.release) : s.release;
    }

    void releaseNote() { voice_.decay = voice_.attack = settings_.release; }

    bool render(float* left, float* right, int frames) override {
        const bool sounds = !voice_.isSilent();
        if (sounds) run(left, right, frames);
        if (voice_.isSilent()) settle();
        secondsSinceKey_ =
            sounds && held_.count() > 0 ? 0 : secondsSinceKey_ + static_cast<float>(frames) / sampleRate_;
        picture_ = secondsSinceKey_ < 0.5f ? picture() : 0;
        return sounds;
    }

    void run(float* left, float* right, int frames) {
        Voice v = voice_;
        const Settings s = settings_;
        const float leak = 440 / sampleRate_, panShare = 200 / sampleRate_;
        const float cutoffShare = v.accented ? s.accentDecay : s.decay;
        const double accentFall = factorFor(10);
        gain_.start(controlStep(*stream_));
        drive_.start(controlStep(*stream_));
        const auto clip = [&](float x) { return std::clamp(x, -s.clipLevel, s.clipLevel); };

        for (int i = 0; i < frames && !v.isSilent(); ++i) {
            v.pitch += (v.targetPitch - v.pitch) * s.glide;
            v.wave = v.wave * (1 - leak) + v.oscillator.next(safeIncrement(v.pitch * v.bend), s.slope, s.subLevel);
            v.cutoff += (s.cutoff - v.cutoff) * cutoffShare;
            const float filtered = v.filter.process(v.wave, v.cutoff, s.damping);

            v.envelope = v.target + (v.envelope - v.target) * v.attack;
            v.target *= v.target > 1 ? accentFall : v.decay;
            const float envelope = static_cast<float>(v.envelope), plain = envelope * filtered;
            const float drive = drive_.next(), band = drive * v.filter.band;
            const float driven =
                s.bright ? 2 * plain + envelope * (clip(band) - band) : 0.67f * (plain + 2 * clip(drive * plain));

            const float out = gain_.next() * driven + 1e-8f - v.offset;
            v.offset += out * leak;
            v.pan += (v.targetPan - v.pan) * panShare;
            left[i] += v.pan * out;
            right[i] += (1 - v.pan) * out;
        }
        voice_ = v;
    }

    // 1..48: sixteen pictures, from a bright tone to a dull one, for each of three waves.
    int picture() {
        const float dullness = 1 - 0.0025f * voice_.cutoff / safeIncrement(voice_.pitch * voice_.bend);
        return static_cast<int>(15 * std::clamp(dullness, 0.0f, 1.0f) + 0.5f) + 1 +
               16 * ((value(Wave) > 0.33f) + (value(Wave) > 0.66f));
    }

    Settings settings_{};
    Voice voice_;
    NoteStack held_;
    Glide gain_, drive_;
    float volume_ = 1;  // of the MIDI channel; a reset keeps it
    float secondsSinceKey_ = 100;
    Relaxed<int> picture_ = 0;
    VintageBasslineRandomizer randomizer_;
    Answers answers_;
};

const RegisteredModule<VintageBassline> registered("VintageBassline", InstrumentModule);

}  // namespace
}  // namespace Zov::N4
