// A record under a hand: each key starts a gesture that moves a head over the sample and works a fader, in time with
// the song.
#include <cmath>

#include "engine/content/Sample.h"
#include "engine/core/N4Instrument.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/Lanes.h"
#include "engine/modules/instruments/players/PlayedFile.h"
#include "engine/modules/instruments/scratch/ScratchCurve.h"
#include "engine/modules/instruments/scratch/builtinGestures.h"
#include "framework/keyedData.h"
#include "framework/text.h"

namespace Zov::N4 {
namespace {

constexpr int slotCount = 128;  // one for each note
enum { PositionCurve, FaderCurve, SlotName, PerSlot };
enum { Level, Start, Speed, Pitch, VelPitch, Content, FirstSlot, ParameterCount = FirstSlot + slotCount * PerSlot };
enum {
    CurveTableKey = 391,   // get: for each slot a pointer to its position curve and one to its fader curve
    ReplaceCurveKey = 392  // set: CurveChange
};
struct CurveChange {
    std::int32_t slot, side;  // PositionCurve or FaderCurve
    ScratchCurve* block;      // from malloc; the module's own when it answers true
};

const kxParameterTypedB levelType{-100, 12, "%+.1f", "dB"};
const kxParameterTypeExp speedType{10, 1000, "%.0f", "%"};
const kxParameterTypeFloat pitchType{-24, 24, "%+.2f", "semi"};

struct Parameters {
    Parameters() {
        const char* const formats[PerSlot] = {"Pos_%.3d", "Fade%.3d", "Name%.3d"};
        for (int i = 0; i < slotCount * PerSlot; ++i) {
            formatString(keys[i], sizeof keys[i], formats[i % PerSlot], i / PerSlot);
            records[FirstSlot + i] = {FirstSlot + i, keys[i], text, 0};
        }
    }
    char keys[slotCount * PerSlot][8];
    // clang-format off
    ParameterRecord records[ParameterCount] = {
        {Level,    "Level",    0, 0.5f, "Level",             &levelType},
        {Start,    "Start",    0, 0,    "Start",             &percentType},
        {Speed,    "Speed",    0, 0.5f, "Speed",             &speedType},
        {Pitch,    "Pitch",    0, 0.5f, "Pitch",             &pitchType},
        {VelPitch, "VelPitch", 0, 0.5f, "Velocity To Pitch", &percentType},
        {Content,  "Content",  text, 0},
    };
    // clang-format on
};
const Parameters parameters;

struct Gestures : content::RetireNode {
    std::array<std::array<ScratchCurve::Shared, 2>, slotCount> curves;
};

// Left and right in the first two lanes; silence outside the sample.
Lanes frameAt(const Sample& sample, double position) {
    if (!(position >= 0 && position < sample.frames - 1)) return Lanes{};
    const auto read = [&sample](int frame) {
        const int left = frame * sample.channels, right = left + (sample.channels > 1);
        if (const float* const floats = sample.floats()) return Lanes{floats[left], floats[right]};
        return Lanes{static_cast<float>(sample.ints()[left]), static_cast<float>(sample.ints()[right])} / 32768;
    };
    const int frame = static_cast<int>(position);
    const Lanes first = read(frame);
    return first + (read(frame + 1) - first) * static_cast<float>(position - frame);
}

class Scratcher final : public N4Instrument {
public:
    Scratcher(kxDSP* owner, kxStreamInfo* stream)
        : N4Instrument(owner, stream, parameters.records, Content),
          context_(patchContext(owner)),
          file_(owner, {Content, content::Kind::sample}) {
        auto gestures = std::make_unique<Gestures>();
        for (const BuiltinGesture& gesture : builtinGestures) {
            gestures->curves[gesture.note] = {ScratchCurve::parse(gesture.position),
                                              ScratchCurve::parse(gesture.fader)};
            tell(*this, FirstSlot + gesture.note * PerSlot + SlotName, std::string(gesture.name));
        }
        gestures_.publish(std::move(gestures));
    }

    void reset() override {
        hand_ = {};
        bendFactor_ = 1;
        noteLevel_ = gain_ = 0;
        band_ = low_ = offset_ = Lanes{};
    }

    void update() override {
        level_ = 4 * value(Level) * value(Level);
        speed_ = std::exp2(3 * (value(Speed) - 0.5));
        reach_ = std::exp2(4 * (value(Pitch) - 0.5)) / speed_;
    }

    bool setData(int key, const void* bytes, int length) override {
        if (key == ReplaceCurveKey) {
            const auto change = exactValueOf<CurveChange>(bytes, length);
            return change && change->slot >= 0 && change->slot < slotCount &&
                   (change->side == PositionCurve || change->side == FaderCurve) &&
                   replaceCurve(change->slot, change->side, ScratchCurve::adopt(change->block));
        }
        if (key < FirstSlot || key >= ParameterCount) return file_.setData(key, bytes, length);
        const auto [slot, field] = std::div(key - FirstSlot, PerSlot);
        if (field != SlotName) return replaceCurve(slot, field, ScratchCurve::parse(textOf(bytes, length)));
        const auto name = bytesOf(bytes, length);
        names_[slot].assign(name.begin(), name.end());
        return true;
    }

