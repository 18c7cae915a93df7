// How changes inside the engine reach the editor and the host binding.
#pragma once

#include <atomic>
#include <memory>

class kxDSP;
struct ParameterRecord;

class kxObserver {
public:
    enum Kind : int {
        NodeGoing = 0,         // index -1; the node must not be touched any more
        ParameterSet = 1,      // index, value
        ParameterChanged = 2,  // read this parameter's record and value again
        DataChanged = 5,       // index is the data key
    };

    virtual ~kxObserver() = default;
    virtual void notify(kxDSP* node, int kind, int index, float value, const void* data = nullptr, int extra = 0) = 0;
    virtual void poll() {}
    virtual bool takesValuesOffThread() const { return false; }
};

// The one observer that a node reports to, fanning out to any number of proxies.
//
// Parameter reports (kinds 1 and 2) from any thread but the one that built the chain's node are parked, one for each
// parameter, and replayed by poll(), kind 1 with the value that the parameter has by then; they never allocate or wait.
// Other reports reach every proxy at once on the reporting thread. Proxies come, go and poll on the user-interface
// thread; an empty entry is reused, entries live as long as the chain.
class kxDSPProxy;
class N4ObserverChain : public kxObserver {
public:
    explicit N4ObserverChain(kxDSP* node);  // sized for the node's parameters and its mute and solo
    ~N4ObserverChain() override;

    void notify(kxDSP* node, int kind, int index, float value, const void* data = nullptr, int extra = 0) override;
    void poll() override;
    void addProxy(kxDSPProxy* proxy);
    // Returns when no other thread is inside a report any more; may be called from inside one.
    void removeProxy(kxDSPProxy* proxy);

private:
    struct State;
    std::unique_ptr<State> state_;
};

// Forwards the reports of one node to a listener. Kind 0 clears the target. Lives on the user-interface thread.
class kxDSPProxy : public kxObserver {
public:
    explicit kxDSPProxy(kxDSP* target = nullptr, kxObserver* listener = nullptr)
        : target_(target), listener_(listener) {}
    ~kxDSPProxy() override { detach(); }
    kxDSPProxy(const kxDSPProxy&) = delete;
    kxDSPProxy& operator=(const kxDSPProxy&) = delete;

    kxDSP* target() const { return target_.load(); }
    void setTarget(kxDSP* target);                                    // detaches from the old one
    void setListener(kxObserver* listener) { listener_ = listener; }  // while detached
    void attach();
    void detach();
    const ParameterRecord* getParameterInfo(int index) const;  // mute and solo too

    void notify(kxDSP* node, int kind, int index, float value, const void* data = nullptr, int extra = 0) override;
    void poll() override;
    bool takesValuesOffThread() const override { return listener_ && listener_->takesValuesOffThread(); }

private:
    friend class N4ObserverChain;
    std::atomic<kxDSP*> target_;
    kxObserver* listener_;
    bool attached_ = false;
};
