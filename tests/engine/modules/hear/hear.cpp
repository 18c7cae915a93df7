// Renders a patch of the engine into a file, so that a module can be heard and measured while it is built.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <stdexcept>
#include <string>

#include "engine/content/Sample.h"
#include "engine/core/N4Instance.h"
#include "framework/N4File.h"
#include "framework/text.h"
#include "host/Song.h"
#include "host/WavFile.h"

namespace {

using namespace Zov::N4;
using namespace zovPlugin;

constexpr char usage[] = R"(hear PATCH SONG.mid OUT.wav [--input IN.wav] [--tail SECONDS] [--rate HZ] [--block FRAMES]

PATCH is a file with an N4Patch element, as echo.xml beside this program's source. The song runs from its start with the
file's tempo; - is a song without notes at 120. The input stands before the first part and is the host's input too.
Unless told otherwise: a tail of 3 seconds, 48000 Hz, blocks of 256 frames.
)";

struct Options {
    std::string patch, song, output, input;
    double tail = 3, rate = 48000, block = 256;
};

double numberWithin(const std::string& text, double lowest, double highest) {
    const auto number = parseNumber(text);
    if (!number || !(*number >= lowest && *number <= highest)) throw std::runtime_error(text + " is out of range.");
    return *number;
}

Options readOptions(const std::vector<std::string>& words) {
    if (words.size() < 3 || words.size() % 2 == 0) throw std::runtime_error(usage);
    Options options{words[0], words[1], words[2], {}};
    for (std::size_t i = 3; i < words.size(); i += 2) {
        const std::string &name = words[i], &value = words[i + 1];
        if (name == "--input")
            options.input = value;
        else if (name == "--tail")
            options.tail = numberWithin(value, 0, 3600);
        else if (name == "--rate")
            options.rate = std::round(numberWithin(value, 8000, 384000));
        else if (name == "--block")
            options.block = numberWithin(value, 1, 8192);
        else
            throw std::runtime_error(usage);
    }
    return options;
}

std::unique_ptr<Sample> readInput(const std::string& path, float rate) {
    const std::unique_ptr<N4File> file(N4FileOpenHook(path.c_str(), false));
    auto sample = file ? readAudioFile(*file, path) : nullptr;
    if (sample && sample->rate != rate) sample = resample(*sample, rate);
    if (!sample) throw std::runtime_error(path + " can't be read as audio.");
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
    const int block = static_cast<int>(options.block);
    const auto rate = static_cast<float>(options.rate);
    const Song song = options.song == "-"
                          ? Song{.events = {}, .tempos = {{0, 120, 4, 4}}}
                          : readFile(options.song, [&](Bytes bytes) { return parseMidiFile(bytes, rate); });
    const auto input = options.input.empty() ? nullptr : readInput(options.input, rate);
    const std::int64_t inputLength = input ? input->frames : 0;
    const std::int64_t length = std::max(song.length, inputLength) + std::llround(options.tail * rate);

    kxStreamInfo stream;
    stream.setSampleRate(rate);
    stream.setMaxBlockSize(block);
    N4Instance instance(nullptr, nullptr, &stream);
    loadPatch(instance, options.patch);
    instance.pollObserver();  // some modules load their sounds there
    stream.setPlaying(true);

    WavFile file(options.output, 2, static_cast<int>(rate));
    std::vector<float> buffers(4 * static_cast<std::size_t>(block));
    float* const in[] = {&buffers[0], &buffers[block]};
    float* const out[] = {&buffers[2 * block], &buffers[3 * block]};
    auto event = song.events.begin();
    auto tempo = song.tempos.begin();
    float peak = 0;
    for (std::int64_t now = 0; now < length;) {
        for (; tempo != song.tempos.end() && tempo->sample <= now; ++tempo) {
            setTempo(stream, *tempo);
            instance.tempoChanged(
                Transport::Playing | Transport::Tempo | Transport::Meter | (now == 0 ? Transport::Started : 0), 0);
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

int main(int count, char** words) try {
    hear(readOptions({words + 1, words + count}));
    return 0;
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
