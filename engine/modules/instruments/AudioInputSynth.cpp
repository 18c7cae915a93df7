// The host's input played from the keys: each note gates it, ring-modulates it or lets it ring a resonator.
#include <numbers>

#include "engine/core/N4Instrument.h"
#include "engine/core/N4PatchContext.h"
#include "engine/core/N4Voice.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/FixedPhase.h"
#include "engine/dsp/Lanes.h"
#include "engine/dsp/Meter.h"
#include "engine/dsp/Noise.h"
#include "engine/dsp/sines.h"
#include "engine/modules/instruments/players/envelopes.h"
#include "framework/keyedData.h"

namespace Zov::N4 {
namespace {

enum { Pitch, Fine, Polyphony, Input, Mode, Thru, Attack, Hold, Decay, Sustain, Release, Level, VelSens };
enum { MeterKey = 14, VoiceLevelKey = 15 };  // get: float
enum { StereoInput, LeftInput, RightInput, NoiseInput };
enum { Gate, Ring, Reso };

const kxParameterTypeInt pitchType{-24, 48, "%+d"}, polyphonyType{1, 7, "%d", "voices"};
const kxParameterTypeFloat fineType{-100, 100, "%+.0f", "cents"};
const kxParameterTypeString inputType{"Stereo|Left|Right|Noise"}, modeType{"Gate|Ring|Reso"};
const kxParameterTypedB levelType{-100, 12, "%+.1f", "dB"};
const kxParameterTypeSquared holdType{0, 500, "%.1f", "ms"};
const N4EnvelopeTime attackType{100}, decayType{30};

// clang-format off
const ParameterRecord parameters[] = {
    {Pitch,     "Pitch",     0, 0.5f,  "Pitch",     &pitchType},
    {Fine,      "Fine",      0, 0.5f,  "Fine Tune", &fineType},
    {Polyphony, "Polyphony", 0, 0.44f, "Polyphony", &polyphonyType},
    {Input,     "Input",     0, 0,     "Input",     &inputType},
    {Mode,      "Mode",      0, 0,     "Mode",      &modeType},
    {Thru,      "Thru",      0, 0.5f,  "Thru",      &levelType},
    {Attack,    "Attack",    0, 0,     "Attack",    &attackType},
    {Hold,      "Hold",      0, 0.1f,  "Hold",      &holdType},
    {Decay,     "Decay",     0, 0.5f,  "Decay",     &decayType},
    {Sustain,   "Sustain",   0, 1,     "Sustain",   &percentType},
    {Release,   "Release",   0, 0.1f,  "Release",   &decayType},
    {Level,     "Level",     0, 0.5f,  "Level",     &levelType},
    {VelSens,   "VelSens",   0, 0.5f,  "Vel Sens",  &percentType},
};
// clang-format on

constexpr int tickFrames = 32;

// What all voices follow.
struct Settings {
    EnvelopeParams envelope;
    int mode = Gate;
    float level = 1, pitchRatio = 1, inverseRate = 0;
};

struct Buffers {
    const float *inLeft, *inRight;
    float *left, *right;
};

// The first two lanes are left and right.
class InputVoice : public N4Voice {
public:
    void start(const MidiEvent& event, const Settings& settings, float decay) {
        const bool isHit = event.status == MidiEvent::Hit;
        note = event.data1;
        releasesOthers_ = event.releaseHeld != 0;
        yields_ = false;
        noteCycles_ =
            440 * std::exp2((event.data1 + static_cast<float>(event.transposition) - 69) / 12) * settings.inverseRate;
        const float pan = isHit ? std::clamp(event.pan, 0.0f, 1.0f) : 0.5f;
        panned_ = Lanes{1 - pan, pan} * noteGain(event);
        envelope.stageOffset[EnvelopeParams::Decay] = isHit ? (event.decay - 1) * decay : 0;
        running_ = {panned_ * (envelope.start(settings.envelope, event.data2 / 127.0f, 0) * settings.level)};
        countdown_ = 0;
    }

    void release(bool killed) {
        const State next = killed ? Stopped : Released;
        if (state <= next) return;
        state = next;
        envelope.release(killed);
    }
    bool yields() const { return yields_; }  // to a note that releases others; those of one chord don't to each other
    float level() const { return running_.gain[0] + running_.gain[1]; }

