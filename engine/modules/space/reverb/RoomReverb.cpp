#include "engine/modules/space/reverb/RoomReverb.h"

#include <algorithm>
#include <utility>

#include "engine/core/commonTypes.h"
#include "engine/modules/space/lines/CutFilters.h"

namespace Zov::N4 {

using namespace RoomParameter;

namespace {

const kxParameterTypeSquared delayType(0, 250, "%.0f", "ms");
const kxParameterTypeW2RevT timeType;
const kxParameterTypeExp highCrossoverType(2000, 20000, nullptr, "Hz");
const kxParameterTypeExp lowCrossoverType(20, 2000, nullptr, "Hz");

}  // namespace

Table RoomParameter::table(const kxParameterType& roomType, int roomStyle) {
    return {{
        {PreDelay, "PreDelay", 0, 0, "Pre-Delay", &delayType},
        {ERGain, "ERGain", 0, 0.5f, "ER/Tail Mix", &percentType},
        {RoomSize, "RoomSize", 0, 1, "Room Size", &percentType},
        {RTimeMain, "RTimeMain", 0, 0.5f, "Rev Time", &timeType},
        {RTimeHigh, "RTimeHigh", 0, 0.5f, "Rev Time High", &bipolarType},
        {RTFreqHigh, "RTFreqHigh", 0, 0.5f, "Rev Freq High", &highCrossoverType},
        {HighCut, "HighCut", 0, 0.75f, "High Cut", &highCutType},
        {Mix, "Mix", 0, 0.5f, "Mix", &percentType},
        {InWidth, "InWidth", 0, 0.5f, "Input Width", &bipolarType},
        {ERType, "ERType", 0, 0, "ER Type", &roomType, nullptr, roomStyle},
        {ERSpread, "ERSpread", 0, 1, "ER Length", &percentType},
        {ReverbDelay, "ReverbDelay", 0, 0, "Reverb Delay", &delayType},
        {Density, "Density", 0, 1, "Density", &percentType},
        {Ambience, "Ambience", 0, 0, "Ambience", &percentType},
        {RTimeLow, "RTimeLow", 0, 0.5f, "Rev Time Low", &bipolarType},
        {RTFreqLow, "RTFreqLow", 0, 0.5f, "Rev Freq Low", &lowCrossoverType},
        {OutWidth, "OutWidth", 0, 0.5f, "Output Width", &bipolarType},
    }};
}

Width::Width(float amount) {  // by ear
    const float bent = amount - 0.49558f * (amount - amount * amount * amount);
    const float angle = 0.730056f * bent + 0.269944f, gain = 1 - 0.404402f * bent;
    direct = (1 - blendGain(angle) + blendGain(1 - angle)) * gain;
    crossed = (blendGain(angle) - blendGain(1 - angle)) * gain;
}

template <int channelCount>
void RoomReverb<channelCount>::setParameter(int index, float x) {
    if (index >= 0 && index < ParameterCount) isCapped_[index] = false;
    N4Effect::setParameter(index, x);
}

template <int channelCount>
void RoomReverb<channelCount>::patchDisabled() {
    isCapped_.fill(true);
    changed();
}

template <int channelCount>
void RoomReverb<channelCount>::reset() {
    for (WorkBuffer& buffer : work_) buffer.resize(maxBlockSize_);
    for (WorkBuffer& buffer : room_) buffer.resize(maxBlockSize_);
    reflections_.prepare(sampleRate_);
    tank_.prepare(sampleRate_);
    highCuts_ = {};
    isCapped_.fill(false);
    update();
    reflections_.applySettings();
    tank_.applySettings();
}

template <int channelCount>
void RoomReverb<channelCount>::clear() {
    reflections_.clear();
    tank_.clear();
    highCuts_ = {};
}

// The next note, a longer delay or a higher Mix would bring up what is left.
template <int channelCount>
void RoomReverb<channelCount>::rest(int) {
    if (std::exchange(holdsSound_, false)) clear();
}

template <int channelCount>
void RoomReverb<channelCount>::update() {
    const auto squared = [this](int index) { return getParameter(index) * getParameter(index); };
    const auto capped = [this](int index, float cap) {
        return std::min(getParameter(index), isCapped_[index] ? cap : 1);
    };
    const auto frequency = [this](int index) { return realValue(index) * 2 / sampleRate_; };
    reflections_.set({squared(PreDelay), squared(ReverbDelay), getParameter(ERSpread), stepOf(ERType)});
    tank_.set({.density = getParameter(Density),
               .roomSize = getParameter(RoomSize),
               .main = capped(RTimeMain, 0.7f),
               .low = capped(RTimeLow, 0.5f),
               .high = capped(RTimeHigh, 0.5f),
               .ambience = getParameter(Ambience),
               .lowCrossover = frequency(RTFreqLow),
               .highCrossover = frequency(RTFreqHigh)});
    highCut_ = bilinearOnePole(frequency(HighCut));
    reflectionGain_.target = blendGain(getParameter(ERGain));
    tailGain_.target = blendGain(1 - getParameter(ERGain));
    dry_.target = blendGain(getParameter(Mix));
    wet_.target = blendGain(1 - getParameter(Mix));
    outWidth_ = Width(getParameter(OutWidth));
}

template <int channelCount>
void RoomReverb<channelCount>::render(const Block& block) {
    if (block.frames > work_[0].length()) {
        for (int channel = 0; channel < channelCount; ++channel)
            std::fill_n(block.channel(channel), block.frames, 0.0f);
        return;
    }
    Channels work, room;
    for (int channel = 0; channel < channelCount; ++channel) {
        work[channel] = work_[channel].data();
        room[channel] = room_[channel].data();
    }
    feed(block, work);
    const bool hasReflections = reflections_.hasReflections();  // it may switch at the end of the block
    reflections_.process(work.data(), room.data(), block.frames);
    tank_.process(work.data(), block.frames);
    blendAndCut(work, room, hasReflections, block.frames);
    mix(block, work);
    setLongestPath(reflections_.longestPath() + tank_.longestPath());
    listenToTail(block);
    holdsSound_ = true;
}

template <int channelCount>
void RoomReverb<channelCount>::blendAndCut(const Channels& work, const Channels& room, bool hasReflections,
                                           int frames) {
    if (!hasReflections) reflectionGain_.settle();
    const BilinearOnePole highCut = highCut_;
    auto filters = highCuts_;
    for (int i = 0; i < frames; ++i) {
        const float tailGain = tailGain_.next(), reflectionGain = reflectionGain_.next();
#pragma GCC unroll 5
        for (int channel = 0; channel < channelCount; ++channel) {
            float x = tailGain * work[channel][i];
            if (hasReflections) x += reflectionGain * room[channel][i];
            LowPass& filter = filters[channel];
            filter = {x, (x + filter.input) * highCut.lowPassGain + highCut.feedback * filter.output};
            work[channel][i] = filter.output;
        }
    }
    highCuts_ = filters;
}

template class RoomReverb<2>;
template class RoomReverb<5>;

}  // namespace Zov::N4
