#include "framework/kxStreamInfo.h"

void kxStreamInfo::setSampleRate(float rate) {
    if (!(rate >= 1000 && rate <= 1000000)) return;
    sampleRate_ = rate;
    updateQuarterNotesPerSample();
}

bool kxStreamInfo::setTempo(double tempo) {
    if (!(tempo > 0 && tempo <= 10000) || tempo == tempo_) return false;
    tempo_ = tempo;
    updateQuarterNotesPerSample();
    return true;
}

void kxStreamInfo::setMeter(int numerator, int denominator) {
    const auto canBe = [](int number) { return number > 0 && number <= 1000; };
    if (canBe(numerator) && canBe(denominator)) quarterNotesPerBar_ = 4.0 / denominator * numerator;
}
