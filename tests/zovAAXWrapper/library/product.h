// What tests of the whole instrument share.
#pragma once

#include <gtest/gtest.h>

#include <memory>

#include "host/Instance.h"

extern "C" const aax::Module zelkModule;

class Product : public testing::Test {
protected:
    std::unique_ptr<Instance> start(const char* variant = "Zelk", float sampleRate = 44100) const {
        return std::make_unique<Instance>(module, *module.variant(variant), sampleRate);
    }
    const Module module{zelkModule};
};
