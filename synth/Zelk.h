// The synth part: the spectral engine as a module of the patch, with everything about its sound that isn't a parameter.
#pragma once

#include <array>
#include <span>
#include <string>
#include <vector>

#include "framework/keyedData.h"
#include "synth/Displays.h"
#include "synth/Engine.h"

// Data keys of the part. Its texts end with a zero byte, which counts.
namespace ZelkData {
enum : int {
    PresetName = 287,
    PresetPath = 288,
    WaveName = 289,    // + wave slot: 0 Wave, 1 and 2 Double Wave
    WavePath = 292,    // + wave slot
    WaveFrames = 295,  // + wave slot
    EffectiveValues = 1000,
    DebugText = 1001,
    ShaperChanged = 1002,  // + shaper slot; report only
    SlotSpectrum = 1012,   // + shaper slot; report only
    ShaperName = 1022,     // + shaper slot
    PartialCount = 1032,
    LoadWave = 1034,        // + wave slot
    Envelope = 1037,        // + envelope 0..3; report only
    MainSpectrum = 1046,    // report only, as the rest
    EnvelopeOffset = 1048,  // + envelope 0..3
    DoubleWaveSpectrum = 1053,
    WaveOverview = 1054,  // + file 0 or 1 of Double Wave
    UserAssignName = 1057,
    UserAssignOn = 1059,
};
}

// Parameters are the root's from `firstSynthParameter` on. Apart from them and what renders, everything happens on the
// user-interface thread.
class Zelk final : public kxDSP {
public:
    static constexpr int waveSlots = Zov::Spectral::waveSlotCount;

    Zelk(kxDSP* owner, kxStreamInfo* stream);

    // Shapers. Only one slot may hold Wave, and one Double Wave.
    const Zov::Spectral::Shaper* shaper(int slot) const { return shapers_[slot]; }
    bool setShaper(int slot, std::string_view name);  // "None" empties it; false when the name isn't known or allowed
    int slotOf(std::string_view shaperName) const;    // -1 when no slot holds it

    // Wave files.
    bool loadWave(int slot, const std::string& path);  // false, with the old one in place, when there's nothing to hear
    void setWave(int slot, std::shared_ptr<const Zov::Spectral::WaveSpectrum> wave, const std::string& path);
    const Zov::Spectral::WaveSpectrum* wave(int slot) const { return engine_.waves()[slot].get(); }
    const std::string& wavePath(int slot) const { return wavePaths_[slot]; }
    void setWavePath(int slot, const std::string& path);

    const std::string& presetPath() const { return presetPath_; }
    void setPresetPath(const std::string& path);
    const std::string& presetName() const { return presetName_; }

    // The value that the player chose to move with the last macro, by root number; -1 for none.
    void setAssigning(bool on);  // while the next value that the player moves is to be it
    bool assigning() const { return assigning_; }
    void setUserTarget(int parameter);

    // What the spectrum displays show. Cursor and range are shares of the width, -1 for none.
    struct View {
        std::span<const Zov::Spectral::DisplayColumn> columns;
        float cursor = -1, rangeStart = -1, rangeEnd = -1;
    };
    View slotView(int slot) const;  // of a shaper slot; -1 is the sound itself
    View mainView() const;
    View waveView(int file) const;  // 0 or 1 of Double Wave
    void clearDisplays();

    Zov::Spectral::Engine& engine() { return engine_; }
    // Gives the rates and times that a switch ties to the song the types that fit; answers those that changed.
    std::vector<int> refreshTypes();
    void reportAll();  // everything may have changed

    bool setData(int key, const void* bytes, int length) override;
    const void* getData(int key, int& length) override;
    bool prepare(kxStreamInfo* stream) override;
    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override;
    void setParameter(int index, float value) override;
    float valueOffset(int index, bool& valid) override;
    bool midiIn(MidiEvent& event) override;
    void pollObserver() override;

private:
    ParameterRecord& recordOf(int parameter) { return records_[parameter - Zov::Spectral::firstSynthParameter]; }
    void reportData(int key) { report(kxObserver::DataChanged, key); }
    void reportWaves();  // names and paths

    Zov::Spectral::Engine engine_;
    std::vector<ParameterRecord> records_;  // they stay where they are: shapers and switches change them in place
    double beat_ = 0;                       // runs on while the song stands still

    std::array<const Zov::Spectral::Shaper*, Zov::Spectral::slotCount> shapers_{};
    std::array<std::string, waveSlots> wavePaths_, waveNames_;
    std::string presetPath_ = "/Default", presetName_ = "Default", debugText_, userTargetName_;
    bool assigning_ = false;

    Zov::Spectral::Displays displays_;
    std::array<float, waveSlots> waveFrames_{-1, -1, -1};  // where the newest note is in the files
    std::array<float, 12> waveOffsets_{};                  // what modulation adds to its levels, shifts and so on
    bool wasSounding_ = false;
    std::array<std::atomic<bool>, 4> envelopeChanged_{};
    std::array<std::atomic<bool>, Zov::Spectral::slotCount> sourceChanged_{};
    std::array<std::atomic<bool>, 2> rangeChanged_{};  // of Double Wave's files
    Answers answers_;
};

kxDSP* createZelk(kxDSP* owner, kxStreamInfo* stream);
