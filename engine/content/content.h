// The shared content store of an engine instance: every sample, sample map, tuning and raw file is loaded once, found
// again by its path, and counted.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "framework/realtime.h"

namespace Zov::N4 {

class N4ContentItem;
class Sample;

// What a key at a velocity plays.
struct Zone {
    Sample* sample = nullptr;
    std::int32_t rootKey = 0;  // 0: none told, take 60
    float fineTune = 0;        // semitones, added to the played pitch; nothing of the sample's own comes on top
    float gain = 1;
};

namespace content {

enum class Kind { sample, map, tuning, raw };

// A counted reference. It may be dropped on the audio thread only when the item is registered in a store.
struct Release {
    void operator()(const N4ContentItem* item) const;
};
template <typename Item>
using Ref = std::unique_ptr<Item, Release>;
template <typename Item>
Ref<Item> share(const Ref<Item>& item) {  // one more reference
    if (item) item->addRef();
    return Ref<Item>(item.get());
}

// Base of whatever the audio thread may have to part with: a content reference, a slice list, a curve. Made by the
// thread that loads, handed to retire() by the audio thread, deleted by the next sweep.
struct RetireNode {
    virtual ~RetireNode() = default;
    RetireNode* next = nullptr;
};

// One for each engine instance, which sweeps it in its idle tick. Items that outlive their store are deleted with
// their last reference.
class Store {
public:
    Store() = default;
    ~Store();
    Store(const Store&) = delete;
    Store& operator=(const Store&) = delete;

    // A loaded item found under the old path is found under the new one from now on, unless another one is. Editor's
    // thread, which alone reads the paths of registered items.
    bool rename(const char* oldPath, const char* newPath);

    // Called on the loading thread when an item loaded for an audition is asked for in earnest.
    std::function<void(N4ContentItem&)> auditionKept;

private:
    friend class Zov::N4::N4ContentItem;
    friend Ref<N4ContentItem> load(Store*, const char*, bool, bool);
    friend void retire(Store*, RetireNode*);
    friend void sweep(Store*);

    Ref<N4ContentItem> find(const std::string& path, bool audition);
    Ref<N4ContentItem> add(Ref<N4ContentItem> item);

    std::mutex mutex_;  // guards the list, and that no item is found while it is being freed
    std::vector<N4ContentItem*> items_;
    std::atomic<int> unused_{0};  // references that reached 0 since the last sweep
    std::atomic<RetireNode*> retired_{nullptr};
};

// The item under this path, loaded now or before; any thread but the audio thread. Null when the path is empty or the
// file can't be opened. A file that opens but can't be decoded gives an item that isn't loaded().
// Relative paths lie in the shared content folder. Unregistered items belong to the caller alone.
Ref<N4ContentItem> load(Store* store, const char* path, bool registerItem, bool audition = false);

// As load, but null unless the item is of use as this kind; a sample also serves as a map.
Ref<N4ContentItem> loadUsable(Store* store, const char* path, Kind kind, bool registerItem = true);

// Audio thread: lock-free, allocates nothing.
void retire(Store* store, RetireNode* node);

// Deletes what was retired and every registered item without references.
void sweep(Store* store);

}  // namespace content

class N4ContentItem {
public:
    N4ContentItem(content::Kind kind, std::string path) : kind_(kind), path_(std::move(path)) {}
    virtual ~N4ContentItem() = default;
    N4ContentItem(const N4ContentItem&) = delete;
    N4ContentItem& operator=(const N4ContentItem&) = delete;

    // The zone for a key and velocity, both 0..127. Null where nothing sounds; only samples and maps have any.
    virtual const Zone* lookup(int key, int velocity) const;
    // Null unless this is a loaded sample.
    virtual Sample* sample() { return nullptr; }

    const char* path() const { return path_.c_str(); }
    content::Kind kind() const { return kind_; }
    bool loaded() const { return data_ != nullptr; }
    bool isAudition() const { return audition_; }
    // Interleaved frames, a TuningRecord, or the file's bytes.
    const void* data() const { return data_; }
    std::size_t size() const { return size_; }

    void addRef() const { count_.fetch_add(1, std::memory_order_relaxed); }
    void release() const;

protected:
    const void* data_ = nullptr;
    std::size_t size_ = 0;  // bytes

private:
    friend class content::Store;
    friend content::Ref<N4ContentItem> content::load(content::Store*, const char*, bool, bool);
    friend void content::sweep(content::Store*);

    const content::Kind kind_;
    std::string path_;
    Relaxed<bool> audition_ = false;
    mutable std::atomic<int> count_{1};
    content::Store* store_ = nullptr;
};

// What Kind::tuning holds. Step 0 is the root.
struct TuningRecord {
    std::int32_t steps;
    // float deviation[steps + 1]: semitones off k equal-tempered ones; then the description, at most 127 characters
    const float* deviations() const { return reinterpret_cast<const float*>(this + 1); }
    const char* description() const { return reinterpret_cast<const char*>(deviations() + steps + 1); }
};

}  // namespace Zov::N4
