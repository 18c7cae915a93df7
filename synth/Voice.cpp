#include "synth/Voice.h"

#include <algorithm>
#include <cmath>

#include "synth/clones.h"
#include "synth/fastmath.h"
#include "synth/frequencies.h"
#include "synth/shapers/spectrumTools.h"

namespace Zov::Spectral {
namespace {

constexpr int runFrames = PartialBank::runFrames;
constexpr float voiceGain = 0.22f;  // eight loud notes stay near full scale
// Shapers in series could raise a spectrum without end. A sawtooth has 1.28; the square root of all levels' squares.
constexpr float loudestSpectrum = 5;

// Where partials have faded out, in turns a frame: below half the sample rate, and above what anyone hears.
float fadeEndAt(float sampleRate) {
    return std::min(0.45f, 21600 / sampleRate);
}
constexpr float fadeWidth = 1.0f / 9;  // of the way there

// Cents of the twelve steps above the root in natural tuning.
constexpr float naturalCents[12] = {0,      11.73f, 3.91f,  15.64f,  -13.69f, -1.96f,
                                    -9.78f, 1.96f,  13.69f, -15.64f, 17.60f,  -11.73f};

float tunedNote(const Settings& settings, int note) {
    const float octaves = 12.0f * static_cast<float>(settings.octave);
    const float natural = settings.tuning ? naturalCents[(note + 12 - (settings.tuning - 1)) % 12] / 100 : 0;
    return static_cast<float>(note) + octaves + natural;
}

double frequencyOf(float note) {
    return 440 * std::exp2((double{note} - 69) / 12);
}

const PartialBank::Array harmonicRatios = [] {
    PartialBank::Array ratios{};
    for (int i = 0; i < PartialBank::harmonics; ++i) ratios[i] = static_cast<float>(i + 1);
    ratios[PartialBank::subharmonic(0)] = 0.5f;
    ratios[PartialBank::subharmonic(1)] = 0.25f;
    return ratios;
}();

struct Sides {
    PartialBank::Array left, right;
};

struct LevelJob {
    const PartialBank::Array& ratios;
    float fundamental, fadeEnd;  // turns a frame
    float gain;
    Sides& sides;
};

// The levels that the oscillators get; the highest fade out.
void finishLevels(const Spectrum& s, const LevelJob& job) {
    const float fadeEnd = job.fadeEnd, slope = 1 / (fadeEnd * fadeWidth);
    for (int i = 0; i < s.count; ++i) {
        const float audible = clamp01((fadeEnd - job.ratios[i] * job.fundamental) * slope);
        const float level = s.level[i] * audible * job.gain;
        job.sides.left[i] = level * s.left[i];
        job.sides.right[i] = level * s.right[i];
    }
}

void startSpectrum(Spectrum& s, const float& loudness) {
    for (int i = 0; i < s.count; ++i) {
        s.level[i] = harmonic.inverse[i] * loudness;
        s.left[i] = s.right[i] = 1;
        s.ratio[i] = harmonic.number[i];
    }
}

const auto widestShape = hasAvx512() ? &Shape::avx512 : hasAvx2() ? &Shape::avx2 : &Shape::plain;
const auto finishLevelsWork = widest<finishLevels>();
const auto startSpectrumWork = widest<startSpectrum>();

}  // namespace

void Voice::start(const NoteStart& note, const Performance& performance, float glideFrom, std::uint32_t seed) {
    const Settings& settings = *performance.settings;
    note_ = note;
    seed_ = seed;
    state_ = Held;
    seconds_ = 0;
    run_ = tickRuns_ = 0;  // the first run begins with a tick
    frame_ = runFrames;
    loudness_ = 0;

    for (int i = 0; i < 3; ++i) {
        envelopes_[i].reset();
        envelopes_[i].start(1 - settings.velocityToAttack[i] * note.velocity);
        lfos_[i].start(settings.lfos[i], performance.lfoPhase[i], seed + static_cast<std::uint32_t>(i) * 104729u);
    }
    slope_.start(settings.slope);

    glideTarget_ = tunedNote(settings, note.note) + note.fineTune;
    pitch_ = glideFrom >= 0 ? glideFrom : glideTarget_;
    glideStep_ = (glideTarget_ - pitch_) / settings.glideSeconds;
    fundamental_ = 0;
    driftPosition_ = 0;
    silent_ = false;
    kinds_.fill(nullptr);

    ratios_ = harmonicRatios;
    newRatios_ = true;
    retunedTicks_ = 0;
    bank_.silence();
    noise_.start(seed);
    waves_ = WaveReader();
    if (settings.waves.startMode != WaveSettings::Restart) waves_.travelled = performance.waveTravel;
    setPhases(performance);
}

void Voice::setPhases(const Performance& performance) {
    const Settings& settings = *performance.settings;
    if (settings.phases == Settings::Random) {
        for (int i = 0; i < PartialBank::capacity; ++i)
            bank_.setPhase(i, settings.phaseSpread * hash01(seed_ + static_cast<std::uint32_t>(i) * 31u));
        return;
    }
    // A free wave has been running all the time: the note starts anywhere in it.
    double start = 0;
    if (settings.phases == Settings::Free) start = performance.seconds * frequencyOf(pitch_) * settings.phaseSpread;
    start -= std::floor(start);
    for (int i = 0; i < PartialBank::harmonics; ++i) bank_.setPhase(i, static_cast<float>(start * (i + 1)));
    for (int i = 0; i < PartialBank::subharmonics; ++i) bank_.setPhase(PartialBank::subharmonic(i), 0);
}

void Voice::retarget(const NoteStart& note, const Performance& performance) {
    note_ = note;
    state_ = Held;
    glideTarget_ = tunedNote(*performance.settings, note.note) + note.fineTune;
    glideStep_ = (glideTarget_ - pitch_) / performance.settings->glideSeconds;
}

void Voice::release() {
    state_ = Released;
    for (AhdsrEnvelope& envelope : envelopes_) envelope.release();
    slope_.release();
}

void Voice::fade() {
    if (state_ != Idle) state_ = Fading;
}

void Voice::forgetEchoes() {
    for (const Shaper*& kind : kinds_)
        if (kind && kind->group == Shaper::Time) kind = nullptr;
}

void Voice::moveModulators(const Performance& performance, double beat) {
    const Settings& settings = *performance.settings;
    for (int i = 0; i < 3; ++i) {
        envelopeSources_[i + 1] = envelopes_[i].advance(settings.envelopes[i], tickSeconds_);
        lfoSources_[i + 1] = lfos_[i].advance(settings.lfos[i], tickSeconds_, beat);
        lfoSources_[i + 4] = (lfoSources_[i + 1] + 1) / 2;
    }
    envelopeSources_[4] = slope_.advance(settings.slope, tickSeconds_);
    controllerSources_[1] = note_.velocity;
    controllerSources_[2] = performance.wheels.modulation;
    controllerSources_[3] = performance.wheels.touch;
    controllerSources_[4] = static_cast<float>(note_.note) / 127;
    controllerSources_[5] = performance.wheels.expression;
}

float Voice::modulated(float base, const int* sources, const float* depths) const {
    return clamp01(base + depths[0] * envelopeSources_[sources[0]] + depths[1] * lfoSources_[sources[1]] +
                   depths[2] * controllerSources_[sources[2]]);
}

void Voice::movePitch(const Performance& performance) {
    const Settings& settings = *performance.settings;
    if (pitch_ != glideTarget_) {
        const float step = glideStep_ * tickSeconds_;
        pitch_ = std::abs(glideTarget_ - pitch_) <= std::abs(step) ? glideTarget_ : pitch_ + step;
    }
    const float bend = performance.wheels.bend * static_cast<float>(settings.bendRange) +
                       settings.pitchEnvelopeSemitones * envelopeSources_[settings.pitchEnvelope] +
                       settings.pitchLfoSemitones * lfoSources_[settings.pitchLfo];
    const double target = frequencyOf(pitch_ + bend + settings.tuneCents / 100) / performance.sampleRate;
    if (fundamental_ == 0) fundamental_ = target;
    fundamentalStep_ = (target - fundamental_) / tickRuns_;
}

void Voice::moveWaves(const Performance& performance) {
    const Settings& settings = *performance.settings;
    WaveSettings& waves = waves_.settings = settings.waves;
    waves_.files = performance.waves;
    waves_.frame.fill(-1);
    if (waves.startMode == WaveSettings::Shared && age != performance.newestNote)
        waves_.travelled = performance.waveTravel;

    WaveSettings::File &one = waves.files[0], &two = waves.files[1];
    float* const aims[] = {&waves.morph, &waves.depth, &one.level, &two.level, &one.shift,    &two.shift,
                           &one.speed,   &two.speed,   &one.start, &two.start, &waves.smooth, &waves.width};
    for (int i = 0; i < 4; ++i) {
        if (!settings.waveSource[i]) continue;
        const float* const sources[] = {envelopeSources_, lfoSources_, controllerSources_, controllerSources_};
        float& aim = *aims[settings.waveAim[i]];
        aim = clamp01(aim + settings.waveDepth[i] * sources[i][settings.waveSource[i]]);
    }
}

void Voice::runSlots(const Performance& performance, double beat, Spectrum& spectrum, SpectrumShot* shot) {
    const Settings& settings = *performance.settings;
    ShaperMoment moment;
    moment.velocity = note_.velocity;
    moment.loudness = loudness_;
    moment.fundamental = static_cast<float>(fundamental_) * performance.sampleRate;
    moment.seconds = seconds_;
    moment.tick = tickSeconds_;
    moment.beat = beat;
    moment.tickBeats = performance.beatsPerFrame * tickRuns_ * runFrames;
    moment.seed = seed_;
    moment.waves = &waves_;

    for (int i = 0; i < slotCount; ++i) {
        const SlotSettings& slot = settings.shapers[i];
        const Shaper* kind = slot.on ? performance.kinds[i] : nullptr;
        const bool fresh = kind != kinds_[i];
        kinds_[i] = kind;
        if (shot) shot->levels[i] = spectrum.level;
        if (!kind) continue;
        moment.memory = memory_ + i * shaperMemory;
        if (fresh) std::fill_n(moment.memory, kind->memory, 0.0f);
        moment.main = modulated(slot.main, slot.source, slot.depth);
        std::copy(std::begin(slot.adjust), std::end(slot.adjust), moment.adjust);
        (kind->shape.*widestShape)(moment, spectrum);
    }
    if (shot) shot->levels[slotCount] = spectrum.level;
}

void Voice::moveFrequencies(const Performance& performance, Spectrum& spectrum) {
    const Settings& settings = *performance.settings;
    float aims[4] = {settings.distortionDepth, settings.distortionStart, settings.driftDepth, settings.driftSpeed};
    const float sources[3] = {envelopeSources_[settings.frequencySource[0]], lfoSources_[settings.frequencySource[1]],
                              controllerSources_[settings.frequencySource[2]]};
    for (int i = 0; i < 3; ++i) aims[settings.frequencyAim[i]] += settings.frequencyDepth[i] * sources[i];
    for (float& aim : aims) aim = clamp01(aim);  // only now, so that one source can take back what another adds
    if (aims[0] > 0) distortFrequencies(spectrum, settings.distortion, aims[0], 1 + 63 * aims[1] * aims[1]);
    if (settings.detunePartials) detunePartials(spectrum);
    if (aims[2] > 0) {
        driftPosition_ += tickSeconds_ * (0.05f + 19.95f * aims[3] * aims[3]);
        const float start = settings.driftStart;
        driftPartials(spectrum, 50 * aims[2] * aims[2], 1 + 63 * start * start, driftPosition_, seed_);
    }
}

// Harmonics above the audible range cost nothing, unless something may pull them down into it.
int Voice::heardPartials(const Performance& performance, int partials) const {
    const Settings& settings = *performance.settings;
    const bool mayFall = settings.distortionDepth > 0 || settings.frequencyDepth[0] != 0 ||
                         settings.frequencyDepth[1] != 0 || settings.frequencyDepth[2] != 0;
    const int audible = static_cast<int>(fadeEndAt(performance.sampleRate) / fundamental_) + 1;
    return mayFall ? partials : std::min(partials, (audible + 15) / 16 * 16);
}

void Voice::tick(Performance& performance, double beat) {
    const Settings& settings = *performance.settings;
    // About 1.45 ms at any sample rate.
    tickRuns_ = std::max(1, static_cast<int>(performance.sampleRate / 22050 + 0.5f)) * (settings.eco ? 2 : 1);
    tickSeconds_ = static_cast<float>(tickRuns_ * runFrames) / performance.sampleRate;
    moveModulators(performance, beat);
    movePitch(performance);
    moveWaves(performance);
    loudness_ = envelopeSources_[1] * note_.velocity * note_.velocity * note_.gain;

    const bool newest = age == performance.newestNote;
    SpectrumShot* const shot = newest && performance.shot->state.load(std::memory_order_acquire) == SpectrumShot::Wanted
                                   ? performance.shot
                                   : nullptr;
    Spectrum& spectrum = *performance.scratch;
    spectrum.partials = settings.eco ? std::min(settings.partials, 128) : settings.partials;
    spectrum.count = heardPartials(performance, spectrum.partials);
    spectrum.retuned = spectrum.ringing = false;
    if (shot) spectrum.level.fill(0);  // above the count stands what an earlier tick left, which would be shown
    startSpectrumWork(spectrum, loudness_);
    runSlots(performance, beat, spectrum, shot);
    moveFrequencies(performance, spectrum);
    if (spectrum.retuned) {
        std::copy_n(spectrum.ratio.begin(), spectrum.count, ratios_.begin());
        newRatios_ = true;
        retunedTicks_ = 2;
    } else if (retunedTicks_ > 0 && --retunedTicks_ == 0) {
        ratios_ = harmonicRatios;
        newRatios_ = true;
    }

    setLevels(performance, spectrum, shot);
    if (newest) performance.waveTravel = waves_.travelled;
    silent_ = state_ == Fading || (envelopes_[0].silent() && !spectrum.ringing);
    seconds_ += tickSeconds_;
}

void Voice::setLevels(const Performance& performance, const Spectrum& spectrum, SpectrumShot* shot) {
    const Settings& settings = *performance.settings;
    const auto reached = static_cast<float>(fundamental_ + fundamentalStep_ * tickRuns_);
    const float guard = std::min(1.0f, loudestSpectrum / std::sqrt(powerOfLevels(spectrum) + 1e-9f));
    const float gain = voiceGain * performance.gain * guard;
    Sides sides{};
    if (state_ != Fading) {
        finishLevelsWork(spectrum, {ratios_, reached, fadeEndAt(performance.sampleRate), gain, sides});
        for (int i = 0; i < PartialBank::subharmonics; ++i) {
            const int p = PartialBank::subharmonic(i);
            sides.left[p] = sides.right[p] = settings.subLevel[i] * loudness_ * gain;
        }
    }

    const float noiseDepth = modulated(settings.noise, settings.noiseSource, settings.noiseDepth);
    if (shot) {
        shot->count = spectrum.count;
        shot->fundamental = reached * performance.sampleRate;
        for (int i = 0; i < spectrum.count; ++i) shot->sound[i] = (sides.left[i] + sides.right[i]) / (2 * voiceGain);
        shot->noise = noiseDepth;
        shot->waveFrame = waves_.frame;
        shot->waves = waves_.settings;
        shot->state.store(SpectrumShot::Taken, std::memory_order_release);
    }
    if (noiseDepth > 0 || noise_.sounding()) {
        const NoiseSettings noise = {noiseDepth,           settings.noiseLevel,     settings.noiseDamping,
                                     settings.noiseLowCut, settings.noiseThreshold, settings.noiseXMod};
        noise_.takeOver(noise, ratios_, reached * performance.sampleRate, spectrum.count, sides.left, sides.right,
                        tickRuns_);
    }
    bank_.setLevels(sides.left, sides.right, tickRuns_);
}

bool Voice::nextRun(Performance& performance, double beat) {
    if (run_ == tickRuns_) {
        if (silent_) return false;
        run_ = 0;
        tick(performance, beat);
    }
    ++run_;
    frame_ = 0;
    fundamental_ += fundamentalStep_;
    if (newRatios_ || fundamentalStep_ != 0) bank_.setFrequencies(ratios_, fundamental_);
    newRatios_ = false;
    std::fill(std::begin(left_), std::end(left_), 0.0f);
    std::fill(std::begin(right_), std::end(right_), 0.0f);
    const float phase = bank_.phase(0);
    bank_.render(left_, right_);
    if (noise_.sounding())
        noise_.render(*performance.noiseBands, phase, static_cast<float>(fundamental_), left_, right_);
    return true;
}

bool Voice::render(Performance& performance, float* left, float* right, int frames) {
    for (int done = 0; done < frames;) {
        if (frame_ == runFrames && !nextRun(performance, performance.beat + done * performance.beatsPerFrame)) {
            state_ = Idle;
            return false;
        }
        const int part = std::min(frames - done, runFrames - frame_);
        for (int i = 0; i < part; ++i) {
            left[done + i] += left_[frame_ + i];
            right[done + i] += right_[frame_ + i];
        }
        done += part;
        frame_ += part;
    }
    return true;
}

}  // namespace Zov::Spectral
