#include "engine/patterns/PhrasePart.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <limits>
#include <utility>

#include "engine/core/N4Instance.h"
#include "framework/log.h"

namespace Zov::N4 {
namespace {

constexpr float earlyKey = 0.1f;  // seconds by which a key may come before what it is meant for
constexpr double nothingStruck = -std::numeric_limits<double>::infinity();

MidiEvent hit(int number, int velocity, float pan, float cutoff, float decay) {
    MidiEvent event = midiMessage(MidiEvent::Hit, number, velocity);
    event.data3 = 1;
    event.gain = 1;
    event.pan = pan;
    event.cutoff = cutoff;
    event.decay = decay;
    return event;
}

}  // namespace

PhrasePart::PhrasePart(kxDSP* owner, kxStreamInfo* stream, const Layout& layout)
    : N4MidiPartArp(owner, stream), layout_(layout) {}

bool PhrasePart::prepare(kxStreamInfo* stream) {
    N4MidiPartArp::prepare(stream);
    dropRequests();
    forgetKeys();
    stop();
    noise_.restart();
    auditioned_.reset();
    triggerVelocity_ = 100;
    position_ = 0.0;
    active_ = switchedOn(Active);
    applyParameters();
    return true;
}

void PhrasePart::requestStart(int slot) {
    if (!isPatternSlot(slot)) return;
    requests_.take(ReleaseKey);
    requestedStart_.set(slot);
}

void PhrasePart::requestRelease() {
    requests_.raise(ReleaseKey);
}

void PhrasePart::requestPlay(int slot) {
    setEditorHold(true);
    requestStartAlone(slot);
}

void PhrasePart::requestStartAlone(int slot) {
    if (!isPatternSlot(slot)) return;
    requests_.raise(ForgetKeys);
    requestStart(slot);
}

void PhrasePart::requestStop() {
    requestedStart_.take();
    requests_.raise(Stop);
}

void PhrasePart::requestAudition(int what) {
    requests_.take(EndAudition);
    requestedAudition_.set(what);
}

void PhrasePart::takeRequests() {
    const double speedBefore = clock_.speed();
    clock_.update(*stream_, speed());
    followTempo();
    if (takeChange()) takeSettings();

    const unsigned requests = requests_.take();
    if (requests & ForgetKeys) held_.clear();
    if ((requests & Stop) || ((requests & StopAfterRecording) && running_ && !latch_ && !editorHolds())) stop();
    const bool replaced = takePattern();
    if (running_ && clock_.speed() != speedBefore)
        resync();
    else if (replaced || (requests & Relocate))
        relocate(Relocation::AfterEdit);

    if (const auto slot = requestedStart_.take()) pressForEditor(*slot);
    if (requests & ReleaseKey) releaseForEditor();
    if (const auto what = requestedAudition_.take()) audition(*what);
    if (requests & EndAudition) endAudition();
}

void PhrasePart::dropRequests() {
    requests_.take(~EndAudition);  // a note that sounds still has to end
    requestedStart_.take();
    requestedAudition_.take();
    setEditorHold(false);
}

void PhrasePart::takeSettings() {
    settingsChanged();
    if (const bool active = switchedOn(Active); std::exchange(active_, active) != active) {
        forgetKeys();
        stop();
    }
    if (const bool latch = switchedOn(Latch); std::exchange(latch_, latch) != latch) {
        notices_.raise(TransportChanged);
        if (running_ && !latch_) {
            setEditorHold(false);
            stopUnlessHeld();
        }
    }
    if (layout_.noteRange < 0) return;
    if (const auto range = noteRange(); std::exchange(range_, range) == range) return;
    if (range_ != NoteRange::Transpose && std::exchange(transposition_, 0) != 0) requestRelocation();
    if (range_ != NoteRange::PlayNotes || held_.count() == 0) return;
    for (int i = 0; i < held_.count(); ++i)
        if (held_.note(i) < firstNoteKey) return;
    held_.clear();
    stopUnlessHeld();
}

bool PhrasePart::takePattern() {
    const std::optional<Loop> next = followPattern(pattern_);
    if (!next) return false;
    setPosition(loopPosition());
    loopStart_ = next->start;
    loopEnd_ = next->end;
    return true;
}

void PhrasePart::pressForEditor(int slot) {
    if (!active_) return;
    if (editorKey_) held_.release(static_cast<std::uint8_t>(*editorKey_));
    editorKey_ = firstTriggerKey + slot;
    MidiEvent key = midiMessage(MidiEvent::NoteOn, *editorKey_, triggerVelocity_);
    pressedByEditor_ = true;
    keyDown(key);
    pressedByEditor_ = false;
}

void PhrasePart::releaseForEditor() {
    if (!editorKey_) return;
    MidiEvent key = midiMessage(MidiEvent::NoteOff, *std::exchange(editorKey_, {}), 0);
    pressedByEditor_ = true;
    keyUp(key);
    pressedByEditor_ = false;
}

void PhrasePart::audition(int pitch) {
    endAudition();
    if (pitch < -firstNoteKey || pitch > 255 - firstNoteKey) return;
    auditioned_ = firstNoteKey + pitch;
    MidiEvent event = hit(*auditioned_, 100, 0.5f, 1, 1);
    N4MidiPart::midiIn(event);
}

void PhrasePart::endAudition() {
    if (auditioned_) send(MidiEvent::NoteOff, *std::exchange(auditioned_, {}), 100);
}

bool PhrasePart::midiIn(MidiEvent& event) {
    takeRequests();
    if (active_ && endsAll(event)) {
        forgetKeys();
        stop();
    }
    if (!active_ || !isKey(event)) return otherEvent(event);
    if (startsNote(event))
        keyDown(event);
    else
        keyUp(event);
    return true;
}

bool PhrasePart::otherEvent(MidiEvent& event) {
    passOn(event);
    return true;
}

NoteRange PhrasePart::noteRange() const {
    return layout_.noteRange < 0 ? NoteRange::Trigger : static_cast<NoteRange>(stepOf(layout_.noteRange));
}

void PhrasePart::setEditorHold(bool hold) {
    editorHolds_ = hold;
    notices_.raise(TransportChanged);
}

void PhrasePart::hold(const MidiEvent& event, int note) {
    if (!(pressedByEditor_ && editorHolds_)) held_.press(event.data1, std::min(note, HeldKeys::capacity - 1));
    triggerVelocity_ = event.data2;
    framesToStop_.reset();
}

void PhrasePart::dropKey(MidiEvent& event) {
    held_.release(event.data1);
    if (passedOn_[event.data1] || (range_ == NoteRange::PlayNotes && event.data1 >= firstNoteKey)) passOn(event);
}

void PhrasePart::keyUp(MidiEvent& event) {
    const int heldBefore = held_.count();
    dropKey(event);
    if (heldBefore == 0 || held_.count() > 0) return;
    if (std::exchange(stopsAtRelease_, false) || (!latch_ && !editorHolds())) framesToStop_ = layout_.releaseFrames;
}

void PhrasePart::forgetKeys() {
    held_.clear();
    passedOn_.reset();
    editorKey_.reset();
    stopsAtRelease_ = false;
}

void PhrasePart::stopUnlessHeld() {
    if (running_ && held_.count() == 0 && !latch_ && !editorHolds()) stop();
}

void PhrasePart::patchDisabled() {
    stopsAtRelease_ = held_.count() > 0;
    stop();
}

void PhrasePart::tempoChanged(int flags, double jump) {
    takeRequests();
    if (flags & zovPlugin::Transport::Stopped) {
        setEditorHold(false);
        stop();
    }
    if (std::abs(jump) <= 0.01 && !(flags & zovPlugin::Transport::Started)) return;
    if (!isInStep(position_, syncedPosition(false), loop().length())) resync();
}

void PhrasePart::select(int slot) {
    if (slot != pattern_) notices_.raise(PatternSelected);
    pattern_ = slot;
    isLocated_ = false;
    takePattern();
}

void PhrasePart::selectWhileStopped(int slot) {
    if (!running_) pattern_ = slot;
}

void PhrasePart::trigger(int slot, bool keepPosition) {
    const bool changes = slot != pattern_;
    select(slot);
    if (!running_)
        startAt(syncedPosition(true));
    else if (changes)
        jumpTo(syncedPosition(false, keepPosition));
    relocate(Relocation::AfterKey);
}

void PhrasePart::startAt(double position) {
    jumpTo(position);
    running_ = true;
    startedAt_ = static_cast<float>(position);
    notices_.raise(Started | TransportChanged);
}

void PhrasePart::resync() {
    if (!running_) return;
    const double synced = syncedPosition(false), passes = (position_ - synced) / loop().length();
    if (std::abs(passes - std::round(passes)) * loop().length() < PhraseClock::catchUp) {
        // The song loops in step with the pattern: a note that the groove brought forward stays played.
        turnPasses(static_cast<int>(std::round(passes)));
        position_ = synced;
    } else {
        jumpTo(synced);
    }
    relocate(Relocation::AfterJump);
}

void PhrasePart::relocate(Relocation way) {
    isLocated_ = true;
    if (!running_) return;
    setPosition(loopPosition());
    if (way != Relocation::AfterEdit) keyFrame_ = now_;
    // A note that was struck just now is played again, with the key's new pitch; the guard stops plain repeats.
    if (way == Relocation::AfterKey && struck_ < position_) struck_ = nothingStruck;
    locate();
}

void PhrasePart::stop() {
    framesToStop_.reset();
    running_ = false;
    queue_.execute(MidiOutQueue::Clear);
    sounding_.clear();
    guard_.clear();
    send(MidiEvent::Controller, MidiController::AllNotesOff, 0);
    notices_.raise(TransportChanged | SoundingChanged);
    stopped();
}

void PhrasePart::setRecording(bool on) {
    recording_ = on;
    if (on)
        requests_.take(StopAfterRecording);
    else
        requests_.raise(StopAfterRecording);
    report(kxObserver::DataChanged, SequencerKey::Transport);
}

void PhrasePart::process(float* const* in, float* const* out, int frames, int& flags, int offset) {
    takeRequests();
    if (framesToStop_ == 0) stop();
    renderBlock(in, out, frames, flags, offset);
    guard_.advance(static_cast<float>(frames) / stream_->sampleRate());
    now_ = 0;
    keyFrame_ = -1;
}

void PhrasePart::renderSpan(float* const* in, float* const* out, int frames, int& flags, int offset) {
    assert(isLocated_ || !running_);
    const int first = std::min(frames, framesToStop_.value_or(frames));
    N4MidiPart::process(in, out, first, flags, offset);
    now_ += first;
    if (running_) position_ = position_ + first * clock_.unitsPerSample();
    if (!framesToStop_ || (*framesToStop_ -= first) > 0) return;
    stop();
    if (first == frames) return;
    const double songPosition = stream_->position();
    stream_->advance(first);
    renderSpan(in, out, frames - first, flags, offset + first);
    stream_->setPosition(songPosition);
}

double PhrasePart::loopPosition() const {
    const Loop played = loop();
    const double position = position_;
    return position < played.start && position >= played.start - PhraseClock::catchUp ? position
                                                                                      : played.fold(position);
}

float PhrasePart::playFraction() const {
    const Loop played = loop();
    return running_ ? static_cast<float>(foldInto((position_ - played.start) / played.length(), 1)) : -1;
}

void PhrasePart::setPosition(double position) {
    struck_ += position - position_;
    position_ = position;
}

void PhrasePart::jumpTo(double position) {
    position_ = position;
    isLocated_ = false;
    struck_ = nothingStruck;
}

void PhrasePart::turnPasses(int count) {
    setPosition(position_ - count * loop().length());
}

double PhrasePart::syncedPosition(bool fresh, bool keep) {
    if (stream_->playing()) clock_.update(*stream_, clock_.speed());  // within the block the song has moved on
    return clock_.start(static_cast<Sync>(stepOf(SyncMode)), fresh, keep, position_, loopStart_, loop().length());
}

double PhrasePart::longestShift(double time) {
    const Relaxed<float>* master = nullptr;
    if (grooveMode() == GrooveMode::Master && context()) {
        int length = 0;
        const void* const table = context()->instance->getData(PatchKey::MasterGroove, length);
        if (length == sizeof(SharedGrooveTable)) master = static_cast<const Relaxed<float>*>(table);
    }
    const double scale = layout_.grooveFollowsSpeed ? 1 : speed();
    const double bar = layout_.grooveFollowsSpeed ? barLengthOf(*stream_) : 4;
    return grooveOffset(grooveMode(), time / scale, bar, master) * scale * getParameter(layout_.grooveDepth);
}

double PhrasePart::shifted(double time) {
    time = quantized(time);
    return time + longestShift(time) * (grooveMode() == GrooveMode::Random ? noise_.unit() : 1);
}

bool PhrasePart::isToCome(double start, int pass, double behind) {
    const double straight = start + pass * loop().length();
    const double earliest = position_ - behind - (isAfterKey() ? PhraseClock::catchUp : 0);
    const double furthestShift = layout_.grooveFollowsSpeed ? 1 : clock_.speed();
    if (straight < struck_ + 1e-9 || straight + furthestShift < earliest) return false;
    const double onGrid = quantized(start);
    // One that the groove brings forward is played late rather than not at all.
    return clock_.framesOf(straight + (onGrid - start) + std::max(longestShift(onGrid), 0.0) - earliest) >= 0;
}

bool PhrasePart::canBeTakenUp(double start, double end) {
    const int framesLeft = clock_.framesOf(std::min<double>(end, loopEnd_) - position_);
    return start >= loopStart_ && start < position_ && start > struck_ + 1e-9 &&
           static_cast<float>(framesLeft) > earlyKey * stream_->sampleRate();
}

TriggerGuard::Answer PhrasePart::checkRepeat(int guardKey, int number) {
    return guard_.check(static_cast<float>(now_) / stream_->sampleRate(), guardKey, number);
}

void PhrasePart::postNote(const PlannedNote& note) {
    const double start = shifted(note.start);
    QueuedEvent entry{.kind = QueuedEvent::NoteStart,
                      .time = std::max(frameAt(start), now_),
                      .id = note.place,
                      .event = hit(note.number, note.velocity, note.pan, note.cutoff, note.decay),
                      .values = {note.guardKey, note.glides}};
    if (frameAt(start) < now_ && isAfterKey()) {
        const double late = (start - position_) / clock_.speed();
        entry.event.start = static_cast<float>(note.isTakenUp ? late : std::max(late, -PhraseClock::catchUp));
    }
    post(entry);
    if (note.velocity == 0) return;

    const int margin = note.overlaps ? 10 : -5;
    int end = frameAt(shifted(note.end)) + margin;
    if (end <= entry.time) end = std::max(frameAt(start + note.end - note.start) + margin, entry.time + 1);
    queue_.execute(MidiOutQueue::CancelNewNoteOffs, entry.event.data1);
    post({.kind = QueuedEvent::Midi, .time = end, .event = midiMessage(MidiEvent::NoteOff, note.number, 0)});
}

void PhrasePart::strike(QueuedEvent& entry) {
    const auto [guardKey, glides, unused] = entry.values;
    MidiEvent& event = entry.event;
    if (glides) send(MidiEvent::Controller, MidiController::PortamentoFrom, 0x80);
    const bool isLongPast = event.start * clock_.speed() < -0.5;
    const auto answer = checkRepeat(isLongPast ? -1 - guardKey : guardKey, event.data1);
    if (answer == TriggerGuard::SameId)
        return debugPrint(DebugMask::Sequencers, "PhraseSeq: double trigger detected and blocked [ patt %d, eve %d ]",
                          currentPattern(), entry.id);
    if (answer == TriggerGuard::OtherId)  // struck again at another pitch
        for (int i = sounding_.count() - 1; i >= 0; --i)
            if (sounding_[i].place == entry.id) endNote(sounding_[i].number, atOnce);
    endNote(event.data1, answer == TriggerGuard::OtherId ? atOnce : 0);
    N4MidiPart::midiIn(event);
    if (event.data2 > 0) sounding_.add(event.data1, entry.id);
}

void PhrasePart::endNote(int number, int velocity) {
    send(MidiEvent::NoteOff, number, velocity);
    sounding_.remove(static_cast<std::uint8_t>(number));
    notices_.raise(SoundingChanged);
}

int PhrasePart::humanized(float velocity, float amount) {
    if (amount > 0) {
        const float other = noise_.unit(), share = noise_.unit() * amount;
        velocity += (other - velocity) * share;
    }
    return static_cast<int>(127 * velocity);
}

void PhrasePart::retuneAll(int semitones) {
    MidiEvent event = midiMessage(MidiEvent::Retune, 0, 0);
    event.pitch = static_cast<float>(semitones);
    event.retuneScope[0] = 1;
    N4MidiPart::midiIn(event);
}

bool PhrasePart::isAudioThreadKey(int key) {
    return key == SequencerKey::PreRender || key == SequencerKey::Position || key == SequencerKey::FramesLeft ||
           key == SequencerKey::Groove || key == PatchKey::MasterGroove;
}

bool PhrasePart::setData(int key, const void* bytes, int length) {
    switch (key) {
        case SequencerKey::PreRender:
            if (const auto drop = exactValueOf<bool>(bytes, length); drop == false) {
                takeRequests();
                if (framesToStop_ == 0) stop();
            } else if (drop) {
                dropRequests();
                if (running_) stop();
            }
            return true;
        case SequencerKey::Play: requestPlay(editedPattern()); return true;
        case SequencerKey::Stop:
            if (isRecording()) setRecording(false);
            setEditorHold(false);
            requestStop();
            return true;
        case SequencerKey::Release: requestRelease(); return true;
        case SequencerKey::Pattern:
            return withValue<std::int32_t>(bytes, length, [this](int slot) { requestStartAlone(slot); });
        case PatchKey::GrooveChanged: return true;  // the table is read anew for each note
        case DataKey::KeyRange: return layout_.tellsBeat;
        default: return N4MidiPartArp::setData(key, bytes, length);
    }
}

const void* PhrasePart::answerLive(int key, int& length) {
    LiveAnswers& live = liveAnswers_[RenderScope::active()];
    if (key == SequencerKey::Groove && layout_.tellsBeat) {
        Noise draws;
        for (int i = 0; i < 16; ++i)
            live.groove[i] =
                static_cast<float>(longestShift(0.25 * i)) * (grooveMode() == GrooveMode::Random ? draws.unit() : 1);
        return answer(live.groove, length);
    }
    if (key == SequencerKey::Position && running_) {
        live.position = static_cast<float>(loopPosition() - loopStart_);
        return answer(live.position, length);
    }
    if (key == SequencerKey::FramesLeft && running_) {
        PhraseClock present;
        present.update(*stream_, speed());
        live.framesLeft = present.framesOf(loopEnd_ - loop().fold(position_));
        return answer(live.framesLeft, length);
    }
    return noAnswer(length);
}

const void* PhrasePart::getData(int key, int& length) {
    if (isAudioThreadKey(key)) return answerLive(key, length);
    if (key == SequencerKey::Pattern) return answers_.copy<std::int32_t>(key, pattern_, length);
    if (key == SequencerKey::Transport) {
        using Display = TransportDisplay;
        const auto hold = switchedOn(Latch) ? Display::Latched : editorHolds() ? Display::Held : Display::NotHeld;
        return answers_.copy(key, Display{.running = isRunning(), .recording = recording_, .hold = hold}, length);
    }
    if (key == SequencerKey::Beat && layout_.tellsBeat) {
        if (running_) beat_ = static_cast<std::int32_t>(foldInto(loopPosition(), 4));
        return answer(beat_, length);
    }
    if (key == DataKey::KeyRange && layout_.tellsBeat) return answers_.copy<std::int32_t>(key, keyRange(), length);
    return noAnswer(length);
}

int PhrasePart::keyRange() {
    return instance() ? ask<std::int32_t>(*instance(), DataKey::KeyRange).value_or(127) : 127;
}

float PhrasePart::defaultVelocity() {
    auto* const owner = engineOwner();
    const int velocity = owner ? ask<std::int32_t>(*owner, SequencerKey::DefaultVelocity).value_or(127) : 127;
    return static_cast<float>(std::clamp(velocity, 0, 127)) / 127;
}

zovPlugin::IDSPParentInterface* PhrasePart::engineOwner() {
    return dynamic_cast<zovPlugin::IDSPParentInterface*>(instanceOwner());
}

void PhrasePart::tellScale(const std::optional<ScaleMessage>& scale) {
    if (std::exchange(knownScale_, scale) == scale || !scale) return;
    if (auto* const owner = engineOwner()) tell(*owner, SequencerKey::Scale, *scale);
}

void PhrasePart::takeScale(const void* bytes, int length, int parameter) {
    const auto scale = exactValueOf<ScaleMessage>(bytes, length);
    if (!scale || !stepOfScale(*scale)) return;
    receiveScale(*scale);
    if (instance()) instance()->setChildParameter(this, parameter, scaleType.valueOfStep(*stepOfScale(*scale)));
}

void PhrasePart::pollObserver() {
    const auto tellRunning = [this](bool running) {
        if (std::exchange(toldRunning_, running) == running) return;
        if (auto* const owner = engineOwner()) tell(*owner, SequencerKey::Play, running);
    };
    if (notices_.take(Started)) {
        tellRunning(true);
        if (layout_.tellsBeat && instance()) tell<float>(*instance(), SequencerKey::StartPosition, startedAt_);
    }
    tellRunning(running_);
    if (notices_.take(TransportChanged)) report(kxObserver::DataChanged, SequencerKey::Transport);
    N4MidiPartArp::pollObserver();
}

}  // namespace Zov::N4
