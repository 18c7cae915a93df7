#include <gtest/gtest.h>
#include <sndfile.h>

#include <cmath>

#include "engine/content/PitchAnalysis.h"
#include "engine/content/Sample.h"
#include "tests/engine/content/makeAudio.h"

using namespace Zov::N4;

namespace {

std::unique_ptr<Sample> read(std::string bytes, double maxSeconds = 1e9) {
    MemoryFile file(bytes);
    return readAudioFile(file, "test", maxSeconds);
}

float valueAt(const Sample& sample, int index) {
    return sample.floats() ? sample.floats()[index] : sample.ints()[index] / 32768.f;
}

double ramp(int frame, int channel) {
    return (frame - 500) / 512.0 * (channel == 0 ? 1 : -0.5);
}

const AudioLayout codings[] = {
    {Container::Wav, 8},
    {Container::Wav, 16},
    {Container::Wav, 24, false, 2},
    {Container::Wav, 32, false, 3},
    {Container::Wav, 32, true, 2},
    {Container::Wav, 64, true},
    {Container::WavExtensible, 24, false, 2},
    {Container::WavExtensible, 32, true},
    {Container::Rf64, 16, false, 2},
    {Container::Rf64, 24},
    {Container::Wave64, 16, false, 2},
    {Container::Wave64, 32, true},
    {Container::Aiff, 8},
    {Container::Aiff, 16, false, 2},
    {Container::Aiff, 24},
    {Container::Aifc, 16, false, 2, 44100, 1000, true},
    {Container::Aifc, 32, true, 2},
    {Container::Aifc, 64, true},
    {Container::Caf, 16, false, 2, 44100, 1000, true},
    {Container::Caf, 24},
    {Container::Caf, 32, true, 2, 44100, 1000, true},
};

std::string nameOf(const AudioLayout& layout) {
    return "container " + std::to_string(static_cast<int>(layout.container)) + ", " + std::to_string(layout.bits) +
           (layout.isFloat ? " bit float" : " bit") + ", " + std::to_string(layout.channels) + " channels";
}

// What an independent library makes of the same bytes.
std::vector<float> readWithSndfile(std::string& bytes, SF_INFO& info) {
    MemoryFile file(bytes);
    SF_VIRTUAL_IO io{};
    io.get_filelen = [](void* user) -> sf_count_t { return static_cast<MemoryFile*>(user)->size(); };
    io.seek = [](sf_count_t offset, int from, void* user) -> sf_count_t {
        auto* memory = static_cast<MemoryFile*>(user);
        memory->seek(offset + (from == SEEK_CUR ? memory->position() : from == SEEK_END ? memory->size() : 0));
        return memory->position();
    };
    io.read = [](void* out, sf_count_t count, void* user) -> sf_count_t {
        return static_cast<MemoryFile*>(user)->read(out, count);
    };
    io.write = [](const void*, sf_count_t, void*) -> sf_count_t { return 0; };
    io.tell = [](void* user) -> sf_count_t { return static_cast<MemoryFile*>(user)->position(); };
    info = {};
    SNDFILE* sound = sf_open_virtual(&io, SFM_READ, &info, &file);
    if (!sound) return {};
    std::vector<float> values(info.frames * info.channels);
    sf_readf_float(sound, values.data(), info.frames);
    sf_close(sound);
    return values;
}

}  // namespace

