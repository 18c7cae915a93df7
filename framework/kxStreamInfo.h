// Stream and transport: filled by the host binding, read by every DSP node.
#pragma once

#include "framework/interfaces.h"
#include "framework/realtime.h"

// Positions and lengths are in quarter notes. What no song has is ignored: rates outside 1,000 to 1,000,000 Hz,
// tempos and a meter's numbers that aren't above 0, tempos above 10,000, a meter's numbers above 1,000.
class kxStreamInfo : public zov::CInterfaceComponent, public zovPlugin::IStreamInfoInterface {
public:
    kxStreamInfo() { setId(zov::InterfaceId::StreamInfo); }

    float sampleRate() const { return sampleRate_; }
    int maxBlockSize() const { return maxBlockSize_; }
    int outputChannelCount() const { return outputChannelCount_; }  // main outputs
    int totalChannelCount() const { return totalChannelCount_; }    // main and auxiliary outputs
    double tempo() const { return tempo_; }                         // quarter notes a minute
    double quarterNotesPerSample() const { return quarterNotesPerSample_; }
    double samplesPerQuarterNote() const { return 1 / quarterNotesPerSample_; }
    double position() const { return position_; }
    double positionOffset() const { return positionOffset_; }  // bars and LFOs count from here
    double quarterNotesPerBar() const { return quarterNotesPerBar_; }
    bool playing() const { return playing_; }

    void setSampleRate(float rate);
    void setMaxBlockSize(int frames) { maxBlockSize_ = frames; }
    void setOutputChannelCount(int count) { outputChannelCount_ = count; }
    void setTotalChannelCount(int count) { totalChannelCount_ = count; }
    bool setTempo(double tempo);  // whether it changed
    void setPosition(double position) { position_ = position; }
    void setPositionOffset(double offset) { positionOffset_ = offset; }
    void setQuarterNotesPerBar(double length) { quarterNotesPerBar_ = length; }
    void setMeter(int numerator, int denominator);
    void setPlaying(bool playing) { playing_ = playing; }
    double advance(int frames) {  // the new position
        position_ = position_ + frames * quarterNotesPerSample_;
        return position_;
    }

private:
    void updateQuarterNotesPerSample() { quarterNotesPerSample_ = tempo_ / 60 / sampleRate_; }

    Relaxed<float> sampleRate_ = 44100.0f;
    Relaxed<int> maxBlockSize_ = 8192;
    Relaxed<int> outputChannelCount_ = 2;
    Relaxed<int> totalChannelCount_ = 2;
    Relaxed<double> tempo_ = 120.0;
    Relaxed<double> quarterNotesPerSample_ = 120.0 / 60 / 44100;
    Relaxed<double> position_ = 0.0;
    Relaxed<double> positionOffset_ = 0.0;
    Relaxed<double> quarterNotesPerBar_ = 4.0;
    Relaxed<bool> playing_ = false;
};