    const void* getData(int key, int& length) override {
        const auto& curves = gestures_.current()->curves;
        if (key == CurveTableKey) {
            for (int slot = 0; slot < slotCount; ++slot)
                curveTable_[slot] = {curves[slot][PositionCurve].get(), curves[slot][FaderCurve].get()};
            return answer(curveTable_, length);
        }
        if (key < FirstSlot || key >= ParameterCount) return file_.getData(key, length);
        const auto [slot, field] = std::div(key - FirstSlot, PerSlot);
        if (field == SlotName) return answer(names_[slot], length);
        if (!curves[slot][field]) return noAnswer(length);
        const void* const text = answers_.copy(key, curves[slot][field]->text(), length);
        --length;  // the closing zero is there, but not counted
        return text;
    }

    bool play(const MidiEvent& event) override {
        if (startsNote(event))
            start(event);
        else if (endsNote(event) || endsAll(event))
            noteLevel_ = 0;
        else if (event.status == MidiEvent::PitchState)
            bendFactor_ = std::exp2(event.finePitch / 12 + event.pitch);
        else
            return isController(event);
        return true;
    }

    bool render(float* left, float* right, int frames) override {
        file_.retireUnused();
        N4ContentItem* const item = file_.current();
        if (!item) noteLevel_ = gain_ = 0;
        gestures_.retireUnused(context_ ? context_->content : nullptr,
                               [this](const Gestures* old) { return sounds() && old == hand_.gestures; });
        if (!sounds()) return false;
        scratch(*item->sample(), left, right, frames);
        return true;
    }

private:
    // A gesture on its way.
    struct Hand {
        const Gestures* gestures = nullptr;  // that own the two curves
        const ScratchCurve *movement = nullptr, *fader = nullptr;
        int movementSegment = 0, faderSegment = 0;
        double time = 0, place = 0;  // beats: since the note, and along the record
        double position = 0;         // frame of the sample
        float framesPerSecond = 0;   // of the sample, when the record turns by a beat in a beat
    };

    bool sounds() const { return noteLevel_ + std::abs(gain_) >= 1e-6f; }

    bool replaceCurve(int slot, int side, ScratchCurve::Shared curve) {
        if (!curve) return false;
        auto next = std::make_unique<Gestures>();
        next->curves = gestures_.current()->curves;
        next->curves[slot][side] = std::move(curve);
        gestures_.publish(std::move(next));
        return true;
    }

    void start(const MidiEvent& event) {
        N4ContentItem* const item = file_.current();
        if (!item || event.data1 >= slotCount) return;
        const Gestures* const gestures = gestures_.current();
        const auto& [movement, fader] = gestures->curves[event.data1];
        if (!movement || !fader) return;
        const Sample& sample = *item->sample();
        const float octaves = static_cast<float>(event.data2 - 64) / 32 * value(VelPitch) +
                              (static_cast<float>(event.transposition) + event.finePitch) / 12;
        hand_ = {.gestures = gestures,
                 .movement = movement.get(),
                 .fader = fader.get(),
                 .position = static_cast<double>(value(Start)) * sample.frames,
                 .framesPerSecond = std::exp2(octaves) * sample.rate};
        noteLevel_ = 0.5f * noteGain(event);
    }

    void scratch(const Sample& sample, float* __restrict left, float* __restrict right, int frames) {
        const float smoothing = 100 / sampleRate_;
        const double beatsPerSecond = stream_->tempo() / 60;
        const double timeStep = speed_ * beatsPerSecond / sampleRate_;
        const double framesPerBeat = reach_ * hand_.framesPerSecond * bendFactor_ / beatsPerSecond;

        for (int i = 0; i < frames && sounds(); ++i) {
            hand_.time += timeStep;
            const double place = hand_.movement->valueAt(hand_.time, hand_.movementSegment).value_or(hand_.place);
            const double fader =
                hand_.fader->valueAt(hand_.time, hand_.faderSegment).value_or(hand_.fader->points().back().value);
            const double moved = (place - std::exchange(hand_.place, place)) * framesPerBeat;
            hand_.position += moved;

            // The faster the head moves, the brighter it sounds.
            const float brightness = std::min(1.0f, static_cast<float>(std::abs(moved)) * (sample.rate / sampleRate_));
            band_ += (frameAt(sample, hand_.position) - band_ - low_) * brightness;
            low_ += band_ * brightness;
            const Lanes tone = low_ - offset_;
            offset_ += tone * smoothing;
            gain_ += (noteLevel_ * level_ * static_cast<float>(fader) - gain_) * smoothing;
            left[i] += gain_ * tone[0];
            right[i] += gain_ * tone[1];
        }
    }

    const N4PatchContext* const context_;
    PlayedFile file_;
    content::Exchanged<Gestures> gestures_;
    std::array<std::vector<char>, slotCount> names_;
    std::array<std::array<const ScratchCurve*, 2>, slotCount> curveTable_{};
    Answers answers_;

    float level_ = 0;
    double speed_ = 1, reach_ = 1;  // of the gestures: a faster one is shorter, so that its pitch stays
    Hand hand_;
    float bendFactor_ = 1;
    float noteLevel_ = 0, gain_ = 0;
    Lanes band_{}, low_{}, offset_{};
};

const RegisteredModule<Scratcher> registered("Scratcher", InstrumentModule);

}  // namespace
}  // namespace Zov::N4
