#include "host/Player.h"

#include <fcntl.h>
#include <rtaudio/RtAudio.h>
#include <rtmidi/RtMidi.h>
#include <unistd.h>

#include <chrono>
#include <stdexcept>
#include <thread>

namespace {

constexpr float usualSampleRate = 44100;
constexpr int ticksBetweenTries = 20;  // a second

// A sound server's only warnings: it has ended, or JACK has buffers of another length, which RtAudio doesn't take.
// A sound card also warns of each hole, and plays on.
std::atomic<bool> serverLeft = false;

// Opens a stream and starts it, or throws.
void start(RtAudio& audio, auto... stream) {
#ifdef RTAUDIO_VERSION_MAJOR  // since version 6, which returns its errors
    audio.setErrorCallback([](RtAudioErrorType type, const std::string&) {
        if (type == RTAUDIO_WARNING) serverLeft = true;
    });
    if (audio.openStream(stream...) || audio.startStream()) throw std::runtime_error(audio.getErrorText());
#else
    audio.openStream(stream..., [](RtAudioError::Type type, const std::string& text) {
        if (type != RtAudioError::WARNING) throw RtAudioError(text, type);
        serverLeft = true;
    });
    audio.startStream();
#endif
}

// JACK, else the sound server, else the sound card. Left to choose, RtAudio 6 would take the card first.
std::unique_ptr<RtAudio> soundSystem() {
    for (const RtAudio::Api api : {RtAudio::UNIX_JACK, RtAudio::LINUX_PULSE})
        if (auto audio = std::make_unique<RtAudio>(api); audio->getDeviceCount() > 0) return audio;
    return std::make_unique<RtAudio>();
}

// The system's sound libraries write pages of complaints when there is no device.
class Hushed {
public:
    Hushed() : errors_(dup(STDERR_FILENO)) {
        const int nowhere = open("/dev/null", O_WRONLY);
        dup2(nowhere, STDERR_FILENO);
        close(nowhere);
    }
    ~Hushed() {
        dup2(errors_, STDERR_FILENO);
        close(errors_);
    }

private:
    int errors_;
};

}  // namespace

float Player::preferredSampleRate() {
    const Hushed hushed;
    const auto audio = soundSystem();
    if (audio->getDeviceCount() == 0) return usualSampleRate;
    const unsigned rate = audio->getDeviceInfo(audio->getDefaultOutputDevice()).preferredSampleRate;
    return rate > 0 ? static_cast<float>(rate) : usualSampleRate;
}

Player::Player(Instance& instance) : instance_(instance), channels_(instance.channelCount()) {
    const Hushed hushed;
    message_.reserve(1024);
    openMidi();
    if (midi_.empty()) report = "No MIDI device was found; the computer's keys play, A is middle C. ";
    audio_ = soundSystem();
    const RtAudio::Api api = audio_->getCurrentApi();
    usesServer_ = api == RtAudio::UNIX_JACK || api == RtAudio::LINUX_PULSE;
    openAudio();
}

Player::~Player() {
    if (audio_->isStreamOpen()) audio_->closeStream();
    instance_.audioThreadRuns = false;
}

void Player::openMidi() try {
    const unsigned count = RtMidiIn().getPortCount();
    for (unsigned i = 0; i < count; ++i) {
        // While JACK doesn't call, the ends of notes wait here. The usual 100 messages are a moment of a wheel.
        auto device = std::make_unique<RtMidiIn>(RtMidi::UNSPECIFIED, "RtMidi Input Client", MidiFeed::maxPackets);
        device->openPort(i);
        midi_.push_back(std::move(device));
    }
    if (count > 0) report = "Notes come from " + std::to_string(count) + " MIDI input(s). ";
} catch (const RtMidiError&) {  // a system without any
}

void Player::openAudio() {
    if (audio_->getDeviceCount() == 0) {
        report += "No sound device was found, so nothing will be heard.";
        return;
    }
    RtAudio::StreamParameters output;
    output.deviceId = audio_->getDefaultOutputDevice();
    output.nChannels = static_cast<unsigned>(instance_.channelCount());
    RtAudio::StreamOptions options;
    options.flags = RTAUDIO_NONINTERLEAVED | RTAUDIO_SCHEDULE_REALTIME | RTAUDIO_MINIMIZE_LATENCY;
    // Left to itself, a sound server lets 130 ms lie between a key and its sound, with these 20. Fewer leave holes
    // where a processor wakes late, as in virtual machines.
    if (audio_->getCurrentApi() == RtAudio::LINUX_PULSE) options.numberOfBuffers = 6;
    unsigned frames = 256;
    try {
        instance_.audioThreadRuns = true;
        start(*audio_, &output, nullptr, RTAUDIO_FLOAT32, static_cast<unsigned>(instance_.sampleRate()), &frames,
              &callback, this, &options);
        report += "Sound goes to " + audio_->getDeviceInfo(output.deviceId).name + ".";
    } catch (const std::exception& error) {
        if (audio_->isStreamOpen()) audio_->closeStream();
        instance_.audioThreadRuns = false;
        report += std::string("The sound device can't be used, so nothing will be heard: ") + error.what();
    }
}

void Player::idle() {
    // When JACK ends, RtAudio closes the stream.
    if (!usesServer_ || (audio_->isStreamOpen() && !serverLeft) || ++ticks_ % ticksBetweenTries) return;
    const Hushed hushed;
    // The old stream ends here. Left to choose, RtAudio would take the sound card, which a server needs to start again.
    audio_ = std::make_unique<RtAudio>(audio_->getCurrentApi());
    instance_.audioThreadRuns = serverLeft = false;
    report.clear();  // was told; each try adds a sentence
    try {
        if (audio_->getDeviceInfo(audio_->getDefaultOutputDevice()).outputChannels >= channels_.size()) openAudio();
    } catch (const std::exception&) {  // the server has no devices yet
    }
}

int Player::callback(void* output, void*, unsigned frames, double, unsigned, void* self) {
    Player& player = *static_cast<Player*>(self);
    if (serverLeft && player.usesServer_)  // it takes frames without waiting, and a song would be over in a second
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    else
        player.render(static_cast<float*>(output), static_cast<int>(frames));
    return 0;
}

void Player::render(float* output, int frames) {
    for (std::size_t i = 0; i < channels_.size(); ++i) channels_[i] = output + i * frames;
    for (const auto& device : midi_)
        for (device->getMessage(&message_); !message_.empty(); device->getMessage(&message_))
            instance_.midi.addNow(message_.data(), message_.size());
    const std::uint32_t down = keys;
    for (std::uint8_t key = 0; key < 32; ++key)
        if ((down ^ soundingKeys_) >> key & 1) {
            const std::uint8_t note[] = {std::uint8_t(down >> key & 1 ? 0x90 : 0x80), std::uint8_t(60 + key), 100};
            instance_.midi.addNow(note, sizeof note);
        }
    soundingKeys_ = down;
    instance_.render(channels_.data(), frames);
}
