// Plays a sample cut into beat slices, one for each key from note 48 on.
#pragma once

#include "engine/content/Exchanged.h"
#include "engine/core/N4PatchContext.h"
#include "engine/dsp/TempoFollower.h"
#include "engine/modules/instruments/players/PlayerContent.h"
#include "engine/modules/instruments/players/SliceVoice.h"

namespace Zov::N4 {

class SlicePlayer final : public kxDSP, public N4Voices<SliceVoice> {
public:
    enum Parameter : int {
        Pitch,
        Fine,
        BendRange,
        PitchEnvDepth,
        Polyphony,
        Start,
        Extension,
        FiltOn,
        FiltMode,
        Cutoff,
        Reso,
        FiltAttack,
        FiltHold,
        FiltDecay,
        FiltSustain,
        FiltRelease,
        FiltEnvDepth,
        FiltEnvVel,
        Attack,
        Hold,
        Decay,
        Sustain,
        Release,
        Level,
        VelSens,
        Low,
        Mid,
        High,
        Snap,
        ContentInfo,
        Content,
        SliceInfo,
        OriginalTempo,
        PreviewInSync,
        PreviewLooped,
        UseRootNote,
        ParameterCount
    };
    // Keys with a meaning of their own.
    enum Note : int { PreviewAll = 46, Reverse = 47, FirstSlice = 48, PreviewVoice = 255 };

    SlicePlayer(kxDSP* owner, kxStreamInfo* stream);

    bool prepare(kxStreamInfo* stream) override;
    void setParameter(int index, float x) override;
    bool setData(int key, const void* bytes, int length) override;
    const void* getData(int key, int& length) override;
    bool midiIn(MidiEvent& event) override;
    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override;
    void resetAllVoices() override;

    int lastSlice() const { return view_.lastSlice; }  // the one that a note started last; negative before any

    bool isAudition = false;  // before any file is loaded

    // What key 44 answers: the editor reads it as it stands, and writes what part of the waveform it shows.
    struct View {
        const Slice* slices = nullptr;
        std::int32_t count = 0;
        Relaxed<std::int32_t> lastSlice = -1;
        std::int32_t editor1 = -1;
        double viewStart = 0, viewLength = 1;  // shares of the list's length
        std::int32_t viewCells = 0;
        std::int32_t viewGain = 65536;
        std::int32_t listVersion = 0;
        std::uint8_t editor2 = 0;
        std::int32_t editor3 = 0;
        double regionStart = 0, regionEnd = 1;  // shares of the sample
        std::int32_t editor4 = 0;
    };
    static_assert(sizeof(View) == 88);

private:
    void fadeVoice(SliceVoice& voice) override { voice.release(true); }

    bool load(const std::string& path);
    void unload();
    bool install(std::unique_ptr<SliceList> list);  // false for none
    bool replaceFile(const FileChange& move, bool remove);
    void tellPatch(int key, const void* bytes, int length);
    bool setText(const std::string& text);
    bool setTempo();

    bool playSlice(const MidiEvent& event);
    void endNote(int note, bool killed);
    void stepPreview(bool sounds);
    void startPreview(int slice, int velocity);
    void takeRequests();
    void light(int slice, int count, int velocity);

    N4PatchContext* const patch_;
    SliceSettings settings_;
    content::Exchanged<SliceList> list_;
    PlayerContent file_;
    std::string waitingText_;  // slices of a file that is missing
    std::string text_, midi_;  // what was last answered
    View view_;
    std::int32_t keyCount_ = 0;
    float lengthQuarters_ = 32;  // of the file, in quarter beats
    float contentTempo_ = 120;

    std::array<Relaxed<bool>, 3> classes_{true, true, true};
    Relaxed<bool> previewInSync_ = true, previewLooped_ = true;
    std::atomic<int> requestedSlice_{0}, requestedStart_{0};  // index + 1; 0 for none, -1 to stop
    std::array<Relaxed<std::int32_t>, 14> cells_;
    std::array<std::int32_t, 14> shownCells_{};

    // The audio thread's.
    int previewVelocity_ = 100;
    int previewSlice_ = -1;        // the next one; negative while there is none
    double previewCountdown_ = 0;  // frames until then
    TempoFollower tempo_;
};

}  // namespace Zov::N4
