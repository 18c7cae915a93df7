// Answers each key with the input's own voice: grains of the input, started at the rate that makes the key's interval
// to middle C.
#include <array>
#include <bit>
#include <cmath>
#include <numbers>

#include "engine/content/PitchCorrelator.h"
#include "engine/core/N4PatchContext.h"
#include "engine/core/N4Voice.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/Glide.h"
#include "engine/dsp/Lanes.h"
#include "engine/dsp/TunedFilterPair.h"

namespace Zov::N4 {
namespace {

using namespace zovPlugin;

enum { Thru, Mode, Poly, Formant, KeyFormant, Test, ParameterCount };

const kxParameterTypedB levelType(-100, 0, "%+.1f");
const kxParameterTypeString modeType("Relative|Absolute");
const kxParameterTypeFloat formantType(-12, 12, "%+.2f");

const ParameterRecord parameters[] = {
    {Thru, "Thru", 0, 0, "Thru", &levelType},
    {Mode, "Mode", 0, 0, "Mode", &modeType},
    {Poly, "Poly", 0, 0, "Polyphonic", &onOffType},
    {Formant, "Formant", 0, 0.5f, "Formant", &formantType},
    {KeyFormant, "KeyFormant", 0, 1, "Key>Formant", &percentType},
    {Test, "Test", 0, 0, "Test", &percentType},
};

// Follows the input's period at some 7 kHz, and keeps the last one through sounds without a pitch.
class PeriodTracker {
public:
    void reset(float sampleRate) {
        decimation_ = std::max(static_cast<int>(sampleRate / 7200), 1);
        lags_ = static_cast<int>(sampleRate / static_cast<float>(95 * decimation_));  // down to 95 Hz
        correlator_.setup(taps, lags_);
        ring_.assign(static_cast<std::size_t>(2 * (taps + lags_)), 0);
        lowPass_ = {};
        lowPass_.setPosition(1 / static_cast<float>(decimation_));
        newest_ = 0;
        untilSample_ = untilAnalysis_ = 1;
        period_ = sampleRate / 1800;
    }

    float period() const { return period_; }                                                // frames
    int steadyFrames() const { return untilSample_ + (untilAnalysis_ - 1) * decimation_; }  // until it may change

    void process(const float* left, const float* right, int frames) {
        const int length = taps + lags_;
        for (int i = 0; i < frames; ++i) {
            const float low = lowPass_.process((left[i] + 0.8f * right[i] + 1e-8f) * 0.5f);
            if (--untilSample_ > 0) continue;
            untilSample_ = decimation_;
            if (--newest_ < 0) newest_ = length - 1;
            ring_[newest_] = ring_[newest_ + length] = low;
            if (--untilAnalysis_ == 0) analyse();
        }
    }

private:
    static constexpr int taps = 85, shortestInterval = 43;

    void analyse() {
        float confidence = 0;
        const float lag = correlator_.evaluate(&ring_[newest_], lags_ - 1, confidence);
        const bool found = confidence > 0.1f;
        if (found) period_ = lag * static_cast<float>(decimation_);
        untilAnalysis_ = std::max(found ? static_cast<int>(lag) : 0, shortestInterval);
    }

    TunedFilterPair lowPass_;
    PitchCorrelator correlator_;
    std::vector<float> ring_;  // newest first, twice in a row
    int decimation_ = 1, lags_ = 0, newest_ = 0, untilSample_ = 1, untilAnalysis_ = 1;
    float period_ = 1;
};

// At least the last second of the input, as pairs of left and right.
class History {
public:
    using Place = std::uint64_t;  // grows towards the past; 32 bits of it are a frame's fraction
    static constexpr Place frame = Place{1} << 32;

    void reset(float sampleRate) {
        mask_ = std::bit_ceil(static_cast<unsigned>(sampleRate)) - 1;
        samples_.assign(2 * (mask_ + 2), 0);
        newest_ = 0;
    }
    Place newest() const { return newest_; }

    void push(float left, float right) {
        newest_ -= frame;
        float* const cell = &samples_[indexOf(newest_)];
        cell[0] = left;
        cell[1] = right;
        if (cell == samples_.data()) std::copy_n(cell, 2, samples_.end() - 2);  // for reads over the end
    }