TEST(AudioFile, ReadsTheSameFramesFromEveryContainerAndCoding) {
    const Chunks after = {{"LIST", "INFOxyz"}};  // of odd length
    for (AudioLayout layout : codings) {
        SCOPED_TRACE(nameOf(layout));
        const bool isWave64 = layout.container == Container::Wave64;
        std::string bytes = makeAudio(layout, ramp, {{"junk", "1234"}}, after);
        const auto sample = read(bytes);
        ASSERT_TRUE(sample);
        ASSERT_EQ(sample->frames, 1000);
        ASSERT_EQ(sample->channels, layout.channels);
        EXPECT_EQ(sample->rate, 44100);
        EXPECT_EQ(sample->bits, layout.bits);
        EXPECT_EQ(sample->format, layout.bits <= 16 ? Sample::Int16 : Sample::Float32);

        // The library takes what follows the data in Wave64 for audio.
        SF_INFO info;
        std::string judged = isWave64 ? makeAudio(layout, ramp) : bytes;
        const auto expected = readWithSndfile(judged, info);
        ASSERT_EQ(expected.size(), 1000u * layout.channels);
        const float step = static_cast<float>(std::ldexp(1, 1 - std::min(layout.bits, 24)));
        float worst = 0, worstRamp = 0;
        for (int i = 0; i < 1000 * layout.channels; ++i) {
            worst = std::max(worst, std::abs(valueAt(*sample, i) - expected[i]));
            const double made = ramp(i / layout.channels, i % layout.channels);
            worstRamp = std::max(worstRamp, std::abs(valueAt(*sample, i) - static_cast<float>(made)));
        }
        EXPECT_LE(worst, 1e-7);
        EXPECT_LE(worstRamp, step);
        // Interpolation may read a little behind the end.
        for (int i = 0; i < 4 * layout.channels; ++i) EXPECT_EQ(valueAt(*sample, 1000 * layout.channels + i), 0);
    }
}

TEST(AudioFile, ReadsPitchLoopAndTempo) {
    const std::string sampler = samplerChunk(57, 0.25, 100, 899), tempo = tempoChunk(98.5f, 5);
    for (const Container container : {Container::Wav, Container::Rf64, Container::Wave64, Container::Caf}) {
        SCOPED_TRACE(static_cast<int>(container));
        for (const bool isBefore : {true, false}) {
            const Chunks chunks = {{"odd ", "x"}, {"smpl", sampler}, {"acid", tempo}};
            const auto sample =
                read(makeAudio({container}, ramp, isBefore ? chunks : Chunks{}, isBefore ? Chunks{} : chunks));
            ASSERT_TRUE(sample);
            EXPECT_EQ(sample->frames, 1000);
            EXPECT_EQ(sample->rootKey(), 57);
            EXPECT_FLOAT_EQ(sample->fineTune(), -0.25f);
            EXPECT_EQ(sample->loopEnd, 900);
            EXPECT_EQ(sample->loopLength, 800);
            EXPECT_EQ(sample->tempo, 98.5f);
            EXPECT_EQ(sample->describe(), "16 bit, 1 channel, 44100 Hz, 0.0 sec (1000 frames), 98.5 bpm");
        }
    }

    // An instrument chunk counts only without a sampler chunk, a loop chunk's root only without either.
    const std::string instrument("\x30\xF6\0\x7F\0\x7F\0", 7);  // 48, 10 cents down
    EXPECT_EQ(read(makeAudio({}, ramp, {{"inst", instrument}, {"smpl", sampler}}))->rootKey(), 57);
    EXPECT_EQ(read(makeAudio({}, ramp, {{"acid", tempoChunk(5, 2, 50)}, {"inst", instrument}}))->rootKey(), 48);
    EXPECT_FLOAT_EQ(read(makeAudio({}, ramp, {{"inst", instrument}}))->fineTune(), -0.1f);
    const auto tempoOnly = read(makeAudio({}, ramp, {{"acid", tempoChunk(5, 2, 50)}}));
    EXPECT_EQ(tempoOnly->rootKey(), 50);
    EXPECT_EQ(tempoOnly->tempo, 0);  // out of range

    // In AIFF markers tell where the loop lies.
    const auto marker = [](int id, std::uint32_t frame, const std::string& name) {
        std::string text = static_cast<char>(name.size()) + name;
        text.resize((text.size() + 1) / 2 * 2);
        return big<std::uint16_t>(id) + big(frame) + text;
    };
    const Chunks aiff = {
        {"INST", std::string("\x3E\x05\0\x7F\0\x7F\0\0\0\x01\0\x07\0\x09\0\0\0\0\0\0", 20)},
        {"MARK", big<std::uint16_t>(3) + marker(1, 5, "odd") + marker(7, 200, "start") + marker(9, 700, "")}};
    const auto sample = read(makeAudio({Container::Aiff}, ramp, {}, aiff));
    EXPECT_EQ(sample->rootKey(), 62);
    EXPECT_FLOAT_EQ(sample->fineTune(), 0.05f);
    EXPECT_EQ(sample->loopEnd, 700);
    EXPECT_EQ(sample->loopLength, 500);
}

