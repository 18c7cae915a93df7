// A voice without words: glottal pulses with vibrato, jitter and breath, scooping into each note.
#include <numbers>

#include "engine/core/N4Instrument.h"
#include "engine/core/N4PatchContext.h"
#include "engine/core/N4Voice.h"
#include "engine/core/NoteStack.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/BandLimitedSteps.h"
#include "engine/dsp/Noise.h"
#include "engine/dsp/onePole.h"
#include "engine/modules/instruments/synths/voiceParts.h"

namespace Zov::N4 {
namespace {

// clang-format off
enum {
    Mono, Octave, Scoop, Jitter, VibRate, VibDepth, VibAT, Bright, KeyBright, VelBright, VelLevel, Breath, Buzz, Nose, Body
};
// clang-format on

const kxParameterTypeString modeType{"Poly|Mono"};
const kxParameterTypeInt octaveType{-2, 4, "%+d"};
const kxParameterTypeExp rateType{2.75f, 11, nullptr, "Hz"};

const ParameterRecord parameters[] = {
    {Mono, "Mono", 0, 0, "Mode", &modeType},
    {Octave, "Octave", 0, 0.5f, "Octave", &octaveType},
    {Scoop, "Scoop", 0, 0.5f, "Pitch Scoop", &percentType},
    {Jitter, "Jitter", 0, 0.5f, "Pitch Jitter", &percentType},
    {VibRate, "VibRate", 0, 0.5f, "Vib Rate", &rateType},
    {VibDepth, "VibDepth", 0, 0.2f, "Vib Depth", &percentType},
    {VibAT, "VibAT", 0, 0.4f, "AT>Vib", &percentType},
    {Bright, "Bright", 0, 0.5f, "Bright", &percentType},
    {KeyBright, "KeyBright", 0, 0.5f, "Key>Bright", &bipolarType},
    {VelBright, "VelBright", 0, 1, "Vel>Bright", &percentType},
    {VelLevel, "VelLevel", 0, 0.25f, "Vel>Level", &percentType},
    {Breath, "Breath", 0, 0.5f, "Breath", &percentType},
    {Buzz, "Buzz", 0, 0.5f, "Buzz", &percentType},
    {Nose, "Nose", 0, 0.5f, "Nose", &bipolarType},
    {Body, "Body", 0, 0.5f, "Body", &bipolarType},
};

constexpr float pi = std::numbers::pi_v<float>;
constexpr int tickFrames = 32;

struct Settings {
    float sampleRate;
    int transposition;                   // semitones
    float scoop, bend;                   // factors of the pitch
    float jitter, vibratoDepth;          // shares of it
    float vibratoStep;                   // radians a tick; also the pace at which pitch and brightness move
    float bright, keyBright, velBright;  // add up to the logarithm of the corner over the pitch
    float velLevel, breath, buzz, noseGain;
    float noiseShare, noseShare, bodyShare;  // filter coefficients
};

class Singer : public N4Voice {
public:
    void start(const MidiEvent& event, const Settings& s, int seed) {
        path_ = {.noise = Noise(seed), .envelopeShare = 100 / s.sampleRate};
        steps_.clear();
        moveTo(event, s);
        path_.increment = safeIncrement(s.bend * pitch_ * s.scoop * s.scoop);
        path_.brightShare = brightGoal_;
        vibratoPhase_ = 3 * path_.noise.bipolar();
        pitchSpeed_ = 0;
        countdown_ = 0;
    }

    void moveTo(const MidiEvent& event, const Settings& s) {
        note = event.data1;
        state = KeyDown;
        semitones_ = static_cast<float>(note + s.transposition - 60);
        pitch_ = std::exp2(semitones_ / 12) * 261.62558f / s.sampleRate;
        strength_ = static_cast<float>(event.data2 * event.data2) / (127 * 127);
        path_.target = ((strength_ - 1) * s.velLevel + 1) * (0.2f * s.velLevel + 0.3f);
        refresh(s);
    }

