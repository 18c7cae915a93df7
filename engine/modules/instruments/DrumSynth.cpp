// One drum out of 54, made by up to ten sound modules and bent by eight macros. Each hit chokes the one before.
#include <cmath>

#include "engine/content/Exchanged.h"
#include "engine/content/readers.h"
#include "engine/core/N4Instrument.h"
#include "engine/core/N4PatchContext.h"
#include "engine/core/registry.h"
#include "engine/modules/instruments/drums/DrumVoice.h"
#include "engine/modules/instruments/drums/drumSoundFiles.h"
#include "engine/modules/instruments/synths/SoundLabel.h"
#include "framework/N4File.h"
#include "framework/keyedData.h"

namespace Zov::N4 {
namespace {

using namespace DrumParameter;

enum {
    SoundChangedKey = 282,  // get: one byte, cleared by the read
    RootKey = 283,          // set: the folder that holds "Noises/" and "Content/"
    FirstMacroNameKey = 1040,
    PitchTextKey = 1050,
};

constexpr int kickCategory = 0;
constexpr int rootKey = 48, widestStep = 24;
constexpr int frequencyParameters[] = {K + KickValue::Freq, MKt + MembraneValue::Freq, MKt2 + MembraneValue::Freq,
                                       MRm + RimValue::Freq1, MK9 + NineKickValue::Freq};

std::optional<std::string> readText(const std::string& path) {
    const std::unique_ptr<N4File> file(N4FileOpenHook(content::absolutePath(path).c_str(), false));
    return file ? content::readAll(*file, 1 << 20) : std::nullopt;
}

std::string noteNameOf(float hertz) {
    static const char* const names[] = {"A", "Bb", "B", "C", "Db", "D", "Eb", "E", "F", "Gb", "G", "Ab"};
    const double semitones = 12 * std::log2(hertz / 6.875);  // above an A
    const long nearest = std::lround(semitones), cents = std::lround(100 * (semitones - nearest));
    const std::string name = names[nearest % 12];
    return cents == 0 ? name : name + (cents > 0 ? " + " : " - ") + std::to_string(std::abs(cents)) + " cents";
}

class DrumSynth final : public N4Instrument, public N4Voices<DrumVoice> {
public:
    DrumSynth(kxDSP* owner, kxStreamInfo* stream)
        : N4Instrument(owner, stream, {drumParameters(), Count}, ShownCount),
          N4Voices(voicePool(owner)),
          store_(patchContext(owner) ? patchContext(owner)->content : nullptr) {
        setMaxVoices(2);
        setPriority(1);
        forAllVoices([this](DrumVoice& voice) { voice.cache = &cache_; });
    }

    void reset() override {
        freeAllVoices();
        cache_.prepare(sampleRate_);
        random_.restart();
        heldKey_ = -1;
        isPrepared_ = true;
    }

    void update() override {}  // each hit reads the values when it starts

    const ParameterRecord* getParameterInfo(int index) override {
        if (index == Model) return &drumModelRecord(category_);
        for (const int block : {MKt, MKt2})
            if (index == block + MembraneValue::Freq && switchedOn(block + MembraneValue::FreqX10))
                return &tenfoldFrequencyRecord(block);
        return kxDSP::getParameterInfo(index);
    }

    void setParameter(int index, float value) override {
        if (index < 0 || index >= Count) return;
        const int targetBefore = stepOf(Velo2Target);
        kxDSP::setParameter(index, value);
        edits_.fetch_add(1, std::memory_order_release);
        if (!isPrepared_ && index < ShownCount) named_[index] = true;

        if (index >= ShownCount) {
            moduleValueChanged(index);
        } else if (index >= FirstMacro) {
            applyMacro(index - FirstMacro, value);
        } else if (index == Instrument) {
            takeCategory();
        } else if (index == Model) {
            const int model = getParameterInfo(Model)->type->stepOf(value);
            if (model_.exchange(model) != model) needsLoading_ = true;
        } else if (index == Velo2Target && stepOf(index) != targetBefore) {
            for (int macro = 0; macro < DrumMacros::count; ++macro) applyMacro(macro, getParameter(FirstMacro + macro));
        }
    }

    bool setData(int key, const void* bytes, int length) override {
        if (key == RootKey) {
            if (const std::string root = textOf(bytes, length); !root.empty()) setRoot(root);
            return false;
        }
        const SoundLabel::Outcome outcome = label_.setData(key, bytes, length);
        if (outcome == SoundLabel::Restored) {
            isRestored_ = true;
            needsLoading_ = true;  // which ends the restoring, also when the model stays
        }
        return outcome != SoundLabel::OtherKey;
    }

    const void* getData(int key, int& length) override {
        if (key >= FirstMacroNameKey && key < FirstMacroNameKey + DrumMacros::count)
            return answerCopy(key, macros_.current()->slots[key - FirstMacroNameKey].name, length);
        switch (key) {
            case SoundChangedKey: return answers_.copy(key, soundChanged_.exchange(false), length);
            case PitchTextKey: return answerCopy(key, pitchText(), length);
            default: return label_.getData(key, length);
        }
    }

