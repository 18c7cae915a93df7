// A modelled electric piano: a soft tine that barks when it is hit hard, with bell, hammer noise and tremolo.
#include "engine/core/N4Instrument.h"
#include "engine/core/N4PatchContext.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/noteValues.h"
#include "engine/modules/instruments/piano/ElectricPianoVoice.h"
#include "engine/modules/instruments/randomizers/AbstractRandomizerModel.h"
#include "engine/modules/motion/VintageTremolo.h"
#include "framework/keyedData.h"
#include "framework/text.h"

namespace Zov::N4 {
namespace {

using namespace Piano;

class kxParameterAttack : public kxParameterTypePercent {
public:
    std::string getValueText(float x) const override {
        return formatNumber(x > 0.5f ? "%.0f%% Soft" : "%.0f%% Hard", 200 * std::abs(x - 0.5f));
    }
    std::string getUnitText(float) const override { return ""; }
};

class kxParameterPUMix : public kxParameterTypePercent {
public:
    std::string getValueText(float x) const override {
        if (x < 0.02f) return "El-Static";
        if (x >= 0.99f) return "El-Magnetic";
        return formatNumber(x < 0.5f ? "%.0f%% El-Sta." : "%.0f%% El-Mag.", 200 * std::abs(x - 0.5f));
    }
    std::string getUnitText(float) const override { return ""; }
};

const kxParameterAttack attackType;
const kxParameterPUMix pickupType;
const kxParameterTypeFloat heightType{0, 5, "%.1f", "mm"}, distanceType{0.1f, 10, "%.1f", "mm"};
const kxParameterTypeExp decayType{0.1f, 20, nullptr, "s"}, peakType{0.003f, 0.05f, nullptr, "s"};
const kxParameterTypeExp releaseType{0.1f, 5, nullptr, "s"}, bellDecayType{0.1f, 7, nullptr, "s"};
const kxParameterTypeExp noiseDecayType{0.1f, 3, nullptr, "s"}, noiseType{200, 16000, nullptr, "Hz"};
const kxParameterTypeExp rateType{0.25f, 13, "%.2f", "Hz"};
const kxParameterTypedB mixType{-100, 6, "%+.1f", "dB"};
const kxParameterTypeInt intervalType{0, 60, "%d", "semi"}, noiseAttackType{1, 49, "%d", "ms"};
const kxParameterTypeInt voicesType{1, 47, "%d", "Voices"};
const kxParameterTypeString tremoloModeType{"Trem|Pan"};

const ParameterRecord parameters[] = {
    {PickupOn, "PickupOn", 0, 1, "Pickup On", &onOffType},
    {PickupType, "PickupType", 0, 0, "Pickup Type", &pickupType, "Electromagnetic / electrostatic mix"},
    {PickupHeight, "PickupHeight", 0, 1, "Pickup Height", &heightType, "Even/odd harmonics"},
    {PickupDistance, "PickupDistance", 0, 0.5f, "Pickup Distance", &distanceType, "Brightness"},
    {PickupKeytrack, "PickupKeytrack", 0, 0.5f, "Pickup Keytrack", &percentType, "Brightness across keyboard"},
    {VeloToLevel, "VeloToLevel", 0, 0.3f, "Velocity To Level", &percentType},
    {VeloToCharacter, "VeloToCharacter", 0, 1, "Velocity To Character", &percentType},
    {Decay, "Decay", 0, 0.5f, "Decay", &decayType, "Decay time"},
    {DecayKeytrack, "DecayKeytrack", 0, 0.5f, "Decay Keytrack", &percentType, "Decay time across keyboard"},
    {Attack, "Attack", 0, 0.5f, "Attack", &attackType, "Soft/Hard attack"},
    {AttackMode, "AttackMode", 0, 0.1f, "Peak Length", &peakType, "Peak Length"},
    {AttackVelo, "AttackVelo", 0, 0, "Velocity To Attack", &percentType, "Velocity to attacke"},
    {Release, "Release", 0, 0.1f, "Release", &releaseType, "Length of release"},
    {BellOn, "BellOn", 0, 1, "Bell On", &onOffType},
    {BellMix, "BellMix", 0, 0, "Bell Mix", &mixType},
    {BellPUMix, "BellPUMix", 0, 0, "Bell Dry/Pickup", &bipolarType},
    {BellKeytrack, "BellKeytrack", 0, 0.5f, "Bell Keytracking", &bipolarType},
    {BellDecay, "BellDecay", 0, 0.2f, "Bell Decay", &bellDecayType},
    {BellTune, "BellTune", 0, 0.5f, "Bell Tuning", &intervalType},
    {BellKey2Tune, "BellKey2Tune", 0, 1, "Bell Tune Keytracking", &percentType},
    {NoiseOn, "NoiseOn", 0, 1, "Noise On", &onOffType},
    {NoiseMix, "NoiseMix", 0, 0, "Noise Mix", &mixType},
    {NoiseDecay, "NoiseDecay", 0, 0.5f, "Noise Decay", &noiseDecayType},
    {NoiseFreq, "NoiseFreq", 0, 0.8f, "Noise Frequency", &noiseType},
    {NoiseRand, "NoiseRand", 0, 0, "Noise Random", &percentType},
    {NoiseFreqKeytrack, "NoiseFreqKeytrack", 0, 0.5f, "Noise Frequency Keytrack", &percentType},
    {NoiseAttack, "NoiseAttack", 0, 1, "Noise Attack", &noiseAttackType},
    {TremoloOn, "TremoloOn", 0, 1, "Tremolo On", &onOffType},
    {TremoloDepth, "TremoloDepth", 0, 0, "Tremolo Depth", &percentType},
    {TremoloSync, "TremoloSync", 0, 1, "Tremolo Sync", &onOffType},
    {TremoloRate, "TremoloRate", 0, 0.78f, "Tremolo Rate", &rateType},
    {TremoloMode, "TremoloMode", 0, 1, "Tremolo Mode", &tremoloModeType},
    {Polyphony, "Polyphony", 0, 0.25f, "Polyphony", &voicesType},
};
const ParameterRecord syncedRate = {TremoloRate, "TremoloRate", 0, 0.78f, "Tremolo Rate", &lfoNoteValues.type};

class ElectricPianoRandomizer final : public AbstractRandomizerModel {
public:
    ElectricPianoRandomizer(kxDSP& module, kxDSP* owner)
        : AbstractRandomizerModel(module, owner,
                                  {{"Pickup/Model", PickupOn, VeloToCharacter},
                                   {"Shape", Decay, Release},
                                   {"Bell", BellOn, BellKey2Tune},
                                   {"Noise", NoiseOn, NoiseAttack},
                                   {"Tremolo", TremoloOn, TremoloMode}}) {}

private:
    float drawWeight() override {
        bellInOctaves_ = noise_.unit() > 0.7f;
        return AbstractRandomizerModel::drawWeight();
    }

