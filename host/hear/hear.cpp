// Renders a patch of the engine into a file, so that its modules can be heard and measured.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <stdexcept>
#include <string>

#include "engine/content/Sample.h"
#include "engine/core/N4Instance.h"
#include "engine/core/N4Voice.h"
#include "framework/N4File.h"
#include "framework/text.h"
#include "host/Options.h"
#include "host/Song.h"
#include "host/WavFile.h"
#include "host/endSignals.h"
#include "host/presets.h"

namespace {

using namespace Zov::N4;
using namespace zovPlugin;
namespace Change = zovPlugin::Transport;  // the host has a class of that name

constexpr char help[] = R"(hear PATCH SONG.mid OUT.wav  --input IN.wav  --tail SECONDS  --rate HZ  --block FRAMES

./hear --help explains them.
)";

std::unique_ptr<Sample> readInput(const std::string& path, float rate) {
    const std::unique_ptr<N4File> file(N4FileOpenHook(path.c_str(), false));
    auto sample = file ? readAudioFile(*file, path) : nullptr;
    if (sample && sample->rate != rate) sample = resample(*sample, rate);
    if (!sample) throw std::runtime_error(path + " can't be read as audio.");
    if (sample->channels > 2) throw std::runtime_error(path + " has more than two channels.");
    return sample;
}

// A single channel is heard on both sides.
float valueAt(const Sample& sample, std::int64_t frame, int channel) {
    if (frame >= sample.frames) return 0;
    const std::int64_t index = frame * sample.channels + std::min(channel, sample.channels - 1);
    return sample.floats() ? sample.floats()[index] : sample.ints()[index] / 32768.0f;
}

void loadPatch(N4Instance& instance, const std::string& path) {
    std::string message;
    const auto xml =
        readFile(path, [&](Bytes bytes) { return parseXml(std::string(bytes.begin(), bytes.end()), &message); });
    if (!xml || !instance.createPatch(*xml, &message) || !message.empty())
        throw std::runtime_error(path + ": " + message);
}

void setTempo(kxStreamInfo& stream, const TempoChange& change) {
    stream.setTempo(change.tempo);
    stream.setMeter(change.numerator, change.denominator);
}

void hear(const Options& options) {
    if (options.files.size() != 3) throw std::runtime_error(help);
    const std::string &patch = options.files[0], &songFile = options.files[1], &output = options.files[2];
    const std::string inputFile = options.text("input");
    const int block = static_cast<int>(options.number("block", 256, 1, 8192));
    const auto rate = static_cast<float>(std::round(options.number("rate", 48000, 8000, 384000)));
    const Song song = songFile == "-" ? Song{.events = {}, .tempos = {{0, 120, 4, 4}}}
                                      : readFile(songFile, [&](Bytes bytes) { return parseMidiFile(bytes, rate); });
    std::error_code missing;
    if (std::filesystem::equivalent(inputFile, output, missing))
        throw std::runtime_error(output + " is the input and stays as it is.");
    const auto input = inputFile.empty() ? nullptr : readInput(inputFile, rate);
    const std::int64_t inputLength = input ? input->frames : 0;
    const std::int64_t length =
        std::max(song.length, inputLength) + std::llround(options.number("tail", 3, 0, 3600) * rate);

    catchEndSignals();
    installContent(ZELK_CONTENT);
    N4VoiceManager::voiceCount = 64;  // for all instruments together
    kxStreamInfo stream;
    stream.setSampleRate(rate);
    stream.setMaxBlockSize(block);
    N4Instance instance(nullptr, nullptr, &stream);
    loadPatch(instance, patch);
    instance.pollObserver();  // some modules load their sounds there
    stream.setPlaying(true);

    WavFile file(output, 2, static_cast<int>(rate));
    std::vector<float> buffers(4 * static_cast<std::size_t>(block));
    float* const in[] = {&buffers[0], &buffers[block]};
    float* const out[] = {&buffers[2 * block], &buffers[3 * block]};
    auto event = song.events.begin();
    auto tempo = song.tempos.begin();
    float peak = 0;
    for (std::int64_t now = 0; now < length;) {
        if (askedToEnd()) throw std::runtime_error("Ended before " + output + " was complete.");
        for (; tempo != song.tempos.end() && tempo->sample <= now; ++tempo) {
            setTempo(stream, *tempo);
            instance.tempoChanged(Change::Playing | Change::Tempo | Change::Meter | (now == 0 ? Change::Started : 0),
                                  0);
        }
        for (; event != song.events.end() && event->sample <= now; ++event) {
            MidiEvent message = midiMessage(event->bytes[0], event->bytes[1], event->bytes[2]);
            instance.midiIn(message);
        }
        std::int64_t end = std::min(now + block, length);
        if (event != song.events.end()) end = std::min(end, event->sample);
        if (tempo != song.tempos.end()) end = std::min(end, tempo->sample);
        const int frames = static_cast<int>(end - now);

        for (int channel = 0; input && channel < 2; ++channel)
            for (int i = 0; i < frames; ++i) out[channel][i] = in[channel][i] = valueAt(*input, now + i, channel);
        int flags = now < inputLength ? 0 : ProcessFlags::ClearOutputs;
        instance.process(in, out, frames, flags, 0);
        instance.pollObserver();
        stream.advance(frames);
        now = end;

        for (const float* channel : out)
            for (int i = 0; i < frames; ++i) {
                if (!std::isfinite(channel[i])) throw std::runtime_error("The patch's output isn't finite.");
                peak = std::max(peak, std::abs(channel[i]));
            }
        file.write(out, frames);
    }
    file.close();
    std::printf("%.1f s, peak %.1f dB%s\n", static_cast<double>(length) / rate, 20 * std::log10(peak),
                peak > 1 ? ", cut off at 0 dB in the file" : "");
}

}  // namespace

int main(int count, char** arguments) try {
    hear(Options(count, arguments, help));
    return 0;
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
