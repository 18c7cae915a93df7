// The sample players' innermost loop, and a whole voice.
#include <cmath>

#include "benchmarks/bench.h"
#include "engine/modules/instruments/players/SampleReader.h"
#include "engine/modules/instruments/players/StretchVoice.h"

using namespace Zov::N4;

namespace {

constexpr int frames = 441000, block = 512;

std::unique_ptr<Sample> makeSample() {
    auto data = Sample::allocate(Sample::Float32, 2, frames);
    for (int i = 0; i < 2 * frames; ++i) static_cast<float*>(data.get())[i] = std::sin(static_cast<float>(i) * 0.01f);
    return std::make_unique<Sample>("made", std::move(data), Sample::Float32, 2, frames, 44100.f);
}

const Benchmark reading("sample reader", [] {
    const auto sample = makeSample();
    SampleReader reader;
    reader.setSource(*sample, 0, frames, frames / 2);
    reader.setEqualGainWindow();
    reader.heads[SampleReader::A1].gain = reader.heads[SampleReader::B1].gain = 1;
    for (const auto head : {SampleReader::A1, SampleReader::A2, SampleReader::B1, SampleReader::B2})
        reader.place(head, 1000 * head + 1);
    std::vector<float> left(block), right(block);
    const double seconds = secondsPerCall([&] {
        reader.crossfadePhase = -0.5f;
        reader.crossfadeIncrement = 0.0001f;
        reader.render(left.data(), right.data(), block, 1.3f);
    });
    show("sample reader, two heads, stereo", seconds * clockRate() / block, "clock cycles a frame", atMost(30));
});

const Benchmark voice("stretch voice", [] {
    const auto sample = makeSample();
    StretchSettings settings;
    settings.content.publish(std::make_unique<StretchContent>());
    StretchContent& content = *settings.content.current();
    content.sample = sample.get();
    content.beats = &sample->analysis<BeatAnalysis>();
    content.pitch = &sample->analysis<PitchAnalysis>();
    settings.looped = true;
    settings.loopLength = 1.0;
    settings.speedRatio = 0.8f;
    settings.left.resize(block);
    settings.right.resize(block);
    settings.ampEnv.setControlRate(44100 / 32.f);
    settings.filterEnv.setControlRate(44100 / 32.f);
    settings.ampEnv.setStage(1, EnvelopeParams::SustainLevel);
    StretchVoice player(settings);
    MidiEvent event = midiMessage(MidiEvent::NoteStart, 64, 100);
    event.gain = 1;
    player.start(event, content, 0, false);
    std::vector<float> left(block), right(block);
    const double seconds = secondsPerCall([&] { player.render(left.data(), right.data(), block); });
    show("stretch voice, polyphonic, stereo", coreShare(seconds, block, 44100), "% of a core", atMost(1));
});

}  // namespace
