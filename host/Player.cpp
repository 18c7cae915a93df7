#include "host/Player.h"

#include <fcntl.h>
#include <rtaudio/RtAudio.h>
#include <rtmidi/RtMidi.h>
#include <unistd.h>

namespace {

constexpr float usualSampleRate = 44100;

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
    RtAudio audio;
    if (audio.getDeviceCount() == 0) return usualSampleRate;
    const unsigned rate = audio.getDeviceInfo(audio.getDefaultOutputDevice()).preferredSampleRate;
    return rate > 0 ? static_cast<float>(rate) : usualSampleRate;
}

Player::Player(Instance& instance) : instance_(instance), channels_(instance.channelCount()) {
    const Hushed hushed;
    message_.reserve(1024);
    openMidi();
    if (midi_.empty()) report = "No MIDI device was found; the computer's keys play, A is middle C. ";
    openAudio();
}

Player::~Player() {
    if (audio_->isStreamOpen()) audio_->closeStream();
    instance_.audioThreadRuns = false;
}

void Player::openMidi() try {
    const unsigned count = RtMidiIn().getPortCount();
    for (unsigned i = 0; i < count; ++i) {
        auto device = std::make_unique<RtMidiIn>();
        device->openPort(i);
        midi_.push_back(std::move(device));
    }
    if (count > 0) report = "Notes come from " + std::to_string(count) + " MIDI input(s). ";
} catch (const RtMidiError&) {  // a system without any
}

void Player::openAudio() {
    audio_ = std::make_unique<RtAudio>();
    audio_->showWarnings(false);
    if (audio_->getDeviceCount() == 0) {
        report += "No sound device was found, so nothing will be heard.";
        return;
    }
    RtAudio::StreamParameters output;
    output.deviceId = audio_->getDefaultOutputDevice();
    output.nChannels = static_cast<unsigned>(instance_.channelCount());
    RtAudio::StreamOptions options;
    options.flags = RTAUDIO_NONINTERLEAVED | RTAUDIO_SCHEDULE_REALTIME | RTAUDIO_MINIMIZE_LATENCY;
    unsigned frames = 256;
    try {
        instance_.audioThreadRuns = true;
        audio_->openStream(&output, nullptr, RTAUDIO_FLOAT32, static_cast<unsigned>(instance_.sampleRate()), &frames,
                           &callback, this, &options);
        audio_->startStream();
        report += "Sound goes to " + audio_->getDeviceInfo(output.deviceId).name + ".";
    } catch (const RtAudioError& error) {
        if (audio_->isStreamOpen()) audio_->closeStream();
        instance_.audioThreadRuns = false;
        report += "The sound device can't be used, so nothing will be heard: " + error.getMessage();
    }
}

int Player::callback(void* output, void*, unsigned frames, double, unsigned, void* self) {
    static_cast<Player*>(self)->render(static_cast<float*>(output), static_cast<int>(frames));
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
