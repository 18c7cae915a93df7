#include "framework/kxStreamInfo.h"

void kxStreamInfo::setSampleRate(float rate) {
    if (!(rate > 0)) return;
    sampleRate_ = rate;
    updateQuarterNotesPerSample();
}

bool kxStreamInfo::setTempo(double tempo) {
    if (!(tempo > 0) || tempo == tempo_) return false;
    tempo_ = tempo;
    updateQuarterNotesPerSample();
    return true;
}
