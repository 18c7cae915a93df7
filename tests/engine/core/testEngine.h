// An engine with a few plain modules, whose output can be told by looking at the numbers.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "engine/core/N4Instance.h"
#include "engine/core/N4MidiPart.h"

// Types: "Tone" (instrument: each held note adds velocity / 127), "Double" (effect: gain 4 * "Gain", 2 by default),
// "Thru" (plays its children), "Group" (the same, heard whatever is soloed, and able to bypass them).
void registerTestModules();

// What every test module tells about its life.
struct ModuleLog {
    std::vector<MidiEvent> events;
    std::vector<std::string> calls;
};

class TestModule : public kxDSP {
public:
    TestModule(kxDSP* owner, kxStreamInfo* stream);
    bool prepare(kxStreamInfo* stream) override;
    bool midiIn(MidiEvent& event) override;
    bool setData(int key, const void* bytes, int length) override;
    const void* getData(int key, int& length) override;

    bool recording = false;  // in tests that aren't about the audio thread
    ModuleLog log;
    std::string text;

    static std::atomic<int> alive;

    ~TestModule() override { --alive; }
};

class TestGroup : public Zov::N4::N4MidiPart {
public:
    using N4MidiPart::N4MidiPart;
    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override {
        forEachChild(*entry(), [this](const Zov::N4::PartEntry& child) { patch()->setBypassed(child, bypassing); });
        N4MidiPart::process(in, out, frames, flags, offset);
    }
    std::atomic<bool> bypassing{false};
};

class TestEngine {
public:
    static constexpr int blockSize = 2048;  // so long that fades take one block

    explicit TestEngine(const std::string& parts = "", int channels = 2);

    Zov::N4::N4Patch& patch() { return *patch_; }
    TestModule& part(int index) { return dynamic_cast<TestModule&>(*patch_->part(index)); }
    void midi(int status, int data1, int data2);
    // Renders one block and returns its last frame on the left.
    float render(int frames = blockSize);

    kxStreamInfo stream;
    std::unique_ptr<Zov::N4::N4Instance> instance;
    std::vector<std::vector<float>> out;
    std::string message;

private:
    Zov::N4::N4Patch* patch_ = nullptr;
};
