// A controller that drives a parameter.
#pragma once

#include <memory>

#include "framework/realtime.h"

namespace Zov::N4 {

// Owns the rest of its list.
struct N4Assignment {
    virtual ~N4Assignment() {
        while (next) next = std::move(next->next);  // one by one, however long the list
    }

    std::unique_ptr<N4Assignment> next;
    int active = 1;
    const void* source = nullptr;
    int parameterIndex = 0;
    float minimum = 0, maximum = 1;
    Relaxed<float> sourceValue = 0.5f;  // 0..1
    int mode = 0;

    float target(float value) const { return minimum + (maximum - minimum) * value; }
};

}  // namespace Zov::N4