    float newValue(int index, float old, float drawn) override {
        const float blended = blend(old, drawn);
        switch (index) {
            case PickupOn: return blended <= 0.93f;
            case BellOn:
            case NoiseOn:
            case TremoloOn: return 1;
            case BellTune: return bellInOctaves_ ? std::round(5 * blended) / 5 : blended;
            case BellKey2Tune: return bellInOctaves_ ? 1 : blended;
            case NoiseMix:
            case NoiseDecay:
            case NoiseAttack: return blended > 0.5f ? blended * blended : blended;
            case TremoloSync:
            case TremoloMode: return blended > 0.5f;
            case Polyphony: return old;
            default: return blended;
        }
    }

    bool bellInOctaves_ = false;
};

class ElectricPianoModel final : public N4Instrument, public N4Voices<ElectricPianoVoice> {
public:
    ElectricPianoModel(kxDSP* owner, kxStreamInfo* stream)
        : N4Instrument(owner, stream, parameters),
          N4Voices(voicePool(owner)),
          tremolo_(this, stream),
          randomizer_(*this, owner) {}

    bool prepare(kxStreamInfo* stream) override {
        N4Instrument::prepare(stream);
        return tremolo_.prepare(stream);  // after it has been told its values
    }

    void setParameter(int index, float x) override {
        kxDSP::setParameter(index, x);
        if (index == TremoloSync) reportAgain(TremoloRate);
        randomizer_.resetSnapshot();
    }

    const ParameterRecord* getParameterInfo(int index) override {
        return index == TremoloRate && switchedOn(TremoloSync) ? &syncedRate : kxDSP::getParameterInfo(index);
    }