    void refresh(const Settings& s) {
        const float ratio = std::exp(s.keyBright * semitones_ + s.bright + (strength_ - 1) * s.velBright);
        brightGoal_ = onePoleCoefficient(std::max(ratio, 0.5f) * pitch_);
    }

    void release(const Settings& s) {
        if (state <= Released) return;
        state = Released;
        path_.target = 0;
        pitch_ *= s.scoop;
    }
    void hurry() { path_.envelopeShare = 0.01f; }

    bool render(float* left, float* right, int frames, const Settings& s) {
        for (int done = 0; done < frames;) {
            if (countdown_ == 0) tick(s);
            const int count = std::min(countdown_, frames - done);
            run(left + done, right + done, count, s);
            countdown_ -= count;
            done += count;
        }
        score = static_cast<float>(state) + path_.envelope;
        return path_.envelope + path_.target > 1e-6f;
    }

private:
    // The pitch hangs on a spring: it overshoots by a third.
    void tick(const Settings& s) {
        countdown_ = tickFrames;
        vibratoPhase_ += s.vibratoStep;
        if (vibratoPhase_ > pi) vibratoPhase_ -= 2 * pi;
        const float vibrato = vibratoPhase_ * (1 - vibratoPhase_ * vibratoPhase_ / (pi * pi));  // close to a sine
        const float goal = s.bend * pitch_ * (1 + s.vibratoDepth * vibrato + s.jitter * (path_.noise.unit() - 0.5f));
        pitchSpeed_ += s.vibratoStep * (safeIncrement(goal) - 0.7f * pitchSpeed_ - path_.increment);
        path_.increment = safeIncrement(path_.increment + s.vibratoStep * pitchSpeed_);
        path_.brightShare += (brightGoal_ - path_.brightShare) * s.vibratoStep;
    }

    void run(float* left, float* right, int frames, const Settings s) {
        Path p = path_;
        for (int i = 0; i < frames; ++i) {
            p.phase -= p.increment;
            if (p.phase < 0) {
                steps_.add(-p.phase / p.increment, 1);
                p.phase += 1;
            }
            p.glottis = p.glottis * (1 - p.increment) + (steps_.next() - p.increment);
            const float before = p.bright;
            p.bright += (p.glottis - p.bright) * p.brightShare;

            // One filter takes the lows out of the noise and the highs out of the tone.
            const float air = p.noise.unit() * (p.phase < 0.25f ? s.breath + s.buzz : s.breath);
            p.airLows += s.noiseShare * (air - p.bright - p.airLows);
            p.noseLow += s.noseShare * p.noseBand;
            p.noseBand += s.noseShare * (p.bright + before - p.noseLow - p.noseBand);

            const float sung = p.noseBand * s.noseGain + (air - p.airLows) - p.body;
            p.body += sung * s.bodyShare;
            left[i] += sung * p.envelope;
            right[i] += sung * p.envelope;
            p.envelope += (p.target - p.envelope) * p.envelopeShare;
        }
        path_ = p;
    }

    struct Path {
        Noise noise;
        float increment = 0, phase = 0;  // cycles a frame; from 1 down to 0
        float glottis = 0, bright = 0, brightShare = 0, airLows = 0, noseLow = 0, noseBand = 0, body = 0;
        float envelope = 0, target = 0, envelopeShare = 0;
    };

    Path path_;
    BandLimitedSteps steps_;
    float semitones_ = 0, strength_ = 0;  // from middle C; 0..1
    float pitch_ = 0, pitchSpeed_ = 0, vibratoPhase_ = 0, brightGoal_ = 0;
    int countdown_ = 0;
};

class VocalCords final : public N4Instrument, public N4Voices<Singer> {
public:
    VocalCords(kxDSP* owner, kxStreamInfo* stream)
        : N4Instrument(owner, stream, parameters), N4Voices(voicePool(owner)) {}

    void fadeVoice(Singer& singer) override {
        singer.release(settings_);
        singer.hurry();
        singer.state = N4Voice::Stopped;
    }

private:
    void reset() override {
        freeAllVoices();
        held_.clear();
        seeds_.restart();
        pedal_ = false;
        aftertouch_ = 0;
        settings_.bend = 1;
    }

