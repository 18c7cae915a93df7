#include "synth/ZelkDSP.h"

#include <algorithm>
#include <cmath>

#include "engine/dsp/noteValues.h"
#include "framework/moduleParameterTypes.h"
#include "synth/dataKeys.h"

using namespace Zov::Spectral;

namespace {

bool isOn(float value) {
    return value >= 0.5f;
}

void set(const kxDSP::kxParameter* parameter, float value) {
    if (parameter) parameter->node->setParameter(parameter->index, value);
}

// Parameters of the effects that follow one of the root's, some of them bent.
struct EffectParameter {
    int parameter;
    const char *part, *key;
    float (*bend)(float) = nullptr;
};
constexpr EffectParameter effectParameters[] = {
    {DistMode, "distortion", "Mode"},
    {DistDrive, "distortion", "Drive"},
    {DistHighCut, "distortion", "HighCut"},
    {DistMix, "distortion", "Mix"},
    {ModRate, "chorus", "Rate"},
    {ModRate, "phaser", "Rate"},
    {ModMix, "chorus", "Mix"},
    {ModMix, "phaser", "Mix"},
    {ModDepth, "chorus", "Depth"},
    {ModDepth, "phaser", "Depth", [](float x) { return std::min(1.0f, 10 * x); }},
    {ModDepth, "phaser", "Feedback"},
    {ModType, "phaser", "Model", [](float x) { return x > 0.75f ? 1.0f : 0.34f; }},
    {DelayStereo, "delay", "Mode"},
    {DelaySync, "delay", "Sync"},
    {DelayTime, "delay", "Time"},
    {DelayFeedback, "delay", "Feedback"},
    {DelayLowCut, "delay", "LowCut"},
    {DelayHighCut, "delay", "HighCut"},
    {DelayMix, "delay", "Mix", [](float x) { return x / 2; }},
    {ReverbTime, "reverb", "RTimeMain"},
    {ReverbHighCut, "reverb", "HighCut"},
    {ReverbMix, "reverb", "Mix"},
};

const kxParameterTypeExp phaserRate{0.1f, 10, "%.2f", "Hz"};  // as the phaser reads what it gets

constexpr const char* reverbKeys[] = {"PreDelay",   "RoomSize",    "ERType",    "ERSpread", "InWidth",
                                      "OutWidth",   "ReverbDelay", "Ambience",  "Density",  "RTimeHigh",
                                      "RTFreqHigh", "RTimeLow",    "RTFreqLow", "ERGain"};
constexpr float reverbs[4][std::size(reverbKeys)] = {
    {0.05f, 0.84f, 0.743f, 1, 0.5f, 0.5f, 0, 0.5f, 1, 0.4f, 0.6f, 0.6f, 0.3f, 0.85f},           // Hall
    {0.5f, 1, 0.677f, 1, 0.5f, 0.5f, 0.2f, 0.44f, 1, 0.2f, 0.7f, 0.8f, 0.2f, 0.4f},             // Stadium
    {0.1f, 0.42f, 0.543f, 0.79f, 0.5f, 0.5f, 0.25f, 0.87f, 0.9f, 0.5f, 0.75f, 0.5f, 0, 0.25f},  // Room
    {0, 0.2f, 0.143f, 1, 0.5f, 0.5f, 0, 1, 0.5f, 0.5f, 0.75f, 0.5f, 0, 0.25f},                  // Abstract
};

}  // namespace

ZelkDSP::ZelkDSP(zov::Node* parent, zovPlugin::IDSPParentInterface* host, zovPlugin::IStreamInfoInterface* stream)
    : CFenwrightDSP(parent, host, stream) {
    const auto part = [this](const char* path) { return dynamic_cast<kxDSP*>(zov::findNode(this, path)); };
    synth_ = dynamic_cast<Zelk*>(part("patch/synth"));
    effects_ = dynamic_cast<ZelkFXGroup*>(part("patch/fxGroup"));
    if (!synth_ || !effects_) throw std::runtime_error("the configuration lays out no instrument");

    setParameterTable(parameterRecords().data(), ParameterCount, ParameterCount);
    for (const EffectParameter& effect : effectParameters)
        followers_.push_back(findEffectValue(effect.part, effect.key));
    for (const char* key : reverbKeys) reverbValues_.push_back(findEffectValue("reverb", key));
    set(findEffectValue("distortion", "Stereo"), 1);  // off, it would sum both sides
    for (int i = 0; i < ParameterCount; ++i) forward(i, getParameter(i));
    synth_->setUserTarget(-1);
}

