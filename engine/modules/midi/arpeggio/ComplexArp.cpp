#include "engine/modules/midi/arpeggio/ComplexArp.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace Zov::N4::polyArp {

constexpr int wholeTie = 3;  // half steps

bool ComplexArp::Count::step(const CountPair& pair) {
    const bool marked = left == 0;
    if (marked) left = std::exchange(takesSecond, !takesSecond) ? pair.second : pair.first;
    --left;
    return marked;
}

void ComplexArp::arm(int key, const HeldNotes& notes, std::int64_t now) {
    stop();
    state_ = Armed;
    key_ = key;
    notes_ = notes;
    since_ = now;
}

void ComplexArp::start(const Pulse& pulse) {
    state_ = Running;
    pulse_ = pulse;
    since_ = pulse.due;
    isFresh_ = true;
    restart();
    prepareStep();
}

void ComplexArp::join(const ComplexArp& leader) {
    const ComplexArp own = std::exchange(*this, leader);
    key_ = own.key_;
    notes_ = own.notes_;
    heldByPedal = stopsAtNextStep_ = false;
    sounding_ = -1;
    if (halfSteps_ > 0) strike(noteAt(0), leader.soundingVelocity_);
    if (beginsStep()) nextNote_ = noteAt(halfSteps_ / 2 - rests_);
}

void ComplexArp::stop() {
    endNote();
    state_ = Idle;
    heldByPedal = stopsAtNextStep_ = false;
}

void ComplexArp::restart() {
    endNote();
    resetWanted_ = false;
    halfSteps_ = rests_ = 0;
    accents_ = {};
    breaks_ = ties_ = {.takesSecond = true};
    armCounts();
    tie_ = ensemble_->ties.isOn() ? wholeTie : 0;
}

void ComplexArp::armCounts() {
    if (accents_.isOff()) accents_.left = ensemble_->accents.isOn() ? 0 : CountPair::never;
    if (breaks_.isOff()) breaks_.left = ensemble_->breaks.first - 1;
    if (ties_.isOff()) ties_.left = ensemble_->ties.first;
}

void ComplexArp::prepareStep() {
    if (halfSteps_ / 2 == ensemble_->stepsToReset || resetWanted_) restart();
    isRest_ = breaks_.step(ensemble_->breaks);
    if (ties_.step(ensemble_->ties) && !isRest_) tie_ = wholeTie;
    nextVelocity_ = accents_.step(ensemble_->accents) ? 127 : 90;
    nextNote_ = noteAt(halfSteps_ / 2 - rests_);
}

int ComplexArp::noteAt(int position) {
    const int count = notes_.count();
    if (count == 0) return -1;
    const int cycle = std::max(2 * count - 2, 1), turn = position % cycle;
    // Every second note; of an even number the second round takes those that the first left out.
    const int alternate = (2 * position + (count % 2 == 0 ? 2 * position / count % 2 : 0)) % count;
    switch (ensemble_->order) {
        case Order::Up: return notes_.note(position % count);
        case Order::Down: return notes_.note(count - 1 - position % count);
        case Order::UpDown: return notes_.note(turn < count ? turn : cycle - turn);
        case Order::UpAlt: return notes_.note(alternate);
        case Order::DownAlt: return notes_.note(count - 1 - alternate);
        case Order::Random: return notes_.note(ensemble_->noise.next() % count);
    }
    return -1;
}

void ComplexArp::strike(int note, int velocity) {
    endNote();
    sounding_ = note;
    soundingVelocity_ = velocity;
    if (note >= 0) ensemble_->startNote(note, velocity);
}

void ComplexArp::endNote() {
    if (sounding_ < 0) return;
    ensemble_->endNote(std::exchange(sounding_, -1));
    isFresh_ = false;
}

void ComplexArp::fireStep(double framesPerQuarter) {
    double wait;
    if (beginsStep()) {
        if (stopsAtNextStep_) return stop();
        if (isRest_)
            ++rests_;
        else if (tie_ == 0 || tie_ == wholeTie)
            strike(nextNote_, nextVelocity_);
        length_ = ensemble_->stepLength * (pulse_.isShort ? 1 - pulse_.swing : 1 + pulse_.swing);
        wait = pulse_.gate * length_;
    } else {
        if (tie_ == 0) endNote();
        wait = length_ - pulse_.gate * length_;
        if (std::exchange(pulse_.isShort, !pulse_.isShort)) {  // only between pairs, which keep their length
            pulse_.swing = ensemble_->swing;
            pulse_.gate = ensemble_->gate;
        }
    }
    tie_ = std::max(tie_ - 1, 0);
    ++halfSteps_;
    if (beginsStep()) prepareStep();
    waitFor(wait * framesPerQuarter);
}

void ComplexArp::stretchWait(std::int64_t now, double factor) {
    if (state_ != Running) return;
    const double left = static_cast<double>(std::exchange(pulse_.due, now) - now) + std::exchange(pulse_.carry, 0);
    waitFor(left * factor);
}

void ComplexArp::waitFor(double frames) {
    const double wanted = std::min(frames, 1e9) + pulse_.carry, whole = std::floor(wanted + 0.5);
    pulse_.due += static_cast<std::int64_t>(whole);
    pulse_.carry = wanted - whole;
}

}  // namespace Zov::N4::polyArp