TEST(AudioFile, TakesStoredPitchTracksOnlyWhenSound) {
    std::string track;
    for (int i = 0; i < 1000 / 256 + 1; ++i) track += little(100.f + i) + little(0.9f);
    const auto sample = read(makeAudio({}, ramp, {{"PitA", track}}));
    ASSERT_TRUE(sample->find(PitchAnalysis::tag));
    EXPECT_FLOAT_EQ(sample->analysis<PitchAnalysis>().pitchAt(384), 101.5f);

    std::string silent = track, longer = track + track.substr(0, 8);
    silent.replace(8, 4, little(0.f));  // a period that would never let a reader go on
    for (const std::string& refused : {silent, longer})
        EXPECT_FALSE(read(makeAudio({}, ramp, {{"PitA", refused}}))->find(PitchAnalysis::tag));
}

TEST(AudioFile, CutsWhatIsTooLongAndSilencesWhatIsNoNumber) {
    EXPECT_EQ(read(makeAudio({}, ramp), 0.01)->frames, 441);

    std::string cut = makeAudio({Container::Wav, 24, false, 2}, ramp);
    cut.resize(44 + 6 * 300 + 5);  // in the middle of a frame
    EXPECT_EQ(read(cut)->frames, 300);

    std::string claimsMore = makeAudio({}, ramp);
    claimsMore.replace(40, 4, little(0x7FFFFFFF));
    EXPECT_EQ(read(claimsMore)->frames, 1000);

    const float odd[] = {NAN, INFINITY, -INFINITY, 1e30f, 0.5f, -2};
    const auto sample =
        read(makeAudio({Container::Wav, 32, true, 1, 44100, 6}, [&](int frame, int) { return odd[frame]; }));
    const float expected[] = {0, 0, 0, 0, 0.5f, -2};
    for (int i = 0; i < 6; ++i) EXPECT_EQ(sample->floats()[i], expected[i]);
}

TEST(AudioFile, RefusesWhatItCannotPlay) {
    const std::string sound = makeAudio({}, ramp);
    const auto with = [&](int offset, const std::string& bytes) {
        return std::string(sound).replace(offset, bytes.size(), bytes);
    };
    EXPECT_FALSE(read(with(22, little<std::uint16_t>(0)))) << "no channels";
    EXPECT_FALSE(read(with(22, little<std::uint16_t>(33)))) << "33 channels";
    EXPECT_FALSE(read(with(24, little(0)))) << "rate 0";
    EXPECT_FALSE(read(with(20, little<std::uint16_t>(2)))) << "a compressed coding";
    EXPECT_FALSE(read(with(34, little<std::uint16_t>(40)))) << "40 bits";
    EXPECT_FALSE(read(makeAudio({.frames = 0}, ramp))) << "no frames";
    EXPECT_FALSE(read("")) << "an empty file";

    // A loop outside the data, or turned round, is none.
    for (const auto& [start, last] : {std::pair(0u, 4000000000u), {500u, 400u}, {0u, 0xFFFFFFFFu}, {900u, 1000u}}) {
        const auto sample = read(makeAudio({}, ramp, {{"smpl", samplerChunk(200, 0, start, last)}}));
        EXPECT_EQ(sample->loopLength, 0);
        EXPECT_EQ(sample->loopEnd, 0);
        EXPECT_EQ(sample->rootKey(), 0);
    }
}