void ZelkDSP::setAssignmentTable(zovPlugin::IAssignmentTable& table) {
    table.append(7, this, MasterVolume);
    table.append(111, this, MorphStatePath);
    table.append(115, this, FreqDistDepth);
}

// Parameters.

float ZelkDSP::getParameter(int index) {
    return index >= firstSynthParameter ? synth_->getParameter(index - firstSynthParameter)
                                        : kxDSP::getParameter(index);
}

const ParameterRecord* ZelkDSP::getParameterInfo(int index) {
    if (index >= firstSynthParameter) return synth_->getParameterInfo(index - firstSynthParameter);
    return index == DelayTime ? &delayTime_ : index == ModRate ? &modRate_ : kxDSP::getParameterInfo(index);
}

float ZelkDSP::valueOffset(int index, bool& valid) {
    valid = index >= 0 && index < ParameterCount;
    return index >= firstSynthParameter ? synth_->valueOffset(index - firstSynthParameter, valid) : 0;
}

int ZelkDSP::childParameterMapping(zovPlugin::IDSPInterface* child, int index) {
    if (child == static_cast<zovPlugin::IDSPInterface*>(synth_) && within(index, 0, synthParameterCount))
        return firstSynthParameter + index;
    if (child == static_cast<zovPlugin::IDSPInterface*>(effects_) && within(index, 0, ZelkFXGroup::ParameterCount))
        return MasterVolume + index;
    return -1;
}

void ZelkDSP::setChildParameter(zovPlugin::IDSPInterface* child, int index, float value) {
    const int own = childParameterMapping(child, index);
    if (own >= 0)
        setParameter(own, value);
    else if (child)
        CFenwrightDSP::setChildParameter(child, index, value);
}

void ZelkDSP::setParameter(int index, float value) {
    if (index < 0 || index >= ParameterCount || !std::isfinite(value)) return;
    value = std::clamp(value, 0.0f, 1.0f);
    const bool moved = value != getParameter(index);
    forward(index, value);
    kxDSP::setParameter(index, value);

    if (synth_->engine().userTarget() < 0 && onOwnThread() && synth_->assigning() && isBlended(index) &&
        getParameterInfo(index)->type->getStepCount() == 0) {
        synth_->setUserTarget(index);
        stateChanged();
    }
    switch (index) {
        case ModLfoSync:
        case ModLfo2Sync:
        case ModLfo3Sync:
        case AutoMorphSync:
        case DelaySync:
        case ModType:
            if (onOwnThread()) refreshTypes();
            break;
        case MorphStatePath:
            if (moved && !loading_) {
                const RtPublished<const MorphBlock>::Reader block(published_);
                if (block->segmentCount() > 0 && followPath(*block, value)) blendMorph();
            }
            break;
        case MorphStateX:
        case MorphStateY:
            if (moved && !loading_) blendMorph();
            break;
        case AutoMorphOn:
        case MorphEditGrid:
        case AutoMorphTimeMode: morphMoved_ = true; break;
        default: break;
    }
}

void ZelkDSP::forward(int index, float value) {
    if (index >= firstSynthParameter) return synth_->setParameter(index - firstSynthParameter, value);
    if (index == MasterTune) synth_->engine().setParameter(MasterTune, value);
    if (within(index, MasterVolume, ZelkFXGroup::ParameterCount)) effects_->setParameter(index - MasterVolume, value);
    if (index == ReverbMode) {
        const int preset = getParameterInfo(ReverbMode)->type->stepOf(value);
        for (std::size_t i = 0; i < reverbValues_.size(); ++i) set(reverbValues_[i], reverbs[preset][i]);
    }
    for (std::size_t i = 0; i < followers_.size(); ++i)
        if (const EffectParameter& effect = effectParameters[i]; effect.parameter == index)
            set(followers_[i], effect.bend ? effect.bend(value) : value);
}

const kxDSP::kxParameter* ZelkDSP::findEffectValue(const std::string& part, const char* key) {
    zov::Node* effect = zov::findNode(this, "patch/" + part);
    if (!effect) return nullptr;
    const auto* found = dynamic_cast<kxParameter*>(effect->getAttribute(key));
    if (!found) throw std::runtime_error("the " + part + " has no parameter " + key);
    return found;
}

void ZelkDSP::reportChange(int index) {
    const float value = getParameter(index);
    report(kxObserver::ParameterSet, index, value);
    report(kxObserver::ParameterChanged, index, value);
}

