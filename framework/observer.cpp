#include "framework/observer.h"

#include <thread>

#include "framework/kxDSP.h"

struct N4ObserverChain::State {
    struct Entry {
        std::atomic<kxDSPProxy*> proxy{nullptr};
        std::atomic<int> reporters{0};  // threads inside a report to this proxy, the chain's own not counted
        std::atomic<Entry*> next{nullptr};
    };

    State(kxDSP* node, int parameters)
        : node(node), parameters(parameters), values(parameters + 2), changes(parameters + 2) {}
    ~State() {
        for (Entry* entry = first.next; entry;) delete std::exchange(entry, entry->next);
    }

    bool onOwnThread() const { return std::this_thread::get_id() == thread; }

    // Places of parked reports: every parameter, then mute and solo; -1 for anything else.
    int placeOf(int index) const {
        if (index == kxDSP::muteIndex) return parameters;
        if (index == kxDSP::soloIndex) return parameters + 1;
        return index >= 0 && index < parameters ? index : -1;
    }
    int indexOf(int place) const {
        if (place < parameters) return place;
        return place == parameters ? kxDSP::muteIndex : kxDSP::soloIndex;
    }

    template <typename Tell>
    void forEachProxy(Tell tell) {
        const bool counted = !onOwnThread();
        for (Entry* entry = &first; entry; entry = entry->next.load(std::memory_order_acquire)) {
            if (counted) entry->reporters.fetch_add(1);
            if (kxDSPProxy* proxy = entry->proxy.load()) tell(proxy);
            if (counted) entry->reporters.fetch_sub(1);
        }
    }

    // Returns when every other thread has left the proxy.
    static void clear(Entry& entry) {
        entry.proxy = nullptr;
        while (entry.reporters != 0) std::this_thread::yield();
    }

    kxDSP* const node;
    const std::thread::id thread = std::this_thread::get_id();
    const int parameters;
    RtParked values, changes;
    Relaxed<bool> someTakeValuesOffThread = false;
    Entry first;
};

N4ObserverChain::N4ObserverChain(kxDSP* node) : state_(std::make_unique<State>(node, node->getParameterCount(true))) {}

N4ObserverChain::~N4ObserverChain() {
    notify(state_->node, NodeGoing, -1, 0);
}

void N4ObserverChain::notify(kxDSP* node, int kind, int index, float value, const void* data, int extra) {
    if (kind == NodeGoing) {
        for (State::Entry* entry = &state_->first; entry; entry = entry->next)
            if (kxDSPProxy* proxy = entry->proxy) {
                State::clear(*entry);
                proxy->attached_ = false;
                proxy->notify(node, kind, index, value, data, extra);
            }
        return;
    }
    const bool parked = (kind == ParameterSet || kind == ParameterChanged) && !state_->onOwnThread();
    if (parked) {
        const int place = state_->placeOf(index);
        if (place < 0) return;
        (kind == ParameterSet ? state_->values : state_->changes).set(place, value);
        if (!state_->someTakeValuesOffThread) return;
    }
    state_->forEachProxy([&](kxDSPProxy* proxy) {
        if (!parked || proxy->takesValuesOffThread()) proxy->notify(node, kind, index, value, data, extra);
    });
}

void N4ObserverChain::poll() {
    const auto replay = [this](int kind) {
        return [this, kind](int place, float value) {
            // This thread may have set the parameter since.
            if (kind == ParameterSet && place < state_->parameters) value = state_->node->getParameter(place);
            state_->forEachProxy([&](kxDSPProxy* proxy) {
                if (!proxy->takesValuesOffThread()) proxy->notify(state_->node, kind, state_->indexOf(place), value);
            });
        };
    };
    state_->changes.collect(replay(ParameterChanged));
    state_->values.collect(replay(ParameterSet));
    state_->forEachProxy([](kxDSPProxy* proxy) { proxy->poll(); });
}

void N4ObserverChain::addProxy(kxDSPProxy* proxy) {
    if (proxy->takesValuesOffThread()) state_->someTakeValuesOffThread = true;
    State::Entry* entry = &state_->first;
    while (entry->proxy && entry->next) entry = entry->next;
    if (!entry->proxy) {
        entry->proxy = proxy;
        return;
    }
    auto added = std::make_unique<State::Entry>();
    added->proxy = proxy;
    entry->next.store(added.release(), std::memory_order_release);
}

void N4ObserverChain::removeProxy(kxDSPProxy* proxy) {
    for (State::Entry* entry = &state_->first; entry; entry = entry->next)
        if (entry->proxy == proxy) State::clear(*entry);
}

void kxDSPProxy::setTarget(kxDSP* target) {
    detach();
    target_ = target;
}

void kxDSPProxy::attach() {
    kxDSP* const node = target();
    if (attached_ || !node) return;
    node->observers().addProxy(this);
    attached_ = true;
}

void kxDSPProxy::detach() {
    if (attached_) target()->observers().removeProxy(this);
    attached_ = false;
}

const ParameterRecord* kxDSPProxy::getParameterInfo(int index) const {
    if (const ParameterRecord* record = kxDSP::muteOrSoloRecord(index)) return record;
    return target() ? target()->getParameterInfo(index) : nullptr;
}

void kxDSPProxy::notify(kxDSP* node, int kind, int index, float value, const void* data, int extra) {
    if (node != target()) return;
    if (kind == NodeGoing) target_ = nullptr;
    if (listener_) listener_->notify(node, kind, index, value, data, extra);
}

void kxDSPProxy::poll() {
    if (listener_) listener_->poll();
}