    // The curves are by ear.
    void update() override {
        const auto squared = [this](int index) { return value(index) * value(index); };
        Settings& s = settings_;
        s.sampleRate = sampleRate_;
        s.transposition = 12 * stepOf(Octave);
        s.scoop = std::exp(-0.03f * value(Scoop));
        s.jitter = 0.7f * squared(Jitter) * value(Jitter);
        s.vibratoStep = realValue(VibRate) * 2 * pi * tickFrames / sampleRate_;
        s.vibratoDepth = 0.06f * std::lerp(squared(VibDepth), squared(VibAT), aftertouch_);
        s.bright = 2 * value(Bright);
        s.keyBright = 0.1155f * (value(KeyBright) - 1);
        s.velBright = 3 * value(VelBright);
        s.velLevel = 1.3f * value(VelLevel) - 0.3f;
        s.breath = 0.06f * squared(Breath) + 1e-6f;
        s.buzz = 0.12f * squared(Buzz) + 1e-6f;
        s.noseGain = 0.7f * value(Nose) - 0.5f;
        s.noiseShare = onePoleCoefficient(2800 / sampleRate_);
        s.noseShare = std::min(12000 / sampleRate_, 1.1f);  // where it is stable
        s.bodyShare = onePoleCoefficient(std::exp(6.4f - 2.2f * value(Body)) / sampleRate_);
        forEachVoice([&](Singer& singer) { singer.refresh(s); });
    }

    bool play(const MidiEvent& event) override {
        if (startsNote(event)) {
            startNote(event);
        } else if (endsNote(event)) {
            endNote(event);
        } else if (event.status == MidiEvent::PitchState) {
            settings_.bend = std::exp2((bendSemitones(event) + event.finePitch) / 12);
        } else if ((event.status & 0xF0) == MidiEvent::ChannelPressure) {
            setAftertouch(static_cast<float>(event.data1) / 127);
        } else if (endsAll(event)) {
            held_.clear();
            forEachVoice([&](Singer& singer) { singer.release(settings_); });
        } else if (isController(event, MidiController::Sustain)) {
            setPedal(event.data2 >= 64);
        } else if (isController(event, MidiController::ResetControllers)) {
            setPedal(false);
            setAftertouch(0);
        } else {
            return isController(event);
        }
        return true;
    }

    void startNote(const MidiEvent& event) {
        if (switchedOn(Mono)) {
            held_.push(event);
            Singer* const singer = newestVoice();
            if (singer && singer->state != N4Voice::Stopped) return singer->moveTo(event, settings_);
        }
        if (Singer* const singer = allocateVoice()) singer->start(event, settings_, seeds_.next());
    }

    void endNote(const MidiEvent& event) {
        const MidiEvent* const before = held_.remove(event.data1);
        forEachVoice([&](Singer& singer) {
            if (singer.note != event.data1) return;
            if (killsNote(event)) {
                singer.release(settings_);
                singer.hurry();
            } else if (singer.state <= N4Voice::Released) {
                return;
            } else if (pedal_) {
                singer.state = N4Voice::HeldByPedal;
            } else if (switchedOn(Mono) && before) {
                singer.moveTo(*before, settings_);
            } else {
                singer.release(settings_);
            }
        });
    }

    void setPedal(bool down) {
        pedal_ = down;
        forEachVoice([&](Singer& singer) {
            if (!down && singer.state == N4Voice::HeldByPedal) singer.release(settings_);
        });
    }

    void setAftertouch(float pressure) {
        aftertouch_ = pressure;
        changed();
    }

    bool render(float* left, float* right, int frames) override {
        return renderVoices([&](Singer& singer) { return singer.render(left, right, frames, settings_); });
    }

    Settings settings_{};
    NoteStack held_;
    Noise seeds_;
    bool pedal_ = false;
    float aftertouch_ = 0;
};

const RegisteredModule<VocalCords> registered("VocalCords", InstrumentModule);

}  // namespace
}  // namespace Zov::N4
