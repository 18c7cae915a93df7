#include "engine/modules/midi/filePlayers/FilePlayer.h"

namespace Zov::N4 {

FilePlayer::FilePlayer(kxDSP* owner, kxStreamInfo* stream, std::span<const ParameterRecord> table, int firstPhrase,
                       unsigned kinds, int trackCount)
    : N4MidiPartArp(owner, stream),
      swingDepth_(firstPhrase - 2),
      swingMode_(firstPhrase - 1),
      phrases_(firstPhrase, kinds),
      tracks_(trackCount) {
    setParameterTable(table.data(), firstPhrase, static_cast<int>(table.size()));
}

bool FilePlayer::prepare(kxStreamInfo* stream) {
    N4MidiPartArp::prepare(stream);
    applyParameters();
    forgetKeys();
    stop();
    return true;
}

bool FilePlayer::setData(int key, const void* bytes, int length) {
    if (!phrases_.hasKey(key)) return N4MidiPartArp::setData(key, bytes, length);
    const bool taken = phrases_.setData(key, bytes, length);
    changed();
    return taken;
}

void FilePlayer::takeRequests() {
    const double tempoBefore = clock_.unitsPerSample();
    clock_.update(*stream_, 1);
    if (clock_.unitsPerSample() != tempoBefore) ticksAreStale_ = true;
    if (!takeChange()) return;
    ticksAreStale_ = true;
    settingsChanged();
    for (int track = 0; track < std::ssize(tracks_); ++track)
        if (isPlaying(track) && tracks_[track].cursor.isStale()) start(track, tracks_[track].slot, position(track));
}

void FilePlayer::tempoChanged(int flags, double) {
    if (flags & zovPlugin::Transport::Stopped) stop();
}

bool FilePlayer::midiIn(MidiEvent& event) {
    takeRequests();
    if (endsAll(event)) {
        forgetKeys();
        if (isAnyPlaying()) stop();
    }
    const bool isTaken = isKey(event) && (startsNote(event) ? keyDown(event) : keyUp(event));
    isTaken ? passOnEnd(event) : passOn(event);
    return true;
}

void FilePlayer::start(int track, int slot, double position) {
    end(track);
    tracks_[track].slot = slot;
    tracks_[track].playing = tracks_[track].cursor.seek(phrases_[slot], position, clock_);
    if (!isPlaying(track)) ranEmpty();
}

void FilePlayer::end(int track) {
    tracks_[track].cursor.liftPedal(toChildren());
    tracks_[track].cursor.endNotes(toChildren());
    tracks_[track].playing = false;
    ticksAreStale_ = true;
}

void FilePlayer::endNotesOf(int track, int key) {
    tracks_[track].cursor.endNotesOf(key, toChildren());
}

void FilePlayer::stop() {
    for (Track& track : tracks_) {
        track.cursor.liftPedal(toChildren());
        track.cursor.forgetNotes();
        track.playing = false;
    }
    ticksAreStale_ = true;
    send(MidiEvent::Controller, MidiController::AllNotesOff, 0);
}

void FilePlayer::process(float* const* in, float* const* out, int frames, int& flags, int offset) {
    takeRequests();
    if (std::exchange(ticksAreStale_, false)) {
        queue_.execute(MidiOutQueue::Clear);
        for (int track = 0; track < std::ssize(tracks_); ++track)
            if (isPlaying(track)) postTick(track, 0);
    }
    renderBlock(in, out, frames, flags, offset);
    for (Track& track : tracks_) track.cursor.advance(frames, clock_);
}

void FilePlayer::postTick(int track, int frame) {
    const double period = swingPeriods[stepOf(swingMode_)];
    if (const auto due = tracks_[track].cursor.nextFrame(clock_, frame, period, getParameter(swingDepth_)))
        post({.kind = QueuedEvent::Own, .time = *due, .id = track});
}

void FilePlayer::handleQueuedEvent(QueuedEvent& entry, int offset) {
    playNext(tracks_[entry.id].cursor);
    postTick(entry.id, offset);
}

}  // namespace Zov::N4
