// The keyed data of the DSP root.
#include <algorithm>
#include <cmath>

#include "framework/keyedData.h"
#include "synth/StateBlock.h"
#include "synth/ZelkDSP.h"
#include "synth/dataKeys.h"

using namespace Zov::Spectral;
using namespace ZelkRootData;

namespace {

constexpr std::int32_t zero = 0;

struct PathPoint {
    float index, x, y;  // the index arrives a little too high, so that it can be cut off
};
struct SegmentSpeed {
    float index, speed;  // -1..1
};

int indexOf(float sent) {
    return sent >= 0 && sent < 1000 ? static_cast<int>(sent) : -1;
}

}  // namespace

bool ZelkDSP::setData(int key, const void* bytes, int length) {
    if (within(key, LoadWave, Zelk::waveSlots)) {
        const bool loaded = synth_->loadWave(key - LoadWave, textOf(bytes, length));
        if (loaded) stateChanged();
        return loaded;
    }
    if (within(key, SetShaper, slotCount)) return setShaper(key - SetShaper, textOf(bytes, length));

    switch (key) {
        case DataKey::State:
        case DataKey::AlternativeState:
        case DataKey::CheckedState:
        case fourCharCode("sett"): return readState(bytes, length);
        case DataKey::StateWithMidi:
        case DataKey::HostPath:
        case DataKey::SessionOpened:
        case AnnounceRandomize:
        case PresetFollows: return true;  // nothing to do
        case fourCharCode("prst"):
            synth_->setPresetPath(textOf(bytes, length));
            presetChanged();
            return true;
        case DataKey::PresetLoaded: presetChanged(); return true;
        case PresetPath: {
            const std::string before = synth_->presetPath();
            synth_->setPresetPath(textOf(bytes, length));
            report(kxObserver::DataChanged, PresetPath);
            if (synth_->presetPath() != before) stateChanged();
            return true;
        }
        case ApplyMacros: applyMacros(); return true;
        case DebugText: return synth_->setData(ZelkData::DebugText, bytes, length);
        case Preview: return preview(bytes, length);
        case Loading: {
            const auto flag = exactValueOf<char>(bytes, length);
            if (!flag) return false;
            const bool ended = loading_.exchange(*flag != 0) && !*flag;
            if (ended) refreshAll();
            return true;
        }
        case ReportItem: {
            const auto item = exactValueOf<std::int32_t>(bytes, length);
            // The synth part answers for everything from 1000 on.
            if (item) (*item >= 1000 ? static_cast<kxDSP*>(synth_) : this)->report(kxObserver::DataChanged, *item);
            return item.has_value();
        }
        case Randomize: randomize(); return true;
        case ToggleWheelToMorph:
            setParameter(ModWheelToMorph, getParameter(ModWheelToMorph) < 0.5f ? 1.0f : 0.0f);
            reportChange(ModWheelToMorph);
            stateChanged();
            return true;
        case ToggleAssigning:
            if (!synth_->assigning()) synth_->setUserTarget(-1);
            synth_->setAssigning(!synth_->assigning());
            stateChanged();
            return true;
        case ReleaseUserTarget:
            synth_->setUserTarget(-1);
            stateChanged();
            return true;
        case ClearFirstWave:
        case ClearSecondWave:
            synth_->setWave(1 + key - ClearFirstWave, nullptr, "");
            stateChanged();
            return true;
        case RenameWavePaths:
            for (int slot = 0; slot < Zelk::waveSlots; ++slot)
                if (synth_->wavePath(slot).size() > 1) synth_->setWavePath(slot, textOf(bytes, length));
            return true;
        case ReleaseEqualValues: releaseEqualValues(); return true;
        default: return setMorphData(key, bytes, length) || CFenwrightDSP::setData(key, bytes, length);
    }
}