    // The fractions of four places. They wrap by themselves, so a reader can carry them along beside the places.
    using Fractions = std::uint32_t __attribute__((vector_size(16)));
    using Places = std::array<Place, 4>;
    static Fractions fractionsOf(const Places& places) {
        const auto of = [&](int i) { return static_cast<std::uint32_t>(places[i]); };
        return Fractions{of(0), of(1), of(2), of(3)};
    }

    // The sum of four reads between frames. Its first two lanes and its last two add up to left and right.
    Lanes read(const Places& places, Fractions fractions, Lanes gains) const {
        using Signed = std::int32_t __attribute__((vector_size(16)));
        const Lanes older = __builtin_convertvector(Signed(fractions >> 1), Lanes) * 0x1p-31f * gains,
                    newer = gains - older;
        const auto at = [&](int i) {
            return loadLanes(&samples_[indexOf(places[i])]) * Lanes{newer[i], newer[i], older[i], older[i]};
        };
        return (at(0) + at(1)) + (at(2) + at(3));
    }

private:
    std::size_t indexOf(Place place) const { return 2 * (place / frame & mask_); }

    std::vector<float> samples_;
    Place newest_ = 0, mask_ = 0;
};

// Two heads run backwards through the history. The sound fades from one to the other once a grain, and each new grain
// starts a whole number of the input's periods after the last.
struct GrainVoice : N4Voice {
    struct Settings {
        float period, bend, levelShare;
    };

    // `written` is where the history's newest frame lay before these frames.
    void render(const History& history, History::Place written, const Settings& settings, float* left, float* right,
                int frames) {
        const float phaseStep = std::min(settings.bend * ratio / settings.period, 1.0f);
        const float goal = state > Released ? velocityLevel : 0;
        Motion now = motion;
        const History::Place half = halfStep, step = 2 * half;
        const auto places = [&] {
            return History::Places{now.fadingHead, now.fadingHead + half, now.risingHead, now.risingHead + half};
        };
        History::Fractions fractions = History::fractionsOf(places());
        for (int i = 0; i < frames; ++i) {
            const Lanes shares = history.read(places(), fractions, Lanes{1, 1, 0, 0} + Lanes{-1, -1, 1, 1} * now.phase);
            now.fadingHead += step;
            now.risingHead += step;
            fractions += static_cast<std::uint32_t>(step);
            if ((now.phase += phaseStep) >= 1) {
                now.phase -= 1;
                now.fadingHead = now.risingHead;
                now.risingHead = nextStart;
                fractions = History::fractionsOf(places());
                catchUp(written - (i + 1) * History::frame, settings.period);
            }
            now.level += (goal - now.level) * settings.levelShare;
            now.lifted += highLift * (shares + 0.5e-8f - now.lifted);
            const Lanes heard =
                (now.lifted + Lanes{now.lifted[2], now.lifted[3], now.lifted[0], now.lifted[1]}) * now.level;
            left[i] += heard[0];
            right[i] += heard[1];
        }
        motion = now;
    }

    // Moves the next grain's start to within one period of the newest frame.
    void catchUp(History::Place newest, float period) {
        const History::Place length = static_cast<History::Place>(period * History::frame), behind = nextStart - newest;
        if (behind > length) nextStart -= (behind - 1) / length * length;
    }

    static constexpr float highLift = 1.35f;  // by ear: gives back the highs that reading between frames takes

    struct Motion {
        History::Place fadingHead = 0, risingHead = 0;
        float phase = 0, level = 0;
        Lanes lifted = {};
    } motion;
    History::Place nextStart = 0, halfStep = 0;  // a head reads twice a frame
    float ratio = 1, velocityLevel = 0;
};

class Harmonizer final : public kxDSP, public N4Voices<GrainVoice> {
public:
    Harmonizer(kxDSP* owner, kxStreamInfo* stream) : kxDSP(owner, stream), N4Voices(voicePool(owner)) {
        setParameterTable(parameters, ParameterCount, ParameterCount);
        setPriority(1);
    }

