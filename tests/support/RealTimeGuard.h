#pragma once

#include <string>

// Fails the test when the thread that made it allocates, frees or locks before its scope ends, and says where it
// happened first.
//
//     {
//         RealTimeGuard guard;
//         effect.process(in, out, frames, flags, 0);
//     }
//
// Expectations of GoogleTest allocate when they fail: keep them outside. Under the address and thread sanitizers
// only allocating and freeing are noticed.
class RealTimeGuard {
public:
    RealTimeGuard();
    ~RealTimeGuard();
    RealTimeGuard(const RealTimeGuard&) = delete;
    RealTimeGuard& operator=(const RealTimeGuard&) = delete;
};
