#include "engine/core/N4Voice.h"

namespace Zov::N4 {

int N4VoiceManager::voiceCount = 10;

void N4VoicePool::enter(N4Voice* voice) {
    voice->nextInPool_ = newest_;
    newest_ = voice;
    ++active_;
}

void N4VoicePool::leave(N4Voice* voice) {
    for (N4Voice** link = &newest_; *link; link = &(*link)->nextInPool_)
        if (*link == voice) {
            *link = voice->nextInPool_;
            --active_;
            return;
        }
}

// Of equal voices the oldest goes, here and at an instrument's own limit.
void N4VoicePool::makeRoom() {
    int sounding = 0;
    N4Voice *least = nullptr, *leastFading = nullptr;
    for (N4Voice* voice = newest_; voice; voice = voice->nextInPool_) {
        const bool fades = voice->state == N4Voice::Stopped;
        N4Voice*& taken = fades ? leastFading : least;
        if (!taken || voice->score <= taken->score) taken = voice;
        if (!fades) ++sounding;
    }
    if (sounding >= size_) least->user->resetVoice(least);
    if (active_ < places()) return;
    N4Voice* const cut = leastFading ? leastFading : least;
    cut->user->freeVoice(cut);
}

// The order adds to the scores: 0 for the newest voice, then 1, 0.9, 0.81 ...
void N4VoicePool::enforceLimit() {
    const int limit = limit_;
    if (limit <= 0) return;
    int sounding = 0;
    N4Voice* least = nullptr;
    float leastScore = 0, bonus = 0;
    for (N4Voice* voice = newest_; voice; voice = voice->nextInPool_) {
        if (voice->state > N4Voice::Stopped) {
            ++sounding;
            if (!least || voice->score + bonus < leastScore) {
                least = voice;
                leastScore = voice->score + bonus;
            }
        }
        bonus = voice == newest_ ? 1.0f : bonus * 0.9f;
    }
    if (sounding > limit) least->user->resetVoice(least);
}

N4VoiceUser::~N4VoiceUser() {
    N4VoiceUser::freeAllVoices();
}

void N4VoiceUser::addVoice(std::unique_ptr<N4Voice> voice) {
    voice->user = this;
    idle_.push_back(voice.get());
    voices_.push_back(std::move(voice));
}

void N4VoiceUser::resetVoice(N4Voice* voice) {
    freeVoice(voice);
}

void N4VoiceUser::freeVoice(N4Voice* voice) {
    for (N4Voice** link = &newest_; *link; link = &(*link)->next)
        if (*link == voice) {
            *link = voice->next;
            pool_->leave(voice);
            voice->state = N4Voice::Stopped;
            idle_.push_back(voice);  // has room: it came from here
            --count_;
            return;
        }
}

void N4VoiceUser::freeAllVoices() {
    while (newest_) freeVoice(newest_);
}

void N4VoiceUser::resetAllVoices() {
    forEachVoice([this](N4Voice& voice) {
        if (voice.state > N4Voice::Stopped) resetVoice(&voice);
    });
}

N4Voice* N4VoiceUser::allocateVoice() {
    if (!pool_) return nullptr;
    if (const int limit = maxVoices_; limit > 0 && count_ >= limit) {
        int sounding = 0;  // without those that fade out, or they would cost a new chord its notes
        N4Voice* least = nullptr;
        for (N4Voice* voice = newest_; voice; voice = voice->next) {
            if (voice->state == N4Voice::Stopped) continue;
            ++sounding;
            if (!least || voice->score <= least->score) least = voice;
        }
        if (sounding >= limit) resetVoice(least);
    }
    pool_->makeRoom();
    if (idle_.empty()) return nullptr;
    N4Voice* voice = idle_.back();
    idle_.pop_back();
    voice->next = newest_;
    newest_ = voice;
    ++count_;
    pool_->enter(voice);
    voice->state = N4Voice::KeyDown;
    voice->score = 999999.9f;
    voice->priority = priority_;
    pool_->enforceLimit();
    return voice;
}

}  // namespace Zov::N4
