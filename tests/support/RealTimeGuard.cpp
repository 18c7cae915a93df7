#include "tests/support/RealTimeGuard.h"

#include <dlfcn.h>
#include <execinfo.h>
#include <gtest/gtest.h>
#include <pthread.h>
#include <semaphore.h>

#include <cerrno>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <sstream>
#include <string_view>

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
#define SANITIZED
// From the sanitizers' allocator_interface.h, which Debian's compiler lacks.
extern "C" int __sanitizer_install_malloc_and_free_hooks(void (*allocated)(const volatile void*, size_t),
                                                         void (*freed)(const volatile void*));
#endif

namespace {

struct Watch {
    bool on;
    int faults;
    const char* first;  // what happened first, and where
    void* stack[24];
    int depth;
};
thread_local constinit Watch watch{};

void notice(const char* what) {
    if (!watch.on) return;
    if (watch.faults++ > 0) return;
    watch.on = false;  // taking the stack may allocate itself
    watch.first = what;
    watch.depth = backtrace(watch.stack, std::size(watch.stack));
    watch.on = true;
}

// The part of the stack that lies in this program's own code, as functions with file and line.
std::string describeStack() {
    Dl_info self{};
    dladdr(reinterpret_cast<void*>(&notice), &self);
    std::ostringstream command;
    command << "addr2line -Cfpie '" << self.dli_fname << "'" << std::hex;
    for (int i = 0; i < watch.depth; ++i) {
        Dl_info info{};
        if (!dladdr(watch.stack[i], &info) || info.dli_fbase != self.dli_fbase) continue;
        // One byte back, into the call that the address returns to.
        command << " 0x"
                << reinterpret_cast<std::uintptr_t>(watch.stack[i]) - reinterpret_cast<std::uintptr_t>(self.dli_fbase) -
                       1;
    }
    std::string text;
    if (FILE* pipe = popen(command.str().c_str(), "r")) {
        for (char line[1024]; std::fgets(line, sizeof line, pipe);) {
            const std::string_view frame = line;
            const auto in = [&](const char* place) { return frame.find(place) != frame.npos; };
            if (!in("??:") && !in(" at /usr/") && !in("tests/support/RealTimeGuard.cpp")) text += frame;
        }
        pclose(pipe);
    }
    return text;
}

}  // namespace

RealTimeGuard::RealTimeGuard() {
#ifdef SANITIZED
    [[maybe_unused]] static const int installed = __sanitizer_install_malloc_and_free_hooks(
        [](const volatile void*, size_t) { notice("allocated"); }, [](const volatile void*) { notice("freed"); });
#endif
    void* frame;
    backtrace(&frame, 1);  // loads the unwinder, which allocates
    watch = {};
    watch.on = true;
}

RealTimeGuard::~RealTimeGuard() {
    watch.on = false;
    if (watch.faults == 0) return;
    ADD_FAILURE() << "Real-time code allocated, freed or locked " << watch.faults << " times. It first " << watch.first
                  << " here:\n"
                  << describeStack();
}

#ifndef SANITIZED

// These stand in for the C library's functions in the whole test program, its shared libraries included.
extern "C" {
#pragma GCC visibility push(default)

void* __libc_malloc(size_t);
void* __libc_calloc(size_t, size_t);
void* __libc_realloc(void*, size_t);
void* __libc_memalign(size_t, size_t);
void __libc_free(void*);

void* malloc(size_t size) {
    notice("allocated");
    return __libc_malloc(size);
}

void* calloc(size_t count, size_t size) {
    notice("allocated");
    return __libc_calloc(count, size);
}

void* realloc(void* block, size_t size) {
    notice("allocated");
    return __libc_realloc(block, size);
}

void* memalign(size_t alignment, size_t size) {
    notice("allocated");
    return __libc_memalign(alignment, size);
}

void* aligned_alloc(size_t alignment, size_t size) {
    return memalign(alignment, size);
}

int posix_memalign(void** block, size_t alignment, size_t size) {
    void* made = memalign(alignment, size);
    if (!made) return ENOMEM;
    *block = made;
    return 0;
}

void free(void* block) {
    if (block) notice("freed");
    __libc_free(block);
}

// Trying a lock is allowed: it doesn't wait.
#define NOTICE_LOCK(function, Lock)                                                      \
    int function(Lock* lock) {                                                           \
        static decltype(&function) real;                                                 \
        if (!real) real = reinterpret_cast<decltype(real)>(dlsym(RTLD_NEXT, #function)); \
        notice("locked");                                                                \
        return real(lock);                                                               \
    }
NOTICE_LOCK(pthread_mutex_lock, pthread_mutex_t)
NOTICE_LOCK(pthread_rwlock_rdlock, pthread_rwlock_t)
NOTICE_LOCK(pthread_rwlock_wrlock, pthread_rwlock_t)
NOTICE_LOCK(sem_wait, sem_t)

#pragma GCC visibility pop
}

#endif