// Not before the first poll or switch: a host counts a parameter's steps once, and those that can be continuous have to
// start so.
void ZelkDSP::refreshTypes() {
    for (const int parameter : synth_->refreshTypes()) reportChange(parameter);
    const auto choose = [this](ParameterRecord& record, int parameter, const kxParameterType* other) {
        const kxParameterType* type = other ? other : parameterRecords()[parameter].type;
        if (std::exchange(record.type, type) != type) reportChange(parameter);
    };
    choose(delayTime_, DelayTime, isOn(getParameter(DelaySync)) ? &delayNoteValues.type : nullptr);
    choose(modRate_, ModRate, getParameter(ModType) >= 0.25f ? &phaserRate : nullptr);
}

void ZelkDSP::reportOffsets() {
    for (int i = firstSynthParameter; i < ParameterCount; ++i) {
        bool valid = false;
        const float offset = valueOffset(i, valid);
        if (std::abs(offset - shownOffsets_[i]) < 1e-4f) continue;
        shownOffsets_[i] = offset;
        report(kxObserver::ParameterSet, i, getParameter(i));
        if (within(i, Env1Attack, Env4Slope2 - Env1Attack + 1))
            synth_->report(kxObserver::DataChanged, ZelkData::EnvelopeOffset + std::min((i - Env1Attack) / 5, 3));
    }
}

// Morph.

void ZelkDSP::blendMorph(bool tellHost) {
    morphMoved_ = true;
    const RtPublished<const MorphBlock>::Reader block(published_);
    const auto values = block->blend({getParameter(MorphStateX), getParameter(MorphStateY)});
    if (!values) return;
    for (int i = 0; i < morphValueCount; ++i) {
        if (!isOn(getParameter(morphSwitches[i]))) continue;
        setParameter(morphParameters[i], (*values)[i]);
        if (tellHost) report(kxObserver::ParameterChanged, morphParameters[i], (*values)[i]);
    }
}

bool ZelkDSP::followPath(const MorphBlock& block, float position) {
    const bool envelope = isOn(getParameter(AutoMorphTimeMode));
    const MorphPoint point = envelope ? block.pointAbove(position) : block.pointOnPath(position);
    if (point.x == getParameter(MorphStateX) && point.y == getParameter(MorphStateY)) return false;
    for (const auto& [index, value] : {std::pair(MorphStateX, point.x), std::pair(MorphStateY, point.y)}) {
        forward(index, value);
        kxDSP::setParameter(index, value);
    }
    return true;
}

void ZelkDSP::travel(int frames) {
    const RtPublished<const MorphBlock>::Reader block(published_);   // before it asks for values: a preset waits for it
    if (!isOn(getParameter(AutoMorphOn))) return travel_.restart();  // a journey that went only once can start again
    if (loading_ || block->segmentCount() == 0) return;
    const float speed = getParameter(AutoMorphSpeed);
    const double paths = isOn(getParameter(AutoMorphSync))
                             ? stream_->quarterNotesPerSample() / morphPathLengths[morphSpeedSynced.stepOf(speed)]
                             : morphSpeedFree.realValue(speed) / stream_->sampleRate();
    const int loop = getParameterInfo(AutoMorphMode)->type->stepOf(getParameter(AutoMorphMode));
    if (followPath(*block, travel_.advance(static_cast<float>(paths * frames), loop, *block))) blendMorph(false);
}

// Sound.

bool ZelkDSP::midiIn(MidiEvent& event) {
    const int type = event.status & 0xF0;
    if (type == MidiEvent::NoteOn && event.data2 > 0) {
        const int retrigger = getParameterInfo(AutoMorphRetrigger)->type->stepOf(getParameter(AutoMorphRetrigger));
        if (retrigger == 2 || (retrigger == 1 && enginePatch()->heldNotes().count() == 0)) travel_.restart();
    }
    if (isController(event, MidiController::ModWheel) && isOn(getParameter(ModWheelToMorph)))
        setParameter(MorphStatePath, static_cast<float>(event.data2) / 127);
    if (type == MidiEvent::PitchBend) wheel_ = static_cast<float>(event.data2 << 7 | event.data1) / 16383;
    if (isController(event, MidiController::ResetControllers)) wheel_ = 0.5f;
    return CFenwrightDSP::midiIn(event);
}

void ZelkDSP::process(float* const* in, float* const* out, int frames, int& flags, int offset) {
    travel(frames);
    CFenwrightDSP::process(in, out, frames, flags, offset);
}

void ZelkDSP::pollObserver() {
    refreshTypes();
    if (morphMoved_.exchange(false)) report(kxObserver::DataChanged, ZelkRootData::MorphChanged);
    published_.reclaim();
    reportOffsets();
    CFenwrightDSP::pollObserver();
}
