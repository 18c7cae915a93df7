// Something that one thread replaces as a whole while voices play from it.
#pragma once

#include "engine/content/content.h"

namespace Zov::N4::content {

// The object derives from RetireNode and isn't changed once it is published. What it replaced goes to the audio thread,
// which lets go of it when no voice uses it any more; the store's sweep deletes it.
template <typename Object>
class Exchanged {
public:
    explicit Exchanged(std::unique_ptr<Object> first = nullptr) : current_(first.release()) {}
    ~Exchanged() {
        delete current_.load();
        for (RetireNode* list : {replaced_.load(), waiting_})
            while (list) delete std::exchange(list, list->next);
    }
    Exchanged(const Exchanged&) = delete;
    Exchanged& operator=(const Exchanged&) = delete;

    // One thread publishes, and may use current() until it does so again.
    void publish(std::unique_ptr<Object> next) {
        Object* const old = current_.exchange(next.release(), std::memory_order_acq_rel);
        if (!old) return;
        old->next = replaced_.load(std::memory_order_relaxed);
        while (!replaced_.compare_exchange_weak(old->next, old, std::memory_order_release, std::memory_order_relaxed)) {
        }
    }

    // The audio thread may use it for as long as isUsed() below says so, and otherwise until it calls that.
    Object* current() const { return current_.load(std::memory_order_acquire); }

    // Audio thread, once for each block.
    template <typename IsUsed>
    void retireUnused(Store* store, IsUsed isUsed) {
        if (replaced_.load(std::memory_order_relaxed)) {
            RetireNode* const added = replaced_.exchange(nullptr, std::memory_order_acquire);
            RetireNode* end = added;
            while (end->next) end = end->next;
            end->next = waiting_;
            waiting_ = added;
        }
        if (!store) return;  // without an engine around it everything stays until the end
        for (RetireNode** link = &waiting_; *link;) {
            RetireNode* const node = *link;
            if (isUsed(static_cast<const Object*>(node))) {
                link = &node->next;
            } else {
                *link = node->next;
                retire(store, node);
            }
        }
    }
    void retireUnused(Store* store) {
        retireUnused(store, [](const Object*) { return false; });
    }

private:
    std::atomic<Object*> current_;
    std::atomic<RetireNode*> replaced_{nullptr};
    RetireNode* waiting_ = nullptr;  // the audio thread's
};

}  // namespace Zov::N4::content
