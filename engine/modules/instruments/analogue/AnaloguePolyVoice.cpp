#include "engine/modules/instruments/analogue/AnaloguePolyVoice.h"

namespace Zov::N4::Analogue {
namespace {

constexpr float highestFrequency = 0.15f;  // cycles a frame
// Pitches of a quad's cores, to be multiplied by its spread; by ear.
constexpr Lanes quadOffsets[2] = {{0.00504f, 0.00752f, -0.00192f, -0.01088f},
                                  {0.00604f, 0.0069f, -0.00127f, -0.01188f}};

void approach(float& value, float goal, float share) {
    value = std::abs(goal - value) < 1e-6f ? goal : value + (goal - value) * share;
}

// A core that is off keeps its 0.
Lanes scaled(Lanes frequencies, float factor) {
    return limited(frequencies * factor, 0, highestFrequency);
}

}  // namespace

void AnaloguePolyVoice::start(const MidiEvent& event, std::optional<int> glideFrom, const SharedLfo (&lfos)[2],
                              const kxStreamInfo& stream, int seed) {
    const Settings& s = settings_;
    note_ = {};
    note_.gain = noteGain(event);
    note_.doubles = s.doubles;
    if (event.status == MidiEvent::Hit) {
        note_.pan = event.pan;
        note_.brightness = 3 * event.cutoff - 3;
        if (event.decay < 1) note_.decay = std::exp(-3e-4f * std::exp(5.5f - 5.5f * event.decay));
    }
    note_.envelope3 = SlopeEnvelope(s);
    for (int i = 0; i < 2; ++i) note_.lfos[i] = Lfo(s.lfos[i], lfos[i], stream, i == 0 ? 10 : 20);

    osc1_ = AnalogueOsc1(s.oscillators[0].quad);
    osc2_ = AnalogueOsc2(s.oscillators[1].quad);
    if (note_.doubles) doubling_.start(s.doublingSpeed);
    sources_ = {.noise = Noise(seed)};
    mixer_ = Mixer();
    filter_ = {};
    amplifier_ = {};
    last_ = {};
    mixer_.lowsShare = 3000 / s.sampleRate;
    amplifier_.lowsShare = 4398.23f / s.sampleRate;  // 700 Hz
    amplifier_.offsetShare = 100 / s.sampleRate;
    amplifier_.shape = s.ampShape;

    aimAt(event, -5);
    note_.pitch = pitchOf(glideFrom.value_or(note), event);
    followed_ = {};
    followed_.bend = s.bend;
    followed_.modDepth = s.modDepth;
    for (int i = 0; i < 2; ++i) followed_.lfoDepths[i] = s.lfos[i].depth;
    follow(1);
}

void AnaloguePolyVoice::legato(const MidiEvent& event) {
    aimAt(event, -2.5f);
    followed_.bend = settings_.bend;
    followed_.level = levelGoal();
}

float AnaloguePolyVoice::pitchOf(int key, const MidiEvent& event) const {
    const float shift = event.finePitch + (note_.doubles ? settings_.doublingShift : 0);
    return (static_cast<float>(key - 84) + static_cast<float>(event.transposition) + shift) * semitone;
}

void AnaloguePolyVoice::aimAt(const MidiEvent& event, float velocityOffset) {
    note = event.data1;
    state = KeyDown;
    note_.retuning = 0;
    note_.countdown = 0;
    note_.tunesNow = true;
    note_.targetPitch = pitchOf(note, event);
    note_.strength = velocityCurve(event.data2);
    note_.velocityToCutoff = static_cast<float>(event.data2) * 5 / 127 + velocityOffset;
    // The copy lies as far below the note as the voice above it.
    if (note_.doubles)
        doubling_.tune(523.25113f * std::exp(note_.targetPitch - 2 * settings_.doublingShift * semitone));
}

void AnaloguePolyVoice::release() {
    state = Released;
    for (Envelope& envelope : note_.envelopes) envelope.release();
    note_.envelope3.release();
}

void AnaloguePolyVoice::locate(const kxStreamInfo& stream) {
    for (int i = 0; i < 2; ++i) note_.lfos[i].locate(settings_.lfos[i], stream);
}

float AnaloguePolyVoice::levelGoal() const {
    return settings_.level * std::lerp(1.0f, note_.strength, settings_.velocityToAmp);
}

void AnaloguePolyVoice::follow(float share) {
    const Settings& s = settings_;
    Followed& f = followed_;
    for (int i = 0; i < 2; ++i) {
        approach(f.pitches[i], s.oscillators[i].pitch, share);
        approach(f.shapes[i], s.oscillators[i].shape, share);
        approach(f.envelopeToShape[i], s.oscillators[i].envelopeToShape, share);
    }
    approach(mixer_.drive, s.drive, share);
    approach(mixer_.bias, s.driveBias, share);
    approach(f.cutoff, s.cutoff, share);
    approach(f.filterAmount, s.filterAmount, share);
    approach(f.keytrack, s.keytrack, share);
    approach(f.poles, s.poles, share);
    approach(f.level, levelGoal(), share);
    approach(f.width, s.width, share);
}

// Moves envelopes and LFOs, and adds up what they do to each destination.
AnaloguePolyVoice::Sums AnaloguePolyVoice::modulate(float share) {
    const Settings& s = settings_;
    Followed& f = followed_;
    Sums sums{};
    for (int i = 0; i < 2; ++i) note_.envelopes[i].tick(s.envelopes[i]);
    note_.decayed *= note_.decay;
    sums[s.env3Destination] = s.env3Scale * note_.envelope3.tick(s);

    approach(f.lfoDepths[0], s.lfos[0].depth, share);
    const float first = note_.lfos[0].tick(s.lfos[0].rate + sums[To::Rate1], s) * s.lfo1Scale * f.lfoDepths[0];
    const float second = note_.lfos[1].tick(s.lfos[1].rate + sums[To::Rate2], s) * f.lfoDepths[1];
    sums[To::Level] = note_.gain * (s.lfos[0].destination == To::Level ? 1 - f.lfoDepths[0] : 1);
    sums[s.lfos[0].destination] += s.lfos[0].destination == To::Pan ? 0.7f * first : first * note_.lfos[0].fade();
    sums[s.lfos[1].destination] += second * note_.lfos[1].fade();
    if (s.modSource <= Settings::Envelope2) sums[s.modDestination] += f.modDepth * note_.envelopes[s.modSource].level();
    approach(f.modDepth, s.modDepth, share);
    approach(f.lfoDepths[1], s.lfos[1].depth, share);
    return sums;
}

void AnaloguePolyVoice::tuneOscillators(const Sums& sums) {
    const Settings& s = settings_;
    const float common = followed_.bend + sums[To::Pitch] + note_.retuning;
    const float pitches[] = {common + followed_.pitches[0] + sums[To::Pitch1] + note_.pitch,
                             common + followed_.pitches[1] + sums[To::Pitch2] + (s.osc2IsLow ? 0 : note_.pitch)};
    const float detunes[] = {s.oscillators[0].quadDetune + sums[To::QuadDetune], s.oscillators[1].quadDetune};
    const float spreads[] = {std::min(8 * detunes[0] * detunes[0] + 0.5f, 8.5f),
                             std::min(32 * detunes[1] * detunes[1] + 0.5f, 2.5f)};
    const int cores[] = {osc1_.cores(), osc2_.cores()};
    for (int i = 0; i < 2; ++i)
        for (int core = 0; core < cores[i]; ++core) {
            const float frequency = std::exp(pitches[i] + (cores[i] > 1 ? spreads[i] * quadOffsets[i][core] : 0));
            sources_.frequencies[i][core] = frequency > 1e-8f ? std::min(frequency, highestFrequency) : 1e-8f;
        }
    osc2_.noiseRate = s.osc2IsLow ? 4 * sources_.frequencies[1][0] : std::min(20000 / s.sampleRate, 1.0f);
}

void AnaloguePolyVoice::shapeAndMix(const Sums& sums, float share) {
    const auto shapeOf = [&](int i) {
        return followed_.shapes[i] + followed_.envelopeToShape[i] * note_.envelopes[0].level() + sums[To::Shape1 + i];
    };
    note_.shape1 = std::clamp(shapeOf(0), -1.0f, 1.99f);
    osc1_.shape = Shape(note_.shape1);
    osc2_.shape = Shape(shapeOf(1));
    if (note_.isNew) osc2_.cores() > 1 ? osc2_.randomizePhases(sources_.noise) : osc2_.startPhase(settings_.osc2Phase);

    for (int i = 0; i < 3; ++i) {
        const float base = settings_.levels[i], push = std::max(sums[To::Mix1 + i], -1.0f);
        const float level = std::min((push > 0 ? base + push * push : base * (push + 1) * (push + 1)) + 1e-8f, 2.0f);
        mixer_.levels[i].aim(level, 0.2f * share, note_.isNew ? INFINITY : 1e-4f);
    }
}

void AnaloguePolyVoice::aimAmplifier(const Sums& sums, float share) {
    const float gain = std::max(sums[To::Level], 0.0f) * followed_.level * note_.envelopes[1].level() * note_.decayed;
    if (gain < 1e-6f)
        amplifier_.gain = {};
    else
        amplifier_.gain.aim(gain, share, 1e-8f / share);
    approach(amplifier_.shape, settings_.ampShape, 0.3f * share);
    amplifier_.curve = 4.1666665f * std::min(1 - amplifier_.shape, 0.5f);
    pan_.aim(std::clamp(note_.pan + sums[To::Pan], 0.0f, 1.0f), share, note_.isNew ? INFINITY : 1e-8f / share);
}

void AnaloguePolyVoice::tick() {
    const Settings& s = settings_;
    const Followed& f = followed_;
    // Of a tick that a frame takes, and also of its way that a followed value covers in a tick.
    const float share = 1 / static_cast<float>(s.tickFrames);
    const Sums sums = modulate(share);
    if (state > Released) approach(note_.pitch, note_.targetPitch, s.glide);
    approach(followed_.bend, s.bend, 2 * share);
    follow(share);

    if (note_.tunesNow) tuneOscillators(sums);
    note_.tunesNow = !note_.tunesNow;
    shapeAndMix(sums, share);
    const float cutoff = f.cutoff + f.keytrack * note_.pitch + f.filterAmount * note_.envelopes[0].level() +
                         sums[To::Cutoff] + s.velocityToCutoff * note_.velocityToCutoff + note_.brightness;
    filter_.aim(std::exp(cutoff), f.poles, s.damping, s.resonatorDrive, s.cascadeFactor, share, note_.isNew);
    aimAmplifier(sums, share);
    note_.isNew = false;
    note_.countdown = s.tickFrames;
}

template <bool atAudioRate>
void AnaloguePolyVoice::oscillate(Piece& piece) {
    const Settings& s = settings_;
    for (int i = 0; i < piece.frames; ++i) {
        Lanes frequencies1 = sources_.frequencies[0], frequencies2 = sources_.frequencies[1];
        piece.cutoffFactors[i] = 1;
        if constexpr (atAudioRate) {
            const float source = sources_.outputs[s.modSource - Settings::Oscillator1];
            const float push = (source + std::exchange(sources_.earlierOutput, source)) * 0.125f * followed_.modDepth;
            const float factor = std::exp(std::clamp(push, -20.0f, 20.0f));
            const int to = s.modDestination;
            if (to == To::Pitch || to == To::Pitch1) frequencies1 = scaled(frequencies1, factor);
            if (to == To::Pitch || to == To::Pitch2) frequencies2 = scaled(frequencies2, factor);
            if (to == To::Shape1) osc1_.shape = Shape(note_.shape1 + push);
            if (to == To::Cutoff) piece.cutoffFactors[i] = factor;
        }
        const float noise = piece.noise[i] = sources_.noise.unit() - 0.5f;
        piece.sound[i] = sources_.outputs[0] = osc1_.render(frequencies1);
        piece.second[i] = sources_.outputs[1] =
            osc2_.render(frequencies2, noise, s.syncs ? osc1_.syncTimes() : nullptr);
    }
}

// Stage after stage, each on a copy that stays in registers: in one loop the processor would wait for all of them in
// every frame.
void AnaloguePolyVoice::colour(Piece& piece) {
    const auto pass = [&piece](auto& stage, auto step) {
        auto copy = stage;
        for (int i = 0; i < piece.frames; ++i) piece.sound[i] = step(copy, i);
        stage = copy;
    };
    pass(mixer_, [&](Mixer& mixer, int i) { return mixer.process(piece.sound[i], piece.second[i]); });
    pass(filter_,
         [&](Filter& filter, int i) { return filter.process(piece.sound[i], piece.noise[i], piece.cutoffFactors[i]); });
    pass(amplifier_, [&](Amplifier& amplifier, int i) { return amplifier.process(piece.sound[i]); });
}

void AnaloguePolyVoice::spread(const Piece& piece, float* left, float* right) {
    const float width = followed_.width;
    Ramp pan = pan_;
    LastFrame last;
    for (int i = 0; i < piece.frames; ++i) {
        const float sound = piece.sound[i], share = pan.next();
        const float own = share * sound, other = (1 - share) * (note_.doubles ? doubling_.process(sound) : sound);
        const float middle = 0.5f * (own + other), side = 0.5f * (own - other) * width;
        left[i] += last.left = middle + side;
        right[i] += last.right = middle - side;
    }
    pan_ = pan;
    last_ = last;
}

bool AnaloguePolyVoice::render(float* left, float* right, int frames) {
    if (state == Stopped) return last_.fadeOut(left, right, frames, settings_.sampleRate);
    const bool atAudioRate = settings_.modSource >= Settings::Oscillator1 && std::abs(settings_.modDepth) > 0.005f;
    for (int done = 0; done < frames;) {
        if (note_.countdown == 0) tick();
        Piece piece;
        piece.frames = std::min({note_.countdown, frames - done, Piece::longest});
        atAudioRate ? oscillate<true>(piece) : oscillate<false>(piece);
        colour(piece);
        spread(piece, left + done, right + done);
        note_.countdown -= piece.frames;
        done += piece.frames;
    }
    const float level = note_.envelopes[1].level();
    score = static_cast<float>(state) + priority + level;
    return std::abs(amplifier_.offset) + level >= 1e-6f;
}

}  // namespace Zov::N4::Analogue
