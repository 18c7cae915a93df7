// A MIDI file as a phrase that a part plays in a loop, and a cursor that goes through it in time.
#pragma once

#include <array>
#include <optional>
#include <utility>

#include "engine/patterns/Image.h"
#include "engine/patterns/PatternName.h"
#include "engine/patterns/PhraseClock.h"
#include "engine/patterns/sequencerKeys.h"
#include "framework/MidiEvent.h"

namespace Zov::N4 {

// The editing side loads it while cursors play it.
class MidiPhrase {
public:
    enum Kinds : unsigned { Notes = 1, Controllers = 2, Bends = 4 };

    // No bytes at all clear it. False, with nothing changed, when they aren't a MIDI file with events of these kinds.
    bool load(ImageView image, unsigned kinds);
    const Image& image() const { return image_; }

    PatternName name;

private:
    friend class MidiPhraseCursor;
    struct Event {
        double time;  // quarter notes
        std::uint8_t status, data1, data2;
    };
    struct Events {
        std::vector<Event> list;
        int version = 0;
    };

    Image image_;
    RtPublished<Events> events_{std::make_unique<Events>()};
};

// A part's twelve, under 24 data keys in a row: the files, then their names.
class MidiPhrases {
public:
    MidiPhrases(int firstKey, unsigned kinds) : firstKey_(firstKey), kinds_(kinds) {}

    bool hasKey(int key) const { return key >= firstKey_ && key < firstKey_ + 2 * patternSlots; }
    bool setData(int key, const void* bytes, int length);  // false for other keys
    const void* getData(int key, int& length) const;       // nothing for other keys

    const MidiPhrase& operator[](int slot) const { return phrases_[isPatternSlot(slot) ? slot : patternSlots]; }

private:
    int firstKey_;
    unsigned kinds_;
    std::array<MidiPhrase, patternSlots + 1> phrases_;  // the last stays empty
};

// Audio thread. Its user keeps one `Own` entry in the queue, for nextFrame(); when that is due it calls playNext() and
// posts the next. Clocks run at speed 1. `send` takes a MidiEvent&.
class MidiPhraseCursor {
public:
    // Goes to the first event from `position` on, which is the position at that frame of the block. The notes that
    // sound stay. False, and nothing follows, when the phrase is empty.
    bool seek(const MidiPhrase& phrase, double position, const PhraseClock& clock, int frame = 0);
    // After a block.
    void advance(int frames, const PhraseClock& clock) { position_ += frames * clock.unitsPerSample(); }
    // Quarter notes into the loop, which ends with the bar in which its last event lies.
    double position(const PhraseClock& clock, int frame = 0) const;
    // The phrase was loaded anew since seek(): nothing follows until the next one.
    bool isStale() const;

    // Not before `frame`: what is late comes at once. Nothing when there is no event.
    std::optional<int> nextFrame(const PhraseClock& clock, int frame, double swingPeriod, double swingDepth) const;

    // Plays that event. For a note that starts it calls voice(note, start), and the user calls start(sounding note,
    // key) for each note that is to sound, none outside 0..127; the phrase's note-off ends just those. Bends come as
    // PitchState, 12 semitones either way.
    template <typename Voice, typename Send>
    void playNext(const PhraseClock& clock, Voice voice, Send send) {
        std::optional<MidiEvent> event = takeNext(clock);
        if (!event) return;
        const std::uint8_t written = event->data1;
        if (event->status == MidiEvent::NoteOff) {
            end([written](const Sounding& note) { return note.written == written; }, event->data2, send);
        } else if (event->status == MidiEvent::NoteStart) {
            voice(int{written}, [&](int number, int key = 0) {
                if (!keep(written, number, key)) return;
                MidiEvent start = *event;
                start.data1 = static_cast<std::uint8_t>(number);
                send(start);
            });
        } else {
            if (isController(*event, MidiController::Sustain)) holdsPedal_ = event->data2 > 0;
            send(*event);
        }
    }

    template <typename Send>
    void endNotes(Send send) {
        end([](const Sounding&) { return true; }, 0, send);
    }
    template <typename Send>
    void endNotesOf(int key, Send send) {
        end([key](const Sounding& note) { return note.key == key; }, 0, send);
    }
    // When the phrase has left it down, it would hold all that comes later.
    template <typename Send>
    void liftPedal(Send send) {
        if (!std::exchange(holdsPedal_, false)) return;
        MidiEvent up = midiMessage(MidiEvent::Controller, MidiController::Sustain, 0);
        send(up);
    }
    void forgetNotes() { soundingCount_ = 0; }  // when controller 123 has ended them

private:
    struct Sounding {
        std::uint8_t written, number;
        std::int16_t key;
    };

    double length(const PhraseClock& clock) const;
    std::optional<MidiEvent> takeNext(const PhraseClock& clock);
    bool keep(std::uint8_t written, int number, int key);  // false when the note can't be played
    template <typename Matches, typename Send>
    void end(Matches matches, int velocity, Send& send) {
        int kept = 0;
        for (int i = 0; i < soundingCount_; ++i) {
            if (matches(sounding_[i])) {
                MidiEvent noteOff = midiMessage(MidiEvent::NoteOff, sounding_[i].number, velocity);
                send(noteOff);
            } else {
                sounding_[kept++] = sounding_[i];
            }
        }
        soundingCount_ = kept;
    }

    const MidiPhrase* phrase_ = nullptr;
    int version_ = 0;
    std::size_t next_ = 0;
    double lastTime_ = 0;  // of the phrase's events
    double position_ = 0;  // at the block's start; a pass less while the next event lies in the next one
    std::array<Sounding, 256> sounding_;
    int soundingCount_ = 0;
    bool holdsPedal_ = false;
};

}  // namespace Zov::N4
