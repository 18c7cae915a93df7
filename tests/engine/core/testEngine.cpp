#include "tests/engine/core/testEngine.h"

#include <gtest/gtest.h>

using namespace Zov::N4;
using namespace zovPlugin;

std::atomic<int> TestModule::alive{0};

namespace {

const kxParameterTypePercent percent;
const ParameterRecord records[] = {
    {0, "Gain", 0, 0.5f, "Gain", &percent},
    {1, "Text", ParameterRecord::text, 0, "Text"},
    {2, "Bytes", 0, 0},
};

class Tone : public TestModule, public N4Voices<N4Voice> {
public:
    Tone(kxDSP* owner, kxStreamInfo* stream) : TestModule(owner, stream), N4Voices(voicePool(owner)) {}

    bool midiIn(MidiEvent& event) override {
        TestModule::midiIn(event);
        if (event.status == MidiEvent::NoteStart) {
            if (N4Voice* voice = allocateVoice()) {
                voice->note = event.data1;
                voice->score = event.data2 * event.gain;
            }
        } else if ((event.status & 0xF0) == MidiEvent::NoteOff) {
            forEachVoice([&](N4Voice& voice) {
                if (voice.note == event.data1) freeVoice(&voice);
            });
        }
        return true;
    }

    void process(float* const*, float* const* out, int frames, int& flags, int offset) override {
        renderVoices([&](N4Voice& voice) {
            flags &= ~ProcessFlags::OutputSilent;
            for (int channel = 0; channel < 2; ++channel)
                for (int i = 0; i < frames; ++i) out[channel][offset + i] += voice.score / 127;
            return true;
        });
    }
};

class Double : public TestModule {
public:
    using TestModule::TestModule;
    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override {
        if (flags & ProcessFlags::InputSilent) {
            flags |= ProcessFlags::OutputSilent;
            return;
        }
        const float gain = 4 * getParameter(0);
        for (int channel = 0; channel < 2; ++channel)
            for (int i = offset; i < offset + frames; ++i) out[channel][i] = gain * in[channel][i];
    }
    bool midiIn(MidiEvent& event) override { return TestModule::midiIn(event); }
};

template <typename Module>
kxDSP* create(kxDSP* owner, kxStreamInfo* stream) {
    return new Module(owner, stream);
}

}  // namespace

void registerTestModules() {
    addModuleCreator("Tone", create<Tone>, InstrumentModule);
    addModuleCreator("Double", create<Double>, EffectModule);
    addModuleCreator("Thru", create<N4MidiPart>, MidiModule);
    addModuleCreator("Group", create<TestGroup>, GroupModule);
}

TestModule::TestModule(kxDSP* owner, kxStreamInfo* stream) : kxDSP(owner, stream) {
    ++alive;
    setParameterTable(records, 3, 3);
}

bool TestModule::prepare(kxStreamInfo* stream) {
    if (recording) log.calls.push_back(stream ? "prepare" : "reset");
    return kxDSP::prepare(stream);
}

bool TestModule::midiIn(MidiEvent& event) {
    if (recording) log.events.push_back(event);
    return true;
}

bool TestModule::setData(int key, const void* bytes, int length) {
    if (key != 1 && key != 2) return false;
    text.assign(static_cast<const char*>(bytes), length);
    return true;
}

const void* TestModule::getData(int key, int& length) {
    const bool isText = key == 1 && !text.empty();
    length = isText ? static_cast<int>(text.size()) : 0;
    return isText ? text.data() : nullptr;
}

TestEngine::TestEngine(const std::string& parts, int channels) : out(channels, std::vector<float>(blockSize)) {
    registerTestModules();
    stream.setMaxBlockSize(blockSize);
    stream.setOutputChannelCount(channels);
    stream.setTotalChannelCount(channels);
    instance = std::make_unique<N4Instance>(nullptr, nullptr, &stream);
    const auto xml = parseXml("<N4Patch id=\"patch\">" + parts + "</N4Patch>", &message);
    EXPECT_TRUE(xml) << message;
    if (xml) patch_ = instance->createPatch(*xml, &message);
}

void TestEngine::midi(int status, int data1, int data2) {
    MidiEvent event = midiMessage(status, data1, data2);
    instance->midiIn(event);
}

float TestEngine::render(int frames) {
    std::vector<float*> channels;
    for (std::vector<float>& channel : out) channels.push_back(channel.data());
    int flags = ProcessFlags::ClearOutputs;
    instance->process(nullptr, channels.data(), frames, flags, 0);
    EXPECT_TRUE(flags & ProcessFlags::ClearOutputs);
    return out[0][frames - 1];
}