    void pollObserver() override {
        if (root_.empty()) setRoot("drums/");
        if (needsLoading_.exchange(false)) loadSound();
        if (pitchChanged_.exchange(false)) report(kxObserver::DataChanged, PitchTextKey);
        macros_.reclaim();
        cache_.continueRecording();
        kxDSP::pollObserver();
    }

    bool play(const MidiEvent& event) override {
        if (startsNote(event)) {
            if (!comesTooLate(event)) strike(event);
        } else if (endsNote(event)) {
            lift(event.data1);
        } else if (endsAll(event)) {
            resetAllVoices();
        }
        return true;
    }

    void fadeVoice(DrumVoice& voice) override { voice.kill(); }
    void resetAllVoices() override {
        N4Voices::resetAllVoices();
        heldKey_ = -1;
    }

    bool render(float* left, float* right, int frames) override {
        waves_.retireUnused(store_, [this](const DrumWaves* old) {
            return cache_.uses(old) || findVoice([old](DrumVoice& voice) { return voice.hit.waves() == old; });
        });
        const bool sounds = newestVoice();
        // Replays go first: a new recording follows them through the cache.
        for (const bool replays : {true, false})
            renderVoices([&](DrumVoice& voice) {
                return (voice.mode == DrumVoice::Replaying) != replays || voice.render(left, right, frames);
            });
        return sounds;
    }

private:
    // Values and files.

    void moduleValueChanged(int index) {
        if (!isPrepared_) isRestored_ = true;  // a patch is being read
        for (const int block : {MKt, MKt2})
            if (index == block + MembraneValue::FreqX10) {
                index = block + MembraneValue::Freq;
                report(kxObserver::ParameterChanged, index, getParameter(index));
            }
        if (index == pitchParameter_) pitchChanged_ = true;
    }

    void takeCategory() {
        soundChanged_ = true;
        const int category = stepOf(Instrument);
        if (category_.exchange(category) == category) return;
        setParameter(Model, isRestored_ || named_[Model] ? getParameter(Model) : 0);
        report(kxObserver::ParameterChanged, Model, getParameter(Model));
        needsLoading_ = true;
    }

    void applyMacro(int macro, float knob) {
        const RtPublished<DrumMacros>::Reader macros(macros_);
        for (const MacroSlot::Target& target : macros->slots[macro].targets)
            setParameter(target.parameter, target.valueAt(knob));
        soundChanged_ = true;
    }

    void setRoot(const std::string& root) {
        root_ = content::withSlashes(root.c_str());
        if (auto waves = DrumWaves::load(store_, root_)) {
            waves_.publish(std::move(waves));
            edits_.fetch_add(1, std::memory_order_release);
        }
    }

    // A restored sound has all its values already, and only gets its macros. Of another one a patch may name the knobs.
    void loadSound() {
        const bool keepsValues = isRestored_;
        const auto setUnlessNamed = [this](int index, float value) {
            setParameter(index, named_[index] ? getParameter(index) : value);
        };
        const auto textOfValue = [this](int index) {
            return getParameterInfo(index)->type->getValueText(getParameter(index));
        };
        const std::string path = root_ + "Content/" + textOfValue(Instrument) + "/" + textOfValue(Model);
        const auto settings = readText(path + ".zdss");
        const DrumMacros macros = DrumMacros::parse(settings ? readText(path + ".zdsm").value_or("") : "");

        macros_.publish(std::make_unique<DrumMacros>());
        if (settings && !keepsValues) {
            for (const int block : blocks) setParameter(block, 0);
            for (const int index : {Velo, Velo2, Velo2Target})
                setUnlessNamed(index, getParameterInfo(index)->defaultValue);
            for (const auto [index, value] : parseDrumSettings(*settings)) setParameter(index, value);
        }
        macros_.publish(std::make_unique<DrumMacros>(macros));
        for (int macro = 0; macro < DrumMacros::count && !keepsValues; ++macro)
            if (const MacroSlot& slot = macros.slots[macro]; !slot.targets.empty())
                setUnlessNamed(FirstMacro + macro, slot.defaultKnob);
        if (settings) pitchParameter_ = macros.pitchParameter;
        pitchChanged_ = soundChanged_ = true;
        isRestored_ = false;
        named_ = {};
    }

    std::string pitchText() {
        const int index = pitchParameter_;
        if (index == 0) return "";
        const kxParameterType& type = *getParameterInfo(index)->type;
        return std::ranges::count(frequencyParameters, index) ? noteNameOf(type.realValue(getParameter(index)))
                                                              : type.getValueText(getParameter(index));
    }

    const void* answerCopy(int key, const std::string& text, int& length) {  // with its zero, even when it is empty
        return answers_.copy(key, std::span(text.c_str(), text.size() + 1), length);
    }

    // Notes.

