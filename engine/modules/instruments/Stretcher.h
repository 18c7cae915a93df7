// Plays a sound file as an instrument, its time and its pitch free of each other.
#pragma once

#include "engine/core/N4PatchContext.h"
#include "engine/core/NoteStack.h"
#include "engine/modules/instruments/players/PlayerContent.h"
#include "engine/modules/instruments/players/StretchVoice.h"

namespace Zov::N4 {

class Stretcher final : public kxDSP, public N4Voices<StretchVoice> {
public:
    enum Parameter : int {
        Pitch,
        Fine,
        BendRange,
        Polyphony,
        Mode,
        TempoSync,
        SelfSync,
        GrooveDepth,
        Speed,
        Window,
        Transients,
        Random,
        Formant,
        KeyFormant,
        Start,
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
        FiltKey,
        Attack,
        Hold,
        Decay,
        Sustain,
        Release,
        Level,
        VelSens,
        KeyPan,
        Test,
        ContentInfo,
        Content,
        ViewData,
        LevelCurve,
        PanCurve,
        LoopMode,
        UserMode,
        Tempo,
        ParameterCount
    };

    Stretcher(kxDSP* owner, kxStreamInfo* stream);

    bool prepare(kxStreamInfo* stream) override;
    void setParameter(int index, float x) override;
    void tempoChanged(int flags, double jump) override;
    bool setData(int key, const void* bytes, int length) override;
    const void* getData(int key, int& length) override;
    std::span<const char> savedData(int index) override;
    bool midiIn(MidiEvent& event) override;
    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override;
    void pollObserver() override;

    // Position of the newest voice as a share of the file; negative when nothing plays.
    double playPosition() const { return view_.playPosition; }

    bool isAudition = false;  // before any file is loaded
    bool registersContent = true;

private:
    // The editor reads it as it stands.
    struct View {
        double marker = 1;
        double viewStart = 0, viewEnd = 1, loopLength = 0, loopEnd = 1;  // shares of the file, loops of the view
        double editor1 = 0, editor2 = 1;
        Relaxed<double> playPosition = -1.0;
        std::int32_t contentFrames = 0, unused1 = 0;  // no padding: all bytes are saved
        const void* curves[2] = {};                   // always null: curves have keys of their own
        Relaxed<std::int32_t> version = 0;
        std::uint8_t editor3 = 0, unused2[3] = {};
        const void* editor4 = nullptr;
    };
    static_assert(sizeof(View) == 104);

    void fadeVoice(StretchVoice& voice) override { voice.release(true); }

    bool load(const std::string& path);
    void unload();
    void analyse(StretchContent& content, bool pitchToo);
    bool replaceFile(const FileChange& move);
    void applyView();
    void updateSpeed();
    float lengthInBeats() const;
    void askOwner(int index, float x);  // sets an own parameter as a user would

    bool startNote(const MidiEvent& event);
    void endNote(int note, bool killed);
    void endAllNotes(bool killed);
    void setPedal(bool down);

    N4PatchContext* const patch_;
    kxDSP* const owner_;
    Relaxed<bool> isPrepared_ = false;
    StretchSettings settings_;
    PlayerContent file_;
    View view_, savedView_;
    float beats_ = 4, sixteenths_ = 16;  // the length of the file, as last answered
    std::int32_t activityStep_ = 0;
    std::atomic<bool> analysePending_{false};

    Relaxed<float> inverseTempo_ = 1.0f;
    Relaxed<bool> tempoSync_ = true, selfSync_ = false, legato_ = true;

    // The audio thread's.
    NoteStack held_;
    bool pedal_ = false;
};

}  // namespace Zov::N4
