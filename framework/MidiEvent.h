// One event on its way through the engine: a MIDI channel message or one of the engine's own.
#pragma once

#include <cstdint>

// Every event travels in a whole record whose unused fields are 0. A part that re-pitches an event changes the record,
// passes it on and restores it. Note lists keep the first 32 bytes.
struct MidiEvent {
    enum Status : std::uint8_t {
        NoteStart = 0x10,     // note, velocity (0 = off), transposition, finePitch, gain
        Retune = 0x20,        // note, pitch in semitones, retuneScope
        PitchState = 0x30,    // data1 up range, data2 down range in semitones, pitch = bend -1..1, finePitch
        KnobsChanged = 0x50,  // a patch's smart knobs
        Reevaluate = 0x51,
        Hit = 0x60,  // a note start with pan, cutoff, decay and start
        Queued = 0x70,
        NoteOff = 0x80,
        NoteOn = 0x90,
        KeyPressure = 0xA0,
        Controller = 0xB0,
        ProgramChange = 0xC0,
        ChannelPressure = 0xD0,
        PitchBend = 0xE0,
    };

    std::uint8_t status = 0;
    std::uint8_t data1 = 0;  // note or controller
    std::uint8_t data2 = 0;  // velocity or value
    std::uint8_t data3 = 0;  // 1 from sequencers
    union {
        std::int32_t transposition = 0;  // semitones
        float pitch;
    };
    union {
        float finePitch = 0;          // semitones
        std::uint8_t retuneScope[2];  // [0] every note, [1] the note in every octave
    };
    float gain = 0;
    std::uint8_t releaseHeld = 0;  // release the notes still held
    std::uint8_t channel = 0;      // of the MIDI message that it was made from, counted from 0
    std::uint8_t reserved[2] = {};
    std::int32_t slice = 0;        // index + 1, 0 for none
    std::int32_t chord = 0;        // type of the chord the note belongs to
    std::int32_t alternation = 0;  // layer + 1, 0 for none
    float pan = 0;                 // 0.5 is the centre
    float cutoff = 0;              // factor
    float decay = 0;               // factor
    float start = 0;  // quarter notes; negative: started that long ago, positive: length of a reverse slice
    float spare[4] = {};
};
static_assert(sizeof(MidiEvent) == 64);

inline MidiEvent midiMessage(int status, int data1, int data2) {
    MidiEvent event;
    event.status = static_cast<std::uint8_t>(status);
    event.data1 = static_cast<std::uint8_t>(data1);
    event.data2 = static_cast<std::uint8_t>(data2);
    return event;
}

namespace MidiController {
enum : std::uint8_t {
    ModWheel = 1,
    Breath = 2,
    Wheel3 = 3,
    Foot = 4,
    Volume = 7,
    Pan = 10,
    Expression = 11,
    Sustain = 64,
    Sostenuto = 66,
    SoftPedal = 67,
    PortamentoFrom = 84,  // the note from which the next one slides; from 128 on the last one
    SliceTag = 119,       // in the files of the slice player and its sequencers
    AllSoundOff = 120,
    ResetControllers = 121,
    AllNotesOff = 123,
};
}

inline bool isController(const MidiEvent& event) {
    return (event.status & 0xF0) == MidiEvent::Controller;
}
inline bool isController(const MidiEvent& event, int number) {
    return isController(event) && event.data1 == number;
}

// A hit that only asks to release what is held comes with velocity 1.
inline bool startsNote(const MidiEvent& event) {
    if (event.status == MidiEvent::Hit) return event.data2 >= (event.releaseHeld ? 2 : 1);
    return (event.status == MidiEvent::NoteStart || (event.status & 0xF0) == MidiEvent::NoteOn) && event.data2 > 0;
}
// A note-off, or a start of any kind without velocity.
inline bool endsNote(const MidiEvent& event) {
    return !startsNote(event) && (event.status == MidiEvent::NoteStart || event.status == MidiEvent::Hit ||
                                  (event.status & 0xE0) == MidiEvent::NoteOff);
}
inline bool endsAll(const MidiEvent& event) {
    return isController(event, MidiController::AllSoundOff) || isController(event, MidiController::AllNotesOff);
}
// Of an event that starts a note: a plain MIDI message has none in its record.
inline float noteGain(const MidiEvent& event) {
    return (event.status & 0xF0) == MidiEvent::NoteOn ? 1 : event.gain;
}