bool ZelkDSP::setMorphData(int key, const void* bytes, int length) {
    switch (key) {
        case StoreCorner:
        case ClearCorner: {
            const auto corner = exactValueOf<std::int32_t>(bytes, length);
            return corner && setMorphCorner(*corner, key == StoreCorner);
        }
        case MorphBlockData: {
            const auto block = exactValueOf<MorphBlock>(bytes, length);
            if (!block) return false;
            morph_ = *block;
            morph_.repair();
            for (int corner = 0; corner < cornerCount; ++corner) report(kxObserver::DataChanged, CornerStored + corner);
            editMorph(true);
            if (!loading_) blendMorph();
            return true;
        }
        case AppendPoint: {
            const auto point = exactValueOf<MorphPoint>(bytes, length);
            return editMorph(point && morph_.insertPoint(morph_.pointCount, *point));
        }
        case InsertPoint: {
            const auto point = exactValueOf<PathPoint>(bytes, length);
            return editMorph(point && morph_.insertPoint(indexOf(point->index), {point->x, point->y}));
        }
        case MovePoint: {
            const auto point = exactValueOf<PathPoint>(bytes, length);
            return editMorph(point && morph_.movePoint(indexOf(point->index), {point->x, point->y}));
        }
        case RemovePoint: {
            const auto index = exactValueOf<std::int32_t>(bytes, length);
            return editMorph(index && morph_.removePoint(*index));
        }
        case SetSegmentSpeed: {
            const auto speed = exactValueOf<SegmentSpeed>(bytes, length);
            return editMorph(speed && morph_.setSpeed(indexOf(speed->index), (speed->speed + 1) / 2));
        }
        case ClearPath:
            morph_.pointCount = 0;
            morph_.measure();
            return editMorph(true);
        default: return false;
    }
}

const void* ZelkDSP::getData(int key, int& length) {
    const auto number = [&](std::int32_t value) { return answers_.copy(key, value, length); };
    if (within(key, ShaperName, slotCount)) return synth_->getData(ZelkData::ShaperName + key - ShaperName, length);
    if (within(key, CornerStored, cornerCount)) return number(morph_.marks[key - CornerStored]);
    switch (key) {
        case DataKey::State:
        case fourCharCode("sett"): return writeState(length);
        case fourCharCode("prst"):
        case PresetPath: return synth_->getData(ZelkData::PresetPath, length);
        case DataKey::PresetGeneration:
        case DataKey::Latency: return answer(zero, length);
        case DataKey::PitchWheel: return answers_.copy<float>(key, wheel_, length);
        case WaveShaperSlot: return number(synth_->slotOf("Wave"));
        case DoubleWaveShaperSlot: return number(synth_->slotOf("Double Wave"));
        case FirstWavePath: return synth_->getData(ZelkData::WavePath, length);
        case SecondWavePath:
        case ThirdWavePath: return synth_->getData(ZelkData::WavePath + 1 + key - SecondWavePath, length);
        case Limiting: return number(effects_->limiting());
        case MorphRunning: return answers_.copy(key, getParameter(AutoMorphOn) >= 0.5f, length);
        case MorphView:
        case MorphBlockData: return answer(morph_, length);
        case ZelkRootData::MorphSegments: return answer(segments_, length);
        case MorphSpeeds: return answer(morph_.speeds, length);
        case MorphPosition:
            return answers_.copy(key, MorphPoint{getParameter(MorphStateX), getParameter(MorphStateY)}, length);
        default: return CFenwrightDSP::getData(key, length);
    }
}

// Morph.

bool ZelkDSP::editMorph(bool changed) {
    if (!changed) return false;
    segments_ = Zov::Spectral::MorphSegments(morph_);
    published_.publish(std::make_unique<const MorphBlock>(morph_));
    report(kxObserver::DataChanged, MorphChanged);
    stateChanged();
    return true;
}

bool ZelkDSP::setMorphCorner(int corner, bool stored) {
    if (!within(corner, 0, cornerCount)) return false;
    if (stored)
        for (int i = 0; i < morphValueCount; ++i) morph_.corners[corner][i] = getParameter(morphParameters[i]);
    morph_.marks[corner] = stored;
    morph_.repair();
    report(kxObserver::DataChanged, CornerStored + corner);
    return editMorph(true);
}