    const void* getData(int key, int& length) override {
        static constexpr std::int32_t layout[] = {2, 2, 1, 1, 5};
        switch (key) {
            case DataKey::ActivityLayout: return answer(layout, length);
            case DataKey::Activity: return answers_.copy(key, static_cast<std::int32_t>(16 * activity_ + 0.5f), length);
            case AbstractRandomizerModel::dataKey: return randomizer_.answer(length);
            default: return noAnswer(length);
        }
    }

    void tempoChanged(int flags, double jump) override { tremolo_.tempoChanged(flags, jump); }
    void fadeVoice(ElectricPianoVoice& voice) override { voice.state = N4Voice::Stopped; }

private:
    void reset() override {
        freeAllVoices();
        for (std::vector<float>& channel : own_) channel.resize(stream_->maxBlockSize());
        seeds_.restart();
        settings_.bend = 1;
        activity_ = 0;
    }

    void update() override {
        Settings& s = settings_;
        for (int i = 0; i < ParameterCount; ++i) s.values[i] = value(i);
        const auto factor = [&](int index, float slowest, float span) {  // slowest: a second, at the value 1
            return std::exp(-slowest * std::exp(span * (1 - value(index))) / sampleRate_);
        };
        s.sampleRate = sampleRate_;
        s.peakDecay = factor(AttackMode, 44, 2.3f);
        s.release = factor(Release, 1, 6);
        s.bellDecay = factor(BellDecay, 0.75f, 6);
        s.noiseDecay = factor(NoiseDecay, 1, 5);
        s.bellInterval = realValue(BellTune);
        s.noiseGain = 3 * value(NoiseMix) * value(NoiseMix) * value(NoiseOn);

        tremolo_.setParameter(VintageTremolo::Depth, value(TremoloOn) * value(TremoloDepth));
        tremolo_.setParameter(VintageTremolo::Sync, value(TremoloSync));
        tremolo_.setParameter(VintageTremolo::Rate, value(TremoloRate));
        tremolo_.setParameter(VintageTremolo::Mode, value(TremoloMode));

        const int polyphony = stepOf(Polyphony);
        if (std::exchange(polyphony_, polyphony) != polyphony) freeAllVoices();
        setMaxVoices(polyphony);
    }

    bool play(const MidiEvent& event) override {
        if (startsNote(event)) {
            if (event.data1 + ElectricPianoVoice::keyOffset > 127) return true;
            if (ElectricPianoVoice* const voice = allocateVoice()) voice->start(event, settings_, seeds_.next());
        } else if (endsNote(event) || isController(event, MidiController::AllNotesOff)) {
            forEachVoice([&](ElectricPianoVoice& voice) {
                if (isController(event) || voice.note == event.data1) voice.release(settings_);
            });
        } else if (event.status == MidiEvent::Retune) {
            forEachVoice([&](ElectricPianoVoice& voice) {
                if (retunes(event, voice.note)) voice.retune(event.pitch);
            });
        } else if (event.status == MidiEvent::PitchState) {
            settings_.bend = std::exp2((bendSemitones(event) + event.finePitch) / 12);
        } else {
            return isController(event);
        }
        return true;
    }

    // The voices have a buffer of their own, or the parts before this one would tremble too.
    bool render(float* left, float* right, int frames) override {
        using namespace zovPlugin::ProcessFlags;
        float* const own[] = {own_[0].data(), own_[1].data()};
        for (float* channel : own) std::fill_n(channel, frames, 0.0f);
        float activity = 0;
        const bool sounds = renderVoices([&](ElectricPianoVoice& voice) {
            const bool goesOn = voice.render(own[0], own[1], frames, settings_);
            activity = std::max(activity, voice.activity());
            return goesOn;
        });
        activity_ = activity;

        int flags = sounds ? 0 : InputSilent | OutputSilent;
        tremolo_.process(own, own, frames, flags, 0);
        for (int i = 0; sounds && i < frames; ++i) {
            left[i] += own[0][i];
            right[i] += own[1][i];
        }
        return sounds;
    }

    Settings settings_;
    std::vector<float> own_[2];
    VintageTremolo tremolo_;
    Noise seeds_;
    int polyphony_ = 0;
    Relaxed<float> activity_ = 0.0f;
    ElectricPianoRandomizer randomizer_;
    Answers answers_;
};

const RegisteredModule<ElectricPianoModel> registered("ElectricPianoModel", InstrumentModule);

}  // namespace
}  // namespace Zov::N4
