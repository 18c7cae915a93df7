#include "engine/modules/voice/vowels/PhonemeQueue.h"

#include <algorithm>
#include <utility>

namespace Zov::N4 {
namespace {

constexpr std::size_t longestSequence = 63;
constexpr int largestNumber = 60000;

// Takes the next number or name off the text. A name is worth its place among the phonemes.
std::optional<int> takeToken(std::string_view& text) {
    const auto isBlank = [](char c) { return static_cast<signed char>(c) <= ' '; };
    const auto isDigit = [](char c) { return c >= '0' && c <= '9'; };
    const auto takeWhile = [&text](auto belongs) {
        const std::string_view run(text.begin(), std::ranges::find_if_not(text, belongs));
        text.remove_prefix(run.size());
        return run;
    };
    takeWhile(isBlank);
    if (text.empty()) return {};
    if (!isDigit(text[0])) return phonemeNamed(takeWhile([&](char c) { return !isBlank(c) && !isDigit(c); }));
    int number = 0;
    for (const char digit : takeWhile(isDigit)) number = std::min(10 * number + digit - '0', largestNumber);
    return number;
}

// Some phonemes come at their own pace.
int glideInto(int phoneme, int glide) {
    const std::string_view name = phonemes[phoneme].name;
    if (name == "m" || name == "n" || name == "ng") return 10;
    return name == "l" || name == "r" ? 30 : glide;
}

}  // namespace

PhonemeSequence defaultSequence() {
    return {{0, 10, phonemeNamed("l")}, {80, 25, phonemeNamed("ah")}};
}

PhonemeSequence parseSequence(std::string_view text) {
    PhonemeSequence steps = defaultSequence();
    steps.resize(longestSequence + 1);
    std::size_t count = 0;
    for (; count < longestSequence; ++count) {
        const auto phoneme = takeToken(text);
        if (!phoneme) break;
        steps[count].phoneme = *phoneme;
        steps[count].glide = takeToken(text).value_or(steps[count].glide);
        steps[count + 1].delay = takeToken(text).value_or(steps[count + 1].delay);
    }
    steps.resize(count);
    return steps;
}

void PhonemeQueue::reset(float sampleRate) {
    sampleRate_ = sampleRate;
    lastPhoneme_ = stopPhoneme;
    clear();
    push(0, 0, stopPhoneme);
}

void PhonemeQueue::add(PhonemeStep step, std::optional<int> stopMs) {
    auto [delay, glide, index] = step;
    if (index >= phonemeCount) return;
    const Phoneme& phoneme = phonemes[index];
    const int last = std::exchange(lastPhoneme_, index);
    if (phoneme.stopMs == 0) return push(delay, last == stopPhoneme ? 0 : glideInto(index, glide), index);

    if (phonemes[last].stopMs == 0) {  // the mouth is open, and closes first
        push(std::exchange(delay, 50), 120, stopPhoneme);
        if (index == stopPhoneme) return;
    }
    if (phoneme.leadIn) push(std::exchange(delay, 0), 0, phonemeNamed(phoneme.leadIn));
    push(delay, glide, index);
    push(stopMs.value_or(phoneme.stopMs), 0, index);
}

void PhonemeQueue::push(int delayMs, int glide, int phoneme) {
    if (count_ == steps_.size()) return;
    steps_[(first_ + count_++) % steps_.size()] = {static_cast<int>(sampleRate_ * delayMs / 1000), glide, phoneme};
}

std::optional<PhonemeStep> PhonemeQueue::takeDue() {
    if (count_ == 0 || steps_[first_].delay > 0) return {};
    --count_;
    return steps_[std::exchange(first_, (first_ + 1) % steps_.size())];
}

int PhonemeQueue::advance(int frames) {
    if (count_ == 0) return frames;
    frames = std::min(frames, steps_[first_].delay);
    steps_[first_].delay -= frames;
    return frames;
}

}  // namespace Zov::N4