    void strike(const MidiEvent& event) {
        if (event.releaseHeld || event.data1 == heldKey_) {  // a drum sequencer never lifts its keys
            heldKey_ = -1;
            forEachVoice([](DrumVoice& voice) { voice.isHeld = false; });
        }
        const bool glides = switchedOn(MK9) && getParameter(GlideTime) >= 0.001f;
        const bool isReplayed = findVoice([](DrumVoice& voice) { return voice.mode == DrumVoice::Replaying; });
        forEachVoice([&](DrumVoice& voice) {
            if (voice.mode == DrumVoice::Recording) {
                if (!isReplayed) cache_.handOver(voice.hit);
                voice.mode = DrumVoice::Plain;
            }
            if (!(glides && voice.isHeld && category_ == kickCategory)) voice.release(true);
        });
        bendMacroBy(event.data2);

        const int step = std::clamp(event.data1 - rootKey, -widestStep, widestStep);
        if (glides) {
            if (DrumVoice* held =
                    findVoice([](DrumVoice& voice) { return voice.isHeld && voice.mode == DrumVoice::Plain; })) {
                const float perSecond = std::exp(8.16f - 0.8f * 9.21f * getParameter(GlideTime));
                held->hit.glideTo(pitchOf(step), -std::expm1(-perSecond / sampleRate_));
                heldKey_ = held->glideKey = event.data1;
            }
            if (heldKey_ >= 0) return;
        }
        if (switchedOn(MK9)) heldKey_ = event.data1;
        startVoice(event, step);
    }

    static float pitchOf(int step) { return std::exp2(static_cast<float>(step) / 12); }

    // Velocity 102 leaves the macro where its knob is.
    void bendMacroBy(int velocity) {
        const int macro = stepOf(Velo2Target) - 1;
        if (macro < 0) return;
        const float above = static_cast<float>(velocity) / 127 - 0.8f, bend = above * (above >= 0 ? 5 : 1.25f);
        applyMacro(macro,
                   std::clamp(getParameter(FirstMacro + macro) + bend * (2 * getParameter(Velo2) - 1), 0.0f, 1.0f));
    }

    bool areHitsAlike() {
        const auto isRandom = [this](int block) {
            return switchedOn(block) && stepOf(block + GrainValue::GrainMode) == GrainValue::RandomStream;
        };
        return switchedOn(Oneshot) && stepOf(Velo2Target) == 0 && !switchedOn(MK9) && !isRandom(MGn) && !isRandom(MGn2);
    }

    void startVoice(const MidiEvent& event, int step) {
        DrumVoice* const voice = allocateVoice();
        if (!voice) return;
        // Noted before any value is read: one that is set from here on makes the recording stale.
        DrumCache::Sound sound{edits_.load(std::memory_order_acquire)};
        if (switchedOn(K) || switchedOn(MKt) || switchedOn(MKt2) || switchedOn(MRm)) sound.pitchStep = step;

        const float velocity = event.data2, volume = getParameter(Volume);
        const float gain =
            std::lerp(1.0f, velocity * velocity * 0.0001f, getParameter(Velo)) * noteGain(event) * 2 * volume * volume;
        if (cache_.holds(sound)) return voice->start(event.data1, gain, DrumVoice::Replaying);
        const bool records = areHitsAlike() && !cache_.isContinuing();
        if (records) cache_.beginRecording(sound);
        voice->start(event.data1, gain, records ? DrumVoice::Recording : DrumVoice::Plain);
        voice->hit.start(*this, {sampleRate_, pitchOf(step), waves_.current(), random_});
    }

    void lift(int key) {
        if (key == heldKey_) heldKey_ = -1;
        forEachVoice([&](DrumVoice& voice) {
            if (key == voice.note && !switchedOn(Oneshot)) voice.release(false);
            if (key != voice.note && key != voice.glideKey) return;
            voice.isHeld = false;
            heldKey_ = -1;
        });
    }

    content::Store* const store_;
    content::Exchanged<DrumWaves> waves_;
    RtPublished<DrumMacros> macros_{std::make_unique<DrumMacros>()};
    DrumCache cache_;

    // Any thread's.
    std::atomic<unsigned> edits_{0};  // rises after each change of what a hit is made of
    std::atomic<int> category_{0}, model_{0}, pitchParameter_{0};
    std::atomic<bool> needsLoading_{true}, isPrepared_{false}, isRestored_{false};
    std::atomic<bool> soundChanged_{false}, pitchChanged_{false};

    // The interface thread's.
    std::array<bool, ShownCount> named_{};  // the values that the patch gave to the sound that is to be loaded
    std::string root_;
    SoundLabel label_{*this};  // category and model say what is loaded
    Answers answers_;

    // The audio thread's.
    Noise random_;
    int heldKey_ = -1;  // of the second kick; while it is down, further keys only glide
};

const RegisteredModule<DrumSynth> registered("DrumSynth", InstrumentModule);

}  // namespace
}  // namespace Zov::N4