    bool prepare(kxStreamInfo* stream) override {
        kxDSP::prepare(stream);
        freeAllVoices();
        if (stream) {
            sampleRate_ = stream->sampleRate();
            controlStep_ = controlStep(*stream);
        }
        history_.reset(sampleRate_);
        tracker_.reset(sampleRate_);
        testPhase_ = 0;
        update();
        thru_.settle();
        return true;
    }

    bool midiIn(MidiEvent& event) override {
        if (startsNote(event)) {
            start(event);
        } else if (endsNote(event) || endsAll(event)) {
            forEachVoice([&](GrainVoice& voice) {
                if (endsAll(event) || voice.note == event.data1)
                    voice.state = std::min<int>(voice.state, N4Voice::Released);
            });
        } else if (event.status == MidiEvent::PitchState) {
            bend_ = std::exp2((event.pitch * (event.pitch > 0 ? event.data1 : event.data2) + event.finePitch) / 12);
        } else {
            return false;
        }
        return true;
    }

    void fadeVoice(GrainVoice& voice) override { voice.state = N4Voice::Stopped; }

    void process(float* const*, float* const* out, int frames, int& flags, int offset) override {
        if (takeChange()) update();
        float *const left = out[0] + offset, *const right = out[1] + offset;
        if (testStep_ > 0) {
            flags &= ~ProcessFlags::InputSilent;
            playTestTone(left, right, frames);
        }
        if (voiceCount() > 0 || (!(flags & ProcessFlags::InputSilent) && thru_.target + thru_.current > 0))
            flags &= ~ProcessFlags::OutputSilent;

        thru_.start(controlStep_);
        for (int done = 0; done < frames;) {
            const int count = std::min(frames - done, tracker_.steadyFrames());
            render(left + done, right + done, count);
            done += count;
        }
        renderVoices([](GrainVoice& voice) {
            voice.score = static_cast<float>(voice.state) + voice.priority + voice.motion.level;
            return voice.state > N4Voice::Released || voice.motion.level > 1e-4f;
        });
    }

private:
    void update() {
        thru_.target = getParameter(Thru) * getParameter(Thru);
        testStep_ = 4000 * getParameter(Test) * getParameter(Test) / sampleRate_;
        forEachVoice([this](GrainVoice& voice) { setSpeed(voice); });
    }

    void setSpeed(GrainVoice& voice) {
        const float semitones = static_cast<float>(voice.note - 60) * getParameter(KeyFormant) + realValue(Formant);
        voice.halfStep = static_cast<History::Place>(0.5 * std::exp2(semitones / 12.0) * History::frame);
    }

    void start(const MidiEvent& event) {
        GrainVoice* const voice = allocateVoice();
        if (!voice) return;
        voice->note = event.data1;
        voice->ratio = std::exp2(
            (static_cast<float>(event.data1 - 60) + static_cast<float>(event.transposition) + event.finePitch) / 12);
        voice->velocityLevel = event.data2 / 254.0f;
        voice->nextStart = history_.newest();
        voice->motion = {history_.newest(), history_.newest()};
        setSpeed(*voice);
    }

    void playTestTone(float* left, float* right, int frames) {
        for (int i = 0; i < frames; ++i) {
            left[i] = right[i] = 0.25f * std::sin(2 * std::numbers::pi_v<float> * testPhase_);
            if ((testPhase_ += testStep_) >= 1) testPhase_ -= 1;
        }
    }

    // Frames for which one period holds.
    void render(float* left, float* right, int frames) {
        const GrainVoice::Settings settings{tracker_.period(), bend_, 500 / sampleRate_};
        const History::Place written = history_.newest();
        tracker_.process(left, right, frames);
        for (int i = 0; i < frames; ++i) {
            history_.push(left[i], right[i]);
            left[i] *= thru_.current;
            right[i] *= thru_.current;
            thru_.next();
        }
        forEachVoice([&](GrainVoice& voice) { voice.render(history_, written, settings, left, right, frames); });
    }

    float sampleRate_ = 44100, controlStep_ = 0;
    History history_;
    PeriodTracker tracker_;
    Glide thru_;
    float bend_ = 1, testStep_ = 0, testPhase_ = 0;
};

const RegisteredModule<Harmonizer> registered("Harmonizer", MidiEffectModule);

}  // namespace
}  // namespace Zov::N4
