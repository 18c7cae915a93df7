// What lets the audio thread and the others meet without waiting: shared values, parked changes, a ring, and one
// pointer behind which whole objects are exchanged.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <thread>
#include <utility>
#include <vector>

// A value that one thread writes while others read it, each read for itself: no order between two of them is implied.
template <typename T>
class Relaxed {
public:
    Relaxed(T value = T()) : value_(value) {}
    Relaxed(const Relaxed& other) : value_(static_cast<T>(other)) {}
    Relaxed& operator=(const Relaxed& other) { return *this = static_cast<T>(other); }
    Relaxed& operator=(T value) {
        value_.store(value, std::memory_order_relaxed);
        return *this;
    }
    operator T() const { return value_.load(std::memory_order_relaxed); }

private:
    std::atomic<T> value_;
};

// One reader, one writer. Holds N - 1 entries; more are refused.
template <typename T, unsigned N>
class SpscRing {
public:
    bool push(const T& item) {
        const unsigned write = write_.load(std::memory_order_relaxed), next = (write + 1) % N;
        if (next == read_.load(std::memory_order_acquire)) return false;
        items_[write] = item;
        write_.store(next, std::memory_order_release);
        return true;
    }
    bool pop(T& item) {
        const unsigned read = read_.load(std::memory_order_relaxed);
        if (read == write_.load(std::memory_order_acquire)) return false;
        item = items_[read];
        read_.store((read + 1) % N, std::memory_order_release);
        return true;
    }

private:
    std::array<T, N> items_{};
    std::atomic<unsigned> write_{0}, read_{0};
};

// The latest value for each index, set by any thread and collected by one. Several changes of an index count as one.
class RtParked {
public:
    explicit RtParked(int count) : entries_(count) {}
    void set(int index, float value) {
        entries_[index].value.store(value, std::memory_order_relaxed);
        entries_[index].changed.store(true, std::memory_order_release);
        any_.store(true, std::memory_order_release);
    }
    template <typename Receive>
    void collect(Receive receive) {  // calls receive(index, value) for each changed one
        if (!any_.exchange(false, std::memory_order_acquire)) return;
        for (int i = 0; i < static_cast<int>(entries_.size()); ++i)
            if (entries_[i].changed.exchange(false, std::memory_order_acquire))
                receive(i, entries_[i].value.load(std::memory_order_relaxed));
    }

private:
    struct Entry {
        std::atomic<float> value{0};
        std::atomic<bool> changed{false};
    };
    std::vector<Entry> entries_;
    std::atomic<bool> any_{false};
};

// An object that the audio thread reads while the owner's thread replaces it as a whole. A replaced object is deleted
// by the owner's thread once no reader can hold it any more. Readers never wait.
template <typename T>
class RtPublished {
public:
    // Held by a reader for as long as it uses the object; may be nested.
    class Reader {
    public:
        explicit Reader(const RtPublished& published) : published_(published) {
            published_.readers_.fetch_add(1, std::memory_order_seq_cst);
            object_ = published_.current_.load(std::memory_order_seq_cst);
        }
        ~Reader() { published_.readers_.fetch_sub(1, std::memory_order_release); }
        Reader(const Reader&) = delete;
        Reader& operator=(const Reader&) = delete;
        T* get() const { return object_; }
        T* operator->() const { return object_; }
        T& operator*() const { return *object_; }
        explicit operator bool() const { return object_ != nullptr; }

    private:
        const RtPublished& published_;
        T* object_;
    };

    RtPublished() = default;
    explicit RtPublished(std::unique_ptr<T> object) : current_(object.release()) {}
    ~RtPublished() { delete current_.load(); }
    RtPublished(const RtPublished&) = delete;
    RtPublished& operator=(const RtPublished&) = delete;

    // Owner's thread only, as the rest.
    void publish(std::unique_ptr<T> object) {
        if (T* old = current_.exchange(object.release(), std::memory_order_seq_cst)) retired_.emplace_back(old);
        reclaim();
    }
    T* current() const { return current_.load(std::memory_order_relaxed); }
    // Returns when nobody holds what was replaced. A thread that reads itself would wait for ever.
    void awaitReaders() const {
        while (readers_.load(std::memory_order_seq_cst) != 0) std::this_thread::yield();
    }
    // Deletes what was replaced when nobody reads at this moment; else a later call does.
    void reclaim() {
        if (!retired_.empty() && readers_.load(std::memory_order_seq_cst) == 0) retired_.clear();
    }

private:
    std::atomic<T*> current_{nullptr};
    mutable std::atomic<int> readers_{0};
    std::vector<std::unique_ptr<T>> retired_;
};

// Stands at the top of every call in which the host's audio thread enters the engine: numbers too small to hear count
// as 0 from there on, and debug lines wait for another thread. May be nested.
class RenderScope {
public:
    RenderScope();
    ~RenderScope();
    RenderScope(const RenderScope&) = delete;
    RenderScope& operator=(const RenderScope&) = delete;
    static bool active();  // on this thread

private:
    unsigned floatingPointMode_;
};

// 0..32767, the same sequence in every run; any thread, no lock.
int engineRand();
