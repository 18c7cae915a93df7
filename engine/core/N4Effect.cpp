#include "engine/core/N4Effect.h"

#include <algorithm>
#include <limits>

namespace Zov::N4 {
namespace {

constexpr int longAgo = std::numeric_limits<int>::max();

}  // namespace

N4Effect::N4Effect(kxDSP* owner, kxStreamInfo* stream, std::span<const ParameterRecord> parameters, int shown)
    : kxDSP(owner, stream), silentFrames_(longAgo) {
    const int total = static_cast<int>(parameters.size());
    setParameterTable(parameters.data(), shown < 0 ? total : shown, total);
    if (stream) readStream();
}

void N4Effect::showWhileOn(int switchIndex, const ParameterRecord& record) {
    switchIndex_ = switchIndex;
    whileOn_ = &record;
}

void N4Effect::setParameter(int index, float value) {
    kxDSP::setParameter(index, value);
    if (whileOn_ && index == switchIndex_) reportAgain(whileOn_->index);
}

const ParameterRecord* N4Effect::getParameterInfo(int index) {
    return whileOn_ && index == whileOn_->index && stepOf(switchIndex_) ? whileOn_ : kxDSP::getParameterInfo(index);
}

void N4Effect::readStream() {
    sampleRate_ = stream_->sampleRate();
    maxBlockSize_ = std::max(stream_->maxBlockSize(), 1);
    controlStep_ = controlStep(*stream_);
    setLongestPath(0);
}

bool N4Effect::prepare(kxStreamInfo* stream) {
    kxDSP::prepare(stream);
    if (stream) readStream();
    reset();
    update();
    settleAll();
    state_ = State::Prepared;
    silentFrames_ = longAgo;
    return true;
}

void N4Effect::process(float* const*, float* const* out, int frames, int& flags, int offset) {
    const Block block(out, offset, frames, flags);
    if (takeChange()) {
        update();
        if (state_ != State::Running) settleAll();
    }

    if (!block.isInputSilent()) {
        silentFrames_ = 0;
    } else if (silentFrames_ < tailLength_) {
        silentFrames_ += frames;
    } else if (!isBusy()) {
        if (state_ == State::Running) settleAll();
        state_ = State::Resting;
        silentFrames_ = longAgo;  // a tail that grows now wakes nothing
        flags |= zovPlugin::ProcessFlags::OutputSilent;
        return rest(frames);
    }

    if (state_ == State::Prepared) fadeIn();
    state_ = State::Running;
    flags &= ~zovPlugin::ProcessFlags::OutputSilent;
    if (frames <= 0) return;
    glides_.start(controlStep_);
    render(block);
}

void N4Effect::settleAll() {
    glides_.settle();
    settle();
}

void N4Effect::restartTail() {
    silentFrames_ = 0;
}

void N4Effect::listenToTail(const Block& block, int channelCount) {
    if (!block.isInputSilent()) return;
    const auto isAudible = [](float sample) { return std::abs(sample) > 1e-6f; };
    for (int i = 0; i < channelCount; ++i)
        if (std::any_of(block.channel(i), block.channel(i) + block.frames, isAudible)) return restartTail();
}

}  // namespace Zov::N4
