#include "engine/content/content.h"

#include <algorithm>
#include <new>

#include "engine/content/SampleREX.h"
#include "engine/content/readers.h"
#include "framework/N4File.h"
#include "framework/log.h"

namespace Zov::N4 {

const Zone* N4ContentItem::lookup(int, int) const {
    return nullptr;
}

void N4ContentItem::release() const {
    content::Store* const store = store_;  // a sweep may free the item as soon as its count is 0
    if (count_.fetch_sub(1, std::memory_order_acq_rel) > 1) return;
    if (store)
        store->unused_.fetch_add(1, std::memory_order_release);
    else
        delete this;
}

namespace content {

void Release::operator()(const N4ContentItem* item) const {
    item->release();
}

Store::~Store() {
    do sweep(this);
    while (unused_ > 0);  // sample maps release their samples
    for (N4ContentItem* item : items_) item->store_ = nullptr;
}

bool Store::rename(const char* oldPath, const char* newPath) {
    const std::string from = withSlashes(oldPath), to = withSlashes(newPath);
    const std::lock_guard lock(mutex_);
    const auto found = std::ranges::find(items_, from, &N4ContentItem::path_);
    const bool isTaken = std::ranges::find(items_, to, &N4ContentItem::path_) != items_.end();
    if (found == items_.end() || isTaken || to.empty()) return false;
    (*found)->path_ = to;
    return true;
}

Ref<N4ContentItem> Store::find(const std::string& path, bool audition) {
    Ref<N4ContentItem> item;
    bool kept = false;
    {
        const std::lock_guard lock(mutex_);
        const auto found = std::ranges::find(items_, path, &N4ContentItem::path_);
        if (found == items_.end()) return nullptr;
        (*found)->addRef();
        item.reset(*found);
        kept = item->audition_ && !audition;
        if (kept) item->audition_ = false;
    }
    if (kept && auditionKept) auditionKept(*item);
    return item;
}

// Another thread may have loaded the same file meanwhile: then its item is the one.
Ref<N4ContentItem> Store::add(Ref<N4ContentItem> item) {
    {
        const std::lock_guard lock(mutex_);
        if (std::ranges::find(items_, item->path_, &N4ContentItem::path_) == items_.end()) {
            item->store_ = this;
            items_.push_back(item.get());
            return item;
        }
    }
    if (auto first = find(item->path_, item->audition_)) return first;
    return add(std::move(item));
}

namespace {

std::unique_ptr<N4ContentItem> read(N4File& file, const std::string& path, Store* store, bool registerItem) {
    switch (kindOf(path)) {
        case Kind::sample: return isLoopFile(path) ? SampleREX::read(file, path) : readAudioFile(file, path);
        case Kind::map: return readSampleMap(file, path, store, registerItem);
        case Kind::tuning: return readTuning(file, path);
        case Kind::raw: break;
    }
    return readRaw(file, path);
}

}  // namespace

Ref<N4ContentItem> load(Store* store, const char* path, bool registerItem, bool audition) {
    const std::string name = withSlashes(path);
    if (name.empty()) return nullptr;
    if (store)
        if (auto known = store->find(name, audition)) return known;

    // Without its library a loop counts as missing, so that whoever asks for it remembers its path.
    if (isLoopFile(name) && !SampleREX::available()) return nullptr;

    const std::unique_ptr<N4File> file(N4FileOpenHook(absolutePath(name).c_str(), false));
    if (!file) {
        debugPrint(DebugMask::Content, "can't open %s", name.c_str());
        return nullptr;
    }
    std::unique_ptr<N4ContentItem> made;
    try {
        made = read(*file, name, store, registerItem);
    } catch (const std::bad_alloc&) {
        debugPrint(DebugMask::Always, "no memory for %s", name.c_str());
    }
    if (!made) {
        debugPrint(DebugMask::Content, "can't decode %s", name.c_str());
        return Ref<N4ContentItem>(new N4ContentItem(kindOf(name), name));
    }
    Ref<N4ContentItem> item(made.release());
    item->audition_ = audition;
    return store && registerItem ? store->add(std::move(item)) : std::move(item);
}

Ref<N4ContentItem> loadUsable(Store* store, const char* path, Kind kind, bool registerItem) {
    auto item = load(store, path, registerItem);
    if (!item || !item->loaded()) return nullptr;
    const bool usable = item->kind() == kind || (kind == Kind::map && item->sample());
    return usable ? std::move(item) : nullptr;
}

void retire(Store* store, RetireNode* node) {
    node->next = store->retired_.load(std::memory_order_relaxed);
    while (!store->retired_.compare_exchange_weak(node->next, node, std::memory_order_release,
                                                  std::memory_order_relaxed)) {
    }
}

void sweep(Store* store) {
    for (RetireNode* node = store->retired_.exchange(nullptr, std::memory_order_acquire); node;)
        delete std::exchange(node, node->next);

    if (store->unused_.exchange(0, std::memory_order_acquire) == 0) return;
    std::vector<N4ContentItem*> unused;  // freed outside the lock, which loading threads may want
    {
        const std::lock_guard lock(store->mutex_);
        std::erase_if(store->items_, [&](N4ContentItem* item) {
            if (item->count_.load(std::memory_order_acquire) > 0) return false;
            unused.push_back(item);
            return true;
        });
    }
    for (N4ContentItem* item : unused) delete item;
}

}  // namespace content
}  // namespace Zov::N4
