// Jumps of a waveform without their aliasing.
#pragma once

#include "engine/dsp/ImpulseBuffer.h"

// A windowed sinc: a jump arrives eight frames late, and with 0.975 of its height.
extern const ImpulseTable<16> bandLimitedImpulseTable;

// The owner enters each jump and integrates what it reads.
class BandLimitedSteps : public ImpulseBuffer<float, 16> {
public:
    void add(float fraction, float height) { ImpulseBuffer::add(bandLimitedImpulseTable, fraction, height); }
};
