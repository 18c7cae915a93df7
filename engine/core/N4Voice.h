// Voices: every instrument of an instance draws on one pool, which takes the least important voice when it is empty.
#pragma once

#include <memory>
#include <vector>

#include "framework/MidiEvent.h"
#include "framework/realtime.h"

namespace Zov::N4 {

class N4VoicePool;
class N4VoiceUser;

// For drums and slices, which can't begin in the middle of a note. One whose key came a moment late is still played.
inline bool comesTooLate(const MidiEvent& start) {
    return start.status == MidiEvent::Hit && start.start < -0.02f;  // quarter notes
}

// A note-off that asks for the short fade in place of the release.
inline bool killsNote(const MidiEvent& end) {
    return (end.status & 0xF0) == MidiEvent::NoteOff && end.data2 == 0x80;
}
// Whether an event of the kind Retune means this note.
inline bool retunes(const MidiEvent& retune, int note) {
    return retune.retuneScope[0] || (retune.retuneScope[1] ? note % 12 == retune.data1 % 12 : note == retune.data1);
}
// What the wheel adds in an event of the kind PitchState; the patch's own tuning stands in finePitch.
inline float bendSemitones(const MidiEvent& state) {
    return state.pitch * static_cast<float>(state.pitch > 0 ? state.data1 : state.data2);
}

// Head of every instrument's voice. All of it belongs to the audio thread.
struct N4Voice {
    enum State : int { Stopped = 0, Released = 1, HeldByPedal = 2, HeldBySostenuto = 3, KeyDown = 4 };

    virtual ~N4Voice() = default;

    int note = 0;
    int state = Stopped;
    float score = 0;          // the lowest is taken first; the instrument rewrites it after rendering
    float priority = 0;       // of the instrument, to be part of the score
    N4Voice* next = nullptr;  // in the instrument's list, newest first
    N4VoiceUser* user = nullptr;

private:
    friend class N4VoicePool;
    N4Voice* nextInPool_ = nullptr;
};

// Process-wide, set before the first instance.
struct N4VoiceManager {
    static int voiceCount;  // of each instance; 10 unless set
};

// How many voices an instance plays at once. The voices themselves are made by their instruments, each in its own type.
class N4VoicePool {
public:
    N4VoicePool() : size_(N4VoiceManager::voiceCount) {}
    int size() const { return size_; }
    int places() const { return 2 * size_; }  // each voice may fade out while its successor sounds
    int activeCount() const { return active_; }
    void setVoiceLimit(int limit) { limit_ = limit; }  // sounding voices, 0 for no limit; any thread

private:
    friend class N4VoiceUser;
    void makeRoom();  // for one more voice, if need be in place of the one of lowest score
    void enter(N4Voice* voice);
    void leave(N4Voice* voice);
    void enforceLimit();

    const int size_;
    int active_ = 0;
    Relaxed<int> limit_ = 0;
    N4Voice* newest_ = nullptr;
};

// A module that holds voices, its own or those of players inside it. Before it is deleted or reset while others play,
// the audio thread makes it give them back.
class N4VoiceOwner {
public:
    virtual ~N4VoiceOwner() = default;
    virtual void freeAllVoices() = 0;
    virtual void resetAllVoices() = 0;  // All Sound Off: each that isn't stopped yet ends with its short fade
};

// What an instrument plays its voices with; see N4Voices.
class N4VoiceUser : public N4VoiceOwner {
public:
    explicit N4VoiceUser(N4VoicePool* pool) : pool_(pool) {}
    ~N4VoiceUser() override;
    N4VoiceUser(const N4VoiceUser&) = delete;
    N4VoiceUser& operator=(const N4VoiceUser&) = delete;

    virtual void resetVoice(N4Voice* voice);  // the voice is one too many: frees it at once
    void freeAllVoices() override;
    void resetAllVoices() override;
    void freeVoice(N4Voice* voice);                       // also unlinks it
    void setMaxVoices(int count) { maxVoices_ = count; }  // 0 for no limit; any thread
    void setPriority(float priority) { priority_ = priority; }

    N4Voice* newestVoice() const { return newest_; }
    int voiceCount() const { return count_; }

    // Visits the sounding voices, newest first, as the type they were made in or one of its bases. The voice may be
    // freed by the call; one that the call starts isn't visited.
    template <typename Voice = N4Voice, typename Visit>
    void forEachVoice(Visit visit) {
        for (N4Voice* voice = newest_; voice;) {
            N4Voice* next = voice->next;
            visit(*static_cast<Voice*>(voice));
            voice = next;
        }
    }
    // Calls sounds(voice) for each and frees those that answer false. False when there was none.
    template <typename Voice = N4Voice, typename Render>
    bool renderVoices(Render sounds) {
        const bool any = newest_;
        forEachVoice<Voice>([&](Voice& voice) {
            if (!sounds(voice)) freeVoice(&voice);
            if (voice.state == N4Voice::Stopped) voice.score = 0;  // once it fades out, its place is the first to go
        });
        return any;
    }
    // The newest sounding voice that fits, or null.
    template <typename Voice = N4Voice, typename Fits>
    Voice* findVoice(Fits fits) {
        N4Voice* voice = newest_;
        while (voice && !fits(*static_cast<Voice*>(voice))) voice = voice->next;
        return static_cast<Voice*>(voice);
    }
    // Visits the idle voices too: prepare() sizes their buffers with it.
    template <typename Voice = N4Voice, typename Visit>
    void forAllVoices(Visit visit) {
        for (const auto& voice : voices_) visit(*static_cast<Voice*>(voice.get()));
    }

protected:
    N4Voice* allocateVoice();  // key down, score 999999.9; null when the pool has none to give
    void addVoice(std::unique_ptr<N4Voice> voice);

private:
    N4VoicePool* pool_;
    std::vector<std::unique_ptr<N4Voice>> voices_;  // as many as the pool has places
    std::vector<N4Voice*> idle_;
    N4Voice* newest_ = nullptr;
    int count_ = 0;
    Relaxed<int> maxVoices_ = 0;
    Relaxed<float> priority_ = 0.0f;
};

// The mix-in of an instrument whose notes are Voices, a type that derives from N4Voice.
template <typename Voice>
class N4Voices : public N4VoiceUser {
public:
    template <typename... Arguments>
    explicit N4Voices(N4VoicePool* pool, Arguments&&... arguments) : N4VoiceUser(pool) {
        for (int i = 0; pool && i < pool->places(); ++i) addVoice(std::make_unique<Voice>(arguments...));
    }
    Voice* allocateVoice() { return static_cast<Voice*>(N4VoiceUser::allocateVoice()); }
    Voice* newestVoice() const { return static_cast<Voice*>(N4VoiceUser::newestVoice()); }
    void resetVoice(N4Voice* voice) final { fadeVoice(static_cast<Voice&>(*voice)); }

    template <typename Visit>
    void forEachVoice(Visit visit) {
        N4VoiceUser::forEachVoice<Voice>(visit);
    }
    template <typename Render>
    bool renderVoices(Render sounds) {
        return N4VoiceUser::renderVoices<Voice>(sounds);
    }
    template <typename Fits>
    Voice* findVoice(Fits fits) {
        return N4VoiceUser::findVoice<Voice>(fits);
    }
    template <typename Visit>
    void forAllVoices(Visit visit) {
        N4VoiceUser::forAllVoices<Voice>(visit);
    }

protected:
    virtual void fadeVoice(Voice& voice) { freeVoice(&voice); }  // one too many: ends it within milliseconds
};

}  // namespace Zov::N4