    bool render(const Buffers& buffers, int frames, const Settings& settings) {
        for (int done = 0; done < frames;) {
            if (countdown_ == 0) {
                if (envelope.stage() == EnvelopeState::done) return false;
                tick(settings);
            }
            const int count = std::min(countdown_, frames - done);
            play(buffers, done, done + count, settings);
            countdown_ -= count;
            done += count;
        }
        yields_ = releasesOthers_;
        score = static_cast<float>(state) + priority + level();
        return true;
    }

    EnvelopeState envelope;

private:
    void tick(const Settings& settings) {
        const float cycles = std::min(0.5f, settings.pitchRatio * noteCycles_);
        phaseStep_ = toPhase(cycles);
        const float angle = std::min(1.0f, 2 * std::numbers::pi_v<float> * cycles);
        tuning_ = angle - 0.0416f * angle * angle * angle;  // 2 sin(angle / 2)
        const float level = envelope.tick() * settings.level * (settings.mode == Reso ? 0.5f : 1);
        gainStep_ = (panned_ * level - running_.gain) / tickFrames;
        countdown_ = tickFrames;
    }

    void play(const Buffers buffers, int first, int end, const Settings& settings) {
        Running now = running_;  // a copy stays in registers
        const auto run = [&](auto treat) {
            for (int i = first; i < end; ++i) {
                const Lanes out = treat(Lanes{buffers.inLeft[i], buffers.inRight[i]}) * now.gain;
                now.gain += gainStep_;
                buffers.left[i] += out[0];
                buffers.right[i] += out[1];
            }
        };
        if (settings.mode == Gate)
            run([&, follow = 125 * settings.inverseRate](Lanes in) {
                now.offset += (in - now.offset) * follow;
                return in - now.offset;
            });
        else if (settings.mode == Ring)
            run([&](Lanes in) { return in * (3 * quinticSine(bipolarRamp(now.phase += phaseStep_))); });
        else
            run([&](Lanes in) {
                now.band += (in - now.low) * tuning_ - now.band * (0.01f * tuning_);
                now.low += now.band * tuning_;
                return now.band;
            });
        running_ = now;
    }

    struct Running {
        Lanes gain{}, offset{}, band{}, low{};
        FixedPhase phase = 0;
    } running_;
    bool releasesOthers_ = false, yields_ = false;
    float noteCycles_ = 0;  // a frame, without the module's pitch
    FixedPhase phaseStep_ = 0;
    float tuning_ = 0;
    Lanes panned_{}, gainStep_{};
    int countdown_ = 0;
};

class AudioInputSynth final : public N4Instrument, public N4Voices<InputVoice> {
public:
    AudioInputSynth(kxDSP* owner, kxStreamInfo* stream)
        : N4Instrument(owner, stream, parameters), N4Voices(voicePool(owner)), context_(patchContext(owner)) {
        settings_.envelope.setStage(0.6f, EnvelopeParams::VelCurve);
        settings_.envelope.setStage(0.1f, EnvelopeParams::Overlap);
    }

    void patchDisabled() override {
        thruShut_ = true;
        changed();
    }

    const void* getData(int key, int& length) override {
        static constexpr std::int32_t oneCell[] = {0, 0, 1, 1, 1};
        const auto takeMeter = [this] {
            return std::min(1.0f, 0.1f * std::log(std::max(peak_.take(0.5f), 0.000045f)) + 1);
        };
        switch (key) {
            case MeterKey: return answers_.copy(key, takeMeter(), length);
            case VoiceLevelKey: return answers_.copy<float>(key, voiceLevel_, length);
            case DataKey::ActivityLayout: return answer(oneCell, length);
            case DataKey::Activity:
                return answers_.copy(
                    key, static_cast<std::int32_t>(31 * std::min(1.0f, takeMeter() + 0.1f * voiceLevel_)), length);
            default: return noAnswer(length);
        }
    }

    void fadeVoice(InputVoice& voice) override { voice.release(true); }

private:
    void reset() override {
        freeAllVoices();
        noise_.restart();
        ownInput_.resize(stream_->maxBlockSize());
        settings_.inverseRate = 1 / sampleRate_;
        settings_.envelope.setControlRate(sampleRate_ / tickFrames);
        bend_ = 0;
        peak_.reset();
        voiceLevel_ = 0.0f;
    }

    void settle() override { thruOffset_ = 0; }