void ZelkDSP::releaseEqualValues() {
    int marked[cornerCount], count = 0;
    for (int corner = 0; corner < cornerCount; ++corner)
        if (morph_.marks[corner]) marked[count++] = corner;
    for (int i = 0; i < morphValueCount; ++i) {
        const bool equal = std::all_of(marked, marked + count, [&](int corner) {
            return morph_.corners[corner][i] == morph_.corners[marked[0]][i];
        });
        if (!equal && count > 1) continue;
        setParameter(morphSwitches[i], 0);
        reportChange(morphSwitches[i]);
    }
    stateChanged();
}

// Shapers, files and presets.

bool ZelkDSP::setShaper(int slot, const std::string& name) {
    if (!synth_->setShaper(slot, name)) return false;
    for (int i = 0; i < 5; ++i) reportChange(slotParameter(slot, i));
    stateChanged();
    return true;
}

bool ZelkDSP::preview(const void* path, int length) {
    auto* player = dynamic_cast<kxDSP*>(zov::findNode(this, "patch/preview"));
    if (!player) return false;
    constexpr int playFile = 6;
    if (path && length > 0) return player->setData(playFile, path, length);
    player->setParameter(0, 0);  // stop
    return true;
}

void ZelkDSP::presetChanged() {
    report(kxObserver::DataChanged, PresetPath);
    if (presetLoaded) presetLoaded(synth_->presetName().c_str());
}

void ZelkDSP::stateChanged() {
    if (host() && !loading_) host()->setChildParameter(nullptr, -1, 0);
}

void ZelkDSP::refreshAll() {
    for (int i = 0; i < ParameterCount; ++i) report(kxObserver::ParameterSet, i, getParameter(i));
    synth_->reportAll();
    for (const int key :
         {PresetPath + 0, CornerStored + 0, CornerStored + 1, CornerStored + 2, CornerStored + 3, MorphChanged + 0})
        report(kxObserver::DataChanged, key);
}

const void* ZelkDSP::writeState(int& length) {
    StateBlock block;
    for (int slot = 0; slot < slotCount; ++slot) {
        const Shaper* kind = synth_->shaper(slot);
        block.shapers[slot] = kind ? kind->name : "None";
    }
    for (int i = 0; i < ParameterCount; ++i) block.values[i] = getParameter(i);
    block.morph = morph_;
    block.preGain = synth_->engine().preGain();
    block.userTarget = synth_->engine().userTarget();
    block.presetPath = synth_->presetPath();
    for (int slot = 0; slot < Zelk::waveSlots; ++slot) block.wavePaths[slot] = synth_->wavePath(slot);
    block.waves = synth_->engine().waves();
    state_ = block.write();
    report(kxObserver::DataChanged, StateRead);
    return answer(state_, length);
}

bool ZelkDSP::readState(const void* bytes, int length) {
    const auto block = StateBlock::read(bytesOf(bytes, length));
    if (!block) return false;

    const bool wasLoading = loading_.exchange(true);  // the stored values are the sound: no morph changes them
    // Nor does one that has begun: it ends first, and who begins meanwhile finds nothing to follow.
    published_.publish(std::make_unique<const MorphBlock>());
    published_.awaitReaders();
    synth_->engine().startLoading();
    // A shaper that may stand only once has to leave its old slot first. The others go straight over to the new ones.
    for (const char* name : {"Wave", "Double Wave"}) synth_->setShaper(synth_->slotOf(name), "None");
    for (int slot = 0; slot < slotCount; ++slot) synth_->setShaper(slot, block->shapers[slot]);
    for (int i = 0; i < ParameterCount; ++i) setParameter(i, block->values[i]);
    synth_->engine().setPreGain(block->preGain);
    synth_->setUserTarget(block->userTarget);
    // Voices read new files at once, and their displays take time: nothing may stand between the files and the end.
    synth_->engine().setWaves(std::make_unique<const WaveFiles>(block->waves));
    synth_->engine().endLoading();
    for (int slot = 0; slot < Zelk::waveSlots; ++slot)
        synth_->setWave(slot, block->waves[slot], block->wavePaths[slot]);
    synth_->setPresetPath(block->presetPath);
    morph_ = block->morph;
    editMorph(true);
    loading_ = wasLoading;
    refreshAll();
    return true;
}
