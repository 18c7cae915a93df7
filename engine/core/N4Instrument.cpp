#include "engine/core/N4Instrument.h"

namespace Zov::N4 {

N4Instrument::N4Instrument(kxDSP* owner, kxStreamInfo* stream, std::span<const ParameterRecord> parameters, int shown)
    : kxDSP(owner, stream) {
    const int total = static_cast<int>(parameters.size());
    setParameterTable(parameters.data(), shown < 0 ? total : shown, total);
}

bool N4Instrument::prepare(kxStreamInfo* stream) {
    kxDSP::prepare(stream);
    if (!stream_) return true;
    sampleRate_ = stream_->sampleRate();
    reset();
    catchUp();
    settle();
    return true;
}

bool N4Instrument::midiIn(MidiEvent& event) {
    if (!stream_) return false;
    catchUp();
    return play(event);
}

void N4Instrument::process(float* const*, float* const* out, int frames, int& flags, int offset) {
    catchUp();
    offset_ = offset;
    if (render(out[0] + offset, out[1] + offset, frames)) flags &= ~zovPlugin::ProcessFlags::OutputSilent;
}

}  // namespace Zov::N4