    bool play(const MidiEvent& event) override {
        if (startsNote(event)) {
            start(event);
        } else if (endsNote(event) || endsAll(event)) {
            forEachVoice([&](InputVoice& voice) {
                if (endsAll(event) || voice.note == event.data1) voice.release(killsNote(event));
            });
        } else if (event.status == MidiEvent::PitchState) {
            bend_ = bendSemitones(event);
            patchTuning_ = event.finePitch;
            changed();
        } else if (isController(event, MidiController::ResetControllers)) {
            bend_ = 0;
            changed();
        } else {
            return isController(event);
        }
        return true;
    }

    bool render(float* left, float* right, int frames) override {
        const auto [inLeft, inRight] = input(frames);
        const Buffers buffers{inLeft, inRight, left, right};
        const bool passes = passThrough(buffers, frames);
        const bool plays = renderVoices([&](InputVoice& voice) { return voice.render(buffers, frames, settings_); });
        peak_.raiseTo(std::max(peakOf(left, frames), peakOf(right, frames)));
        voiceLevel_ = newestVoice() ? newestVoice()->level() : 0.0f;
        return passes || plays;
    }

    void update() override {
        const auto gainOf = [this](int index) { return 4 * value(index) * value(index); };
        const float semitones = static_cast<float>(stepOf(Pitch)) + realValue(Fine) / 100 + bend_ + patchTuning_;
        settings_.pitchRatio = std::exp2(semitones / 12);
        settings_.mode = stepOf(Mode);
        settings_.level = gainOf(Level);
        const float thru = thruShut_ ? 0 : gainOf(Thru);
        thruOffset_ += std::exchange(thruTarget_, thru) - thru;
        setMaxVoices(stepOf(Polyphony));

        EnvelopeParams& envelope = settings_.envelope;
        envelope.setStage(value(Attack), EnvelopeParams::AttackTime);
        envelope.setStage(0.35356f * value(Hold), EnvelopeParams::HoldTime);  // to 500 ms
        envelope.setStage(value(Decay), EnvelopeParams::DecayTime);
        envelope.setStage(value(Sustain), EnvelopeParams::SustainLevel);
        envelope.setStage(value(Release), EnvelopeParams::ReleaseTime);
        envelope.setStage(value(VelSens), EnvelopeParams::VelSens);
        forEachVoice([](InputVoice& voice) { voice.envelope.update(); });
    }

    void start(const MidiEvent& event) {
        if (event.releaseHeld)
            forEachVoice([](InputVoice& voice) {
                if (voice.yields()) voice.release(false);
            });
        if (InputVoice* const voice = allocateVoice()) voice->start(event, settings_, value(Decay));
    }

    std::pair<const float*, const float*> input(int frames) {
        const int source = stepOf(Input);
        const HostInputBlock* const host = context_ ? context_->hostInput : nullptr;
        if (source == NoiseInput || !host || host->channelCount == 0) {
            std::generate_n(ownInput_.begin(), frames,
                            [&] { return source == NoiseInput ? 0.25f * noise_.bipolar() : 0; });
            return {ownInput_.data(), ownInput_.data()};
        }
        const float* const left = host->channels[0] + offset_;
        const float* const right = host->channelCount > 1 ? host->channels[1] + offset_ : left;
        return {source == RightInput ? right : left, source == LeftInput ? left : right};
    }

    bool passThrough(const Buffers& buffers, int frames) {  // false while it is shut
        if (std::abs(thruOffset_) < 1e-8f) thruOffset_ = 0;
        if (thruTarget_ == 0 && thruOffset_ == 0) return false;
        const float kept = 1 - 32 * settings_.inverseRate;
        for (int i = 0; i < frames; ++i) {
            thruOffset_ *= kept;
            const float gain = thruTarget_ + thruOffset_;
            buffers.left[i] += buffers.inLeft[i] * gain;
            buffers.right[i] += buffers.inRight[i] * gain;
        }
        return true;
    }

    const N4PatchContext* const context_;
    Settings settings_;
    float bend_ = 0, patchTuning_ = 0;       // semitones
    float thruTarget_ = 0, thruOffset_ = 0;  // the gain is their sum; the offset dies away
    bool thruShut_ = false;                  // for good
    Noise noise_;
    std::vector<float> ownInput_;  // noise or silence

    Meter peak_;
    Relaxed<float> voiceLevel_ = 0.0f;
    Answers answers_;
};

const RegisteredModule<AudioInputSynth> registered("AudioInputSynth", InstrumentModule);

}  // namespace
}  // namespace Zov::N4
