#include "engine/modules/instruments/drums/DrumHit.h"

namespace Zov::N4 {

using namespace DrumParameter;

template <typename Visit>
void DrumHit::forEachModule(Visit visit) {
    visit(kick_, K);
    visit(nineKick_, MK9);
    visit(membranes_[0], MKt);
    visit(noises_[0], MGn);
    visit(membranes_[1], MKt2);
    visit(noises_[1], MGn2);
    visit(cymbals_[0], MSm1);
    visit(cymbals_[1], MSm2);
    visit(cymbals_[2], MSm3);
    visit(rim_, MRm);
}

void DrumHit::start(kxDSP& synth, const DrumStart& start) {
    waves_ = start.waves;
    tailFactor_ = std::exp(-328.98996f / start.sampleRate);  // 20 dB in 7 ms
    framesToTick_ = tickFrames;
    forEachModule([&](auto& module, int block) {
        module.amplitude = {};
        if (synth.getParameter(block) > 0.5f && (waves_ || block == MKt || block == MKt2))
            module.start(DrumValues(synth, block), start);
    });
    endQuietModules();
}

int DrumHit::render(Lanes (&out)[tickFrames], int frames) {
    frames = std::min(frames, framesToTick_);
    std::fill_n(out, frames, Lanes{});
    forEachModule([&](auto& module, int) {
        if (module.amplitude.isOn) module.render(out, frames);
    });
    framesToTick_ -= frames;
    if (framesToTick_ == 0) {
        framesToTick_ = tickFrames;
        for (Membrane& membrane : membranes_) membrane.simplify();
        endQuietModules();
    }
    return frames;
}

void DrumHit::endQuietModules() {
    sounds_ = false;
    forEachModule([this](auto& module, int block) {
        DrumAmplitude& amplitude = module.amplitude;
        const float level = amplitude.level * (block == MRm ? rim_.envelope : 1);
        const float lowest = block == K || block == MK9 || block == MRm ? 0.0001f : 0.00005f;
        amplitude.isOn = amplitude.isOn && level > lowest;
        sounds_ = sounds_ || amplitude.isOn;
        if (level < 0.001f && block != MSm1 && block != MSm3 && !std::exchange(amplitude.isEnding, true))
            amplitude.decay = tailFactor_;
    });
}

void DrumHit::release(bool choked) {
    for (DrumAmplitude* amplitude : {&kick_.amplitude, &nineKick_.amplitude, &rim_.amplitude})
        amplitude->end(chokeFactor);
    for (Membrane& membrane : membranes_) membrane.amplitude.end(choked ? chokeFactor : membrane.releaseFactor);
    for (NoiseGrains& noise : noises_) noise.amplitude.end(noise.releaseFactor);
    for (Cymbal& cymbal : cymbals_) cymbal.amplitude.end(cymbal.releaseFactor);
}

void DrumHit::kill() {
    forEachModule([](auto& module, int) { module.amplitude.end(killFactor); });
    for (Cymbal& cymbal : cymbals_) cymbal.holdDecay = killFactor;
}

}  // namespace Zov::N4
