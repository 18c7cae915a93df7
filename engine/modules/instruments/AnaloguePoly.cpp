// A polyphonic subtractive synthesizer: two oscillators, a saturating low-pass, doubling, and eight macros above all.
#include "engine/core/N4Instrument.h"
#include "engine/core/N4PatchContext.h"
#include "engine/core/NoteStack.h"
#include "engine/core/registry.h"
#include "engine/modules/instruments/analogue/AnaloguePolyVoice.h"
#include "engine/modules/instruments/analogue/AnalogueRandomizer.h"
#include "engine/patterns/EditStateBuffer.h"
#include "framework/keyedData.h"

namespace Zov::N4 {
namespace {

using namespace Analogue;

enum { EffectiveValuesKey = 77, EditStateKey = fourCharCode("esbf") };

struct HasSettings {  // a base, since the voices are made with them
    Settings settings_{};
};

class AnaloguePoly final : public N4Instrument, HasSettings, public N4Voices<AnaloguePolyVoice> {
public:
    AnaloguePoly(kxDSP* owner, kxStreamInfo* stream)
        : N4Instrument(owner, stream, parameters), N4Voices(voicePool(owner), settings_), randomizer_(*this, owner) {}

    void setParameter(int index, float x) override {
        const bool isNew = x != value(index);
        kxDSP::setParameter(index, x);
        reportDependents(index, isNew);
        randomizer_.resetSnapshot();
    }

    const ParameterRecord* getParameterInfo(int index) override { return shownRecord(index, *this); }

    const void* getData(int key, int& length) override {
        static constexpr std::int32_t layout[] = {2, 2, 1, 1, 6};
        switch (key) {
            case EffectiveValuesKey: return answers_.copy(key, effectiveValues(storedValues()), length);
            case DataKey::ActivityLayout: return answer(layout, length);
            case DataKey::Activity: return answers_.copy(key, static_cast<std::int32_t>(9 * activity_), length);
            case EditStateKey: return answerLive(editState_, length);
            case AbstractRandomizerModel::dataKey: return randomizer_.answer(length);
            default: return noAnswer(length);
        }
    }

    void tempoChanged(int flags, double jump) override {
        using namespace zovPlugin::Transport;
        if (!stream_) return;
        changed();
        if (!(flags & Started) && !(flags & Jumped && std::abs(jump) > 1.5)) return;
        catchUp();
        for (int i = 0; i < 2; ++i) lfos_[i].locate(settings_.lfos[i], settings_, *stream_);
        forEachVoice([&](AnaloguePolyVoice& voice) { voice.locate(*stream_); });
    }

    void fadeVoice(AnaloguePolyVoice& voice) override { voice.stop(); }

private:
    Values storedValues() {
        Values values;
        for (int i = 0; i < ParameterCount; ++i) values[i] = value(i);
        return values;
    }

    void reportDependents(int index, bool valueChanged) {
        for (const int dependent : dependentsOf(index, valueChanged)) {
            reportAgain(dependent);
            reportDependents(dependent, false);
        }
    }

    void reset() override {
        freeAllVoices();
        forAllVoices([&](AnaloguePolyVoice& voice) { voice.prepare(sampleRate_); });
        held_.clear();
        seeds_.restart();
        for (SharedLfo& lfo : lfos_) lfo = {};
        lastNote_ = 48;
        glideFrom_.reset();
        settings_.bend = tuning_ = 0;
        activity_ = 0;
    }

    void update() override {
        const float bend = settings_.bend;
        settings_ = Settings(storedValues(), sampleRate_, stream_->tempo());
        settings_.bend = bend;
        const int polyphony = stepOf(Polyphony);
        if (std::exchange(polyphony_, polyphony) != polyphony) freeAllVoices();
        setMaxVoices(polyphony);
    }

    bool play(const MidiEvent& event) override {
        if (startsNote(event)) return startNote(event, std::exchange(glideFrom_, std::nullopt));
        if (endsNote(event)) {
            endNote(event);
        } else if (event.status == MidiEvent::Retune) {
            forEachVoice([&](AnaloguePolyVoice& voice) {
                if (retunes(event, voice.note)) voice.retune(event.pitch);
            });
        } else if (event.status == MidiEvent::PitchState) {
            tuning_ = event.finePitch * semitone;
            settings_.bend = tuning_ + bendSemitones(event) * semitone;
        } else if (endsAll(event)) {
            held_.clear();
            resetAllVoices();
        } else if (isController(event, MidiController::PortamentoFrom)) {
            glideFrom_ = event.data2 < 128 ? event.data2 : lastNote_;
        } else if (isController(event, MidiController::ResetControllers)) {
            settings_.bend = tuning_;
        } else {
            return isController(event) || (event.status & 0xF0) == MidiEvent::ChannelPressure;
        }
        return true;
    }

    bool startNote(const MidiEvent& event, std::optional<int> glideFrom) {
        held_.push(event);
        lastNote_ = event.data1;
        AnaloguePolyVoice* const newest = newestVoice();
        if (polyphony_ == 1 && newest && newest->state > N4Voice::Released)
            newest->legato(event);
        else if (AnaloguePolyVoice* const voice = allocateVoice())
            voice->start(event, glideFrom, lfos_, *stream_, seeds_.next());
        return true;
    }

    void endNote(const MidiEvent& event) {
        const MidiEvent* const before = held_.remove(event.data1);
        forEachVoice([&](AnaloguePolyVoice& voice) {
            if (voice.note != event.data1 || voice.state == N4Voice::Stopped) return;
            if (killsNote(event))
                voice.stop();
            else if (polyphony_ == 1 && before)
                voice.legato(*before);
            else
                voice.release();
        });
    }

    bool render(float* left, float* right, int frames) override {
        float activity = std::max(activity_ - 3 * static_cast<float>(frames) / sampleRate_, 0.0f);
        const bool sounds = renderVoices([&](AnaloguePolyVoice& voice) {
            const bool goesOn = voice.render(left, right, frames);
            if (voice.state != N4Voice::Stopped)
                activity = std::max(activity, voice.amplitude() * (1 + 4 * value(AmpShape)));
            return goesOn;
        });
        activity_ = std::min(activity, 1.0f);
        for (int i = 0; i < 2; ++i) lfos_[i].advance(frames, settings_.lfos[i], settings_, *stream_);
        return sounds;
    }

    NoteStack held_;
    Noise seeds_;
    SharedLfo lfos_[2];
    int polyphony_ = 0, lastNote_ = 48;
    std::optional<int> glideFrom_;  // for the next note
    float tuning_ = 0;              // the patch's share of the bend
    Relaxed<float> activity_ = 0.0f;

    AnalogueRandomizer randomizer_;
    EditStateBuffer editState_;
    Answers answers_;
};

const RegisteredModule<AnaloguePoly> registered("AnaloguePoly", InstrumentModule);

}  // namespace
}  // namespace Zov::N4
