#include "engine/modules/midi/chords/chordFiles.h"

#include <algorithm>
#include <utility>

#include "framework/MidiEvent.h"

namespace Zov::N4::chords {
namespace {

constexpr int firstFullStrum = 14;  // files with lower notes were written as steps

bool isDamped(int code) {
    return code == 6 || code == 7 || code == 19 || code == 20;
}

// Middle and top notes take turns as the pointer's sequences do.
StepPicker::Picks exportedPicks(StepPicker& picker, Step step, const Performance& with, Noise& noise) {
    constexpr std::uint8_t pointToMiddle = 50, pointToHigh = 51, playPointer = 60;
    const int stepClass = classOfCode(step.code);
    if (step.code != codeOfClass(stepClass)) return {};
    if (stepClass == 1 || stepClass == 2) {
        picker.play({.code = stepClass == 1 ? pointToMiddle : pointToHigh}, with.voicing, with.root, with.touch, noise);
        step.code = playPointer;
    }
    return picker.play(step, with.voicing, with.root, with.touch, noise);
}

}  // namespace

ChordPattern importPattern(const MidiFileReader& file, double barLength) {
    std::vector<ChordEvent> events;
    for (const MidiFileEvent& event : file.tracks[0])
        if ((isNoteOn(event) || isNoteOff(event)) && event.time < ChordPattern::lastTime - barLength)
            events.push_back({isNoteOn(event) ? MidiEvent::NoteOn : MidiEvent::NoteOff, event.data1, event.data2, 0,
                              static_cast<float>(event.time), 0});
    const float last = events.empty() ? 0 : events.back().time;
    std::erase_if(events, [last](const ChordEvent& event) {  // those steps last to the loop's end
        return event.status == MidiEvent::NoteOff && event.code < firstFullStrum && event.time >= last;
    });

    for (std::size_t i = 0; i + 1 < events.size(); ++i) {
        ChordEvent &start = events[i], &next = events[i + 1];
        if (start.status != MidiEvent::NoteOn || !isDamped(start.code)) continue;
        if (next.status != MidiEvent::NoteOff || next.code != start.code) continue;
        next.time = start.time + ChordPattern::shortStep;
        start.velocity /= 3;
    }
    std::ranges::stable_sort(events, {}, &ChordEvent::time);
    const int bars = static_cast<int>((last - 0.01) / barLength) + 1;
    return ChordPattern::ofEvents({0, static_cast<float>(bars * barLength)}, events);
}

Image exportPattern(const ChordPattern& pattern, const Performance& performance) {
    struct Event {
        double time;  // quarter notes
        int status, note, velocity;
    };
    std::vector<Event> events;
    StepPicker picker;
    Noise noise;
    const double quartersPerFrame = performance.tempo / 60 / performance.sampleRate;
    const auto timeOf = [&](double units) { return (units - pattern.loop.start) / performance.speed; };
    for (const Step& step : pattern.steps) {
        if (step.isMuted() || !pattern.loop.contains(step.start)) continue;
        const int velocity = performance.touch.velocityOf(step, noise);
        for (const auto [note, delay] : exportedPicks(picker, step, performance, noise)) {
            const double start = timeOf(step.start) + delay * quartersPerFrame;
            if (start > timeOf(step.end)) continue;  // the strum didn't get that far
            events.push_back({start, MidiEvent::NoteOn, note, velocity});
            events.push_back({timeOf(step.end), MidiEvent::NoteOff, note, 0});
        }
    }
    if (events.empty()) return {};

    std::ranges::stable_sort(events, {}, &Event::time);
    MidiFileWriter writer = beginSequenceFile("Chord-Sequencer exported MIDI", performance.tempo);
    double written = 0;
    for (const Event& event : events) {
        writer.advance(event.time - std::exchange(written, event.time));
        writer.writeEvent(event.status, event.note, event.velocity);
    }
    return finishSequenceFile(writer);
}

}  // namespace Zov::N4::chords
