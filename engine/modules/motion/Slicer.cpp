// Plays the input by a pattern of slots in time with the song: live, repeated, silent, backwards or fading.
#include <cstring>

#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/songPhase.h"
#include "engine/modules/motion/common/StereoFrame.h"
#include "engine/modules/motion/common/curves.h"

namespace Zov::N4 {
namespace {

enum { Pattern, StepLength, Mix };

const kxParameterTypeString patternType(
    "AABB|ABCC|AACD|ABC.|A.C.|A.CC|A...C...|ABcccc|AAccdd|AB..dd|AA..dd|ABC<|AB.<|AA.<|A.B.C<|AB<<|<<<<|AABB Fd1|"
    "AABB Fd2|AABB Fd3");
const kxParameterTypeString lengthType("1/64|1/32T|1/32|1/16T|1/16|1/8T|1/8|1/4T|1/4|1/2T|1/2");

const ParameterRecord parameters[] = {
    {Pattern, "Pattern", 0, 0, "Pattern", &patternType},
    {StepLength, "StepLength", 0, 0.25f, "IntervalLength", &lengthType},
    {Mix, "Mix", 0, 1, "Mix", &percentType},
};

struct Slots {
    const char* sources;           // the slot that each one plays; a dot is silent
    int firstReversed = 8;         // from there on they run backwards
    const float* gains = nullptr;  // for two rounds
};

// clang-format off
constexpr float fades[3][16] = {
    {1, 0.875f, 0.75f, 0.625f, 0.5f, 0.375f, 0.25f, 0.125f, 1, 0.875f, 0.75f, 0.625f, 0.5f, 0.375f, 0.25f, 0.125f},
    {1, 0.9375f, 0.875f, 0.8125f, 0.75f, 0.6875f, 0.625f, 0.5625f, 0.5f, 0.4375f, 0.375f, 0.3125f, 0.25f, 0.1875f, 0.125f, 0.0625f},
    {1, 0.875f, 0.75f, 0.625f, 0.5f, 0.375f, 0.25f, 0.125f, 0, 0.25f, 0.375f, 0.5f, 0.625f, 0.5f, 0.75f, 0.875f},
};
constexpr float tripletFades[3][12] = {
    {1, 0.8f, 0.6f, 0.4f, 0.25f, 0.1f, 1, 0.8f, 0.6f, 0.4f, 0.25f, 0.1f},
    {1, 0.92f, 0.84f, 0.76f, 0.68f, 0.6f, 0.52f, 0.44f, 0.36f, 0.28f, 0.2f, 0.1f},
    {1, 0.8f, 0.6f, 0.4f, 0.25f, 0.1f, 0.05f, 0.1f, 0.25f, 0.4f, 0.6f, 0.8f},
};
constexpr Slots patterns[][2] = {  // straight, in triplets
    {{"01014545"},    {"010101"}},     // AABB
    {{"01234545"},    {"012323"}},     // ABCC
    {{"01014567"},    {"010145"}},     // AACD
    {{"012345.."},    {"0123.."}},     // ABC.
    {{"01..45.."},    {"01..45"}},     // A.C.
    {{"01..4545"},    {"0.2323"}},     // A.CC
    {{"0...4..."},    {"0..3.."}},     // A...C...
    {{"01234444"},    {"012222"}},     // ABcccc
    {{"01014466"},    {"010144"}},     // AAccdd
    {{"0123..66"},    {"01..44"}},     // AB..dd
    {{"0101..66"},    {"01..44"}},     // AA..dd
    {{"01234567", 6}, {"012345", 4}},  // ABC<
    {{"0123..67", 6}, {"012.45", 4}},  // AB.<
    {{"0101..67", 6}, {"010.23", 4}},  // AA.<
    {{"0.2.4.67", 6}, {"0.2.45", 4}},  // A.B.C<
    {{"01234567", 4}, {"012345", 2}},  // AB<<
    {{"01234567", 0}, {"012345", 0}},  // <<<<
    {{"01014545", 8, fades[0]}, {"010101", 6, tripletFades[0]}},
    {{"01014545", 8, fades[1]}, {"010101", 6, tripletFades[1]}},
    {{"01014545", 8, fades[2]}, {"010101", 6, tripletFades[2]}},
};
// clang-format on
constexpr int reversesInPairs = 12;  // "AB.<" starts backwards anew at every even slot

class Slicer final : public N4Effect {
public:
    Slicer(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {}

    void tempoChanged(int flags, double jump) override {
        N4Effect::tempoChanged(flags, jump);
        const double cycle = patternLength() * (chosenSlots().gains ? 2 : 1);
        if (!(flags & zovPlugin::Transport::Started) && keepsGrid(jump, cycle)) return;
        untilSlot_ = fade_ < 1 ? (1 - fade_) / fadeStep_ : 0;  // a crossfade that is cut short clicks
        tap_.delay += std::exchange(tap_.reversed, 0);         // the next slot runs backwards from now
    }

private:
    struct Tap {
        float gain = 1;
        double delay = 0, reversed = 0, reversedStep = 0;  // frames: from the pattern, and from running backwards
    };

    void reset() override {
        longestDelay_ = 12.0 * sampleRate_;
        ring_.resize(static_cast<int>(longestDelay_) + 2);
    }

    void update() override {
        tailLength_ = static_cast<int>(std::min(8 * stream_->samplesPerQuarterNote(), longestDelay_));
        wet_.target = 0.5f * wetGain(getParameter(Mix));
        dry_.target = dryGain(getParameter(Mix));
    }

    void settle() override {  // the next sound finds its slot in the song
        tap_ = Tap{};
        untilSlot_ = 0;
    }

    void render(const Block& block) override {
        for (int i = 0; i < block.frames; ++i) {
            ring_.push(frameAt(block, i));
            if (untilSlot_ < 0.1) startSlot(i);
            --untilSlot_;
            StereoFrame y = read(tap_);
            if (fade_ < 1) {
                fade_ = std::min(fade_ + fadeStep_, 1.0f);
                y = y * fade_ + read(tapBefore_) * (1 - fade_);
            }
            setFrame(block, i, wet_.current * y + dry_.current * ring_[0]);
            glides_.next();
        }
    }

    StereoFrame read(Tap& tap) const {
        const double delay = tap.delay + tap.reversed;
        tap.reversed += tap.reversedStep;
        return delay < longestDelay_ ? ring_.twoTaps(delay, 0.5f) * tap.gain : StereoFrame{};
    }

    const Slots& chosenSlots() const { return patterns[stepOf(Pattern)][stepOf(StepLength) % 2]; }
    double patternLength() const { return 0.25 * (1 << stepOf(StepLength) / 2); }  // quarter notes

    // The one that starts nearest to now; it ends on the grid.
    void startSlot(int frame) {
        const int pattern = stepOf(Pattern);
        const Slots& slots = chosenSlots();
        const auto count = static_cast<int>(std::strlen(slots.sources));
        const double quarterNotes = patternLength() / count;
        const double frames = quarterNotes * stream_->samplesPerQuarterNote();
        const SongStep place(songTime(*stream_, frame) / quarterNotes + 0.5);
        const int slot = place.inCycle(count);
        untilSlot_ = (1.5 - place.passed) * frames;
        fade_ = 0;
        fadeStep_ = static_cast<float>(1 / std::min(0.004 * sampleRate_, 0.8 * untilSlot_));

        tapBefore_ = std::exchange(tap_, Tap{.gain = 0});
        if (slots.sources[slot] == '.') return;
        tap_.gain = slots.gains ? slots.gains[place.inCycle(2 * count)] : 1;
        tap_.delay = (slot - (slots.sources[slot] - '0')) * frames;
        if (slot < slots.firstReversed) return;
        tap_.reversedStep = 2;
        if (slot > 0 && (pattern != reversesInPairs || slot % 2)) {
            tap_.delay += 2;
            tap_.reversed = tapBefore_.reversed;
        }
    }

    Glide wet_{glides_}, dry_{glides_};
    Tap tap_, tapBefore_;
    float fade_ = 1, fadeStep_ = 0;
    double untilSlot_ = 0, longestDelay_ = 0;  // frames
    StereoRing ring_;
};

const RegisteredModule<Slicer> registered("Slicer", EffectModule);

}  // namespace
}  // namespace Zov::N4
