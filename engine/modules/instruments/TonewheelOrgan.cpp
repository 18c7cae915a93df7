// An organ of 96 recorded wheels that always turn; keys and drawbars say how much of each is heard.
#include <cmath>

#include "engine/core/HeldNotes.h"
#include "engine/core/N4Instrument.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/modules/instruments/organ/Tonewheels.h"
#include "engine/modules/instruments/players/PlayedFile.h"

namespace Zov::N4 {
namespace {

enum { FirstDrawbar, Leakage = 9, KeyClick, Content };

const kxParameterTypeInt drawbarType{0, 8};

// clang-format off
const ParameterRecord parameters[] = {
    {0,        "Drawbar1", 0, 0, "16'",       &drawbarType},
    {1,        "Drawbar2", 0, 0, "5 1/3'",    &drawbarType},
    {2,        "Drawbar3", 0, 1, "8'",        &drawbarType},
    {3,        "Drawbar4", 0, 0, "4'",        &drawbarType},
    {4,        "Drawbar5", 0, 0, "2 2/3'",    &drawbarType},
    {5,        "Drawbar6", 0, 0, "2'",        &drawbarType},
    {6,        "Drawbar7", 0, 0, "1 3/5'",    &drawbarType},
    {7,        "Drawbar8", 0, 0, "1 1/3'",    &drawbarType},
    {8,        "Drawbar9", 0, 0, "1'",        &drawbarType},
    {Leakage,  "Leakage",  0, 0, "Leakage",   &percentType},
    {KeyClick, "KeyClick", 0, 0, "Key Click", &onOffType},
    {Content,  "Content",  text, 0},
};
// clang-format on

constexpr int drawbarIntervals[] = {-12, 7, 0, 12, 19, 24, 28, 31, 36};            // semitones
constexpr float positionWeights[] = {0, 100, 140, 200, 280, 400, 560, 790, 1120};  // of a drawbar, 3 dB apart
constexpr int lowestKey = 24, wheelCount = Tonewheels::groupCount * Tonewheels::octaves;
constexpr float outputScale = 1e-9f;   // for weights times 16-bit values
constexpr float contactTime = 0.005f;  // seconds in which weights move, unless keys click
constexpr double fastestRatio = 64;    // wheel frames in an output frame

std::optional<Tonewheels> wheelsOf(const N4ContentItem& item) {
    return Tonewheels::read({static_cast<const char*>(item.data()), item.size()});
}

class TonewheelOrgan final : public N4Instrument {
public:
    TonewheelOrgan(kxDSP* owner, kxStreamInfo* stream)
        : N4Instrument(owner, stream, parameters, Content),
          file_(owner,
                {Content, content::Kind::raw, [](const N4ContentItem& item) { return wheelsOf(item).has_value(); }}) {}

    void reset() override {
        keys_.clear();
        groups_ = {};
        heardCount_ = glideFrames_ = 0;
        turned_ = fraction_ = 0;
        previous_ = current_ = 0;
    }

    bool setData(int key, const void* bytes, int length) override { return file_.setData(key, bytes, length); }
    const void* getData(int key, int& length) override { return file_.getData(key, length); }

    bool play(const MidiEvent& event) override {
        if (event.status == MidiEvent::PitchState) {
            // Bent all the way down, the wheels almost stop.
            pitchRatio_ =
                std::exp2((event.finePitch + 2 * event.pitch) / 12) * (1 + 0.99f * std::min(event.pitch, 0.0f));
            return true;
        }
        if (startsNote(event))
            keys_.add(event.data1);
        else if (endsNote(event))
            keys_.remove(event.data1);
        else if (endsAll(event))
            keys_.clear();
        else
            return isController(event);
        changed();
        return true;
    }

    bool render(float* left, float* right, int frames) override {
        file_.retireUnused();
        const N4ContentItem* const item = file_.current();
        if (!item) return false;
        const Tonewheels wheels = *wheelsOf(*item);
        const double ratio = std::fmin(fastestRatio, std::abs(wheels.sampleRate / sampleRate_ * pitchRatio_));
        const auto halfStep = static_cast<std::uint64_t>(ratio / 2 * wholeFrame);

        if (heardCount_ == 0 && previous_ == 0 && current_ == 0) {
            fraction_ += 2 * halfStep * frames;
            turned_ += fraction_ / wholeFrame;
            fraction_ %= wholeFrame;
            return false;
        }
        for (int index = 0; index < Tonewheels::groupCount; ++index) {
            Group& group = groups_[index];
            group.loop = wheels.loops[index];
            group.place = turned_ * Tonewheels::frameSize % group.loop.size();
        }
        for (int i = 0; i < frames; ++i) {
            if (glideFrames_ > 0) glide();
            float tone = advance(halfStep);
            tone += advance(halfStep);
            left[i] += tone;
            right[i] += tone;
        }
        return true;
    }

private:
    static constexpr std::uint64_t wholeFrame = std::uint64_t{1} << 32;

    // The wheels of one note name; lanes are octaves.
    struct Group {
        Lanes weights[2] = {}, targets[2] = {}, steps[2] = {};
        std::span<const char> loop;
        std::size_t place = 0;
    };

    void update() override {
        const float leakage = std::floor(50 * value(Leakage) * value(Leakage) + 0.95f);
        for (Group& group : groups_) group.targets[0] = group.targets[1] = lanes(leakage);
        for (int bar = 0; bar < std::ssize(drawbarIntervals); ++bar) {
            const float weight = positionWeights[stepOf(FirstDrawbar + bar)];
            for (int i = 0; i < keys_.count(); ++i) {
                int wheel = keys_.note(i) - lowestKey + drawbarIntervals[bar];
                while (wheel < 0) wheel += 12;
                while (wheel >= wheelCount) wheel -= 12;
                const int octave = wheel / 12;
                groups_[wheel % 12].targets[octave / 4][octave % 4] += weight;
            }
        }
        glideFrames_ = switchedOn(KeyClick) ? 1 : std::max(1, static_cast<int>(contactTime * sampleRate_));
        for (Group& group : groups_)
            for (const int half : {0, 1})
                group.steps[half] = (group.targets[half] - group.weights[half]) / static_cast<float>(glideFrames_);
        findHeard();
    }

    void findHeard() {
        heardCount_ = 0;
        for (Group& group : groups_)
            if (sumOfLanes(group.weights[0] + group.weights[1] + group.targets[0] + group.targets[1]) != 0)
                heard_[heardCount_++] = &group;
    }

    void glide() {
        const auto remaining = static_cast<float>(--glideFrames_);
        for (Group* group : std::span(heard_, heardCount_))
            for (const int half : {0, 1}) group->weights[half] = group->targets[half] - group->steps[half] * remaining;
        if (glideFrames_ == 0) findHeard();
    }

    float advance(std::uint64_t step) {
        for (fraction_ += step; fraction_ >= wholeFrame; fraction_ -= wholeFrame)
            previous_ = std::exchange(current_, nextWheelFrame());
        return previous_ +
               (current_ - previous_) * (static_cast<float>(static_cast<std::uint32_t>(fraction_)) / wholeFrame);
    }

    float nextWheelFrame() {
        Lanes total{};
        for (Group* group : std::span(heard_, heardCount_)) {
            total += Tonewheels::weigh(&group->loop[group->place], group->weights);
            group->place += Tonewheels::frameSize;
            if (group->place == group->loop.size()) group->place = 0;
        }
        ++turned_;
        return sumOfLanes(total) * outputScale;
    }

    PlayedFile file_;
    HeldNotes keys_;
    float pitchRatio_ = 1;

    std::array<Group, Tonewheels::groupCount> groups_;
    Group* heard_[Tonewheels::groupCount] = {};  // those with any weight, now or at the end of the glide
    int heardCount_ = 0, glideFrames_ = 0;
    std::uint64_t turned_ = 0, fraction_ = 0;  // wheel frames since the reset, and the part of one more
    float previous_ = 0, current_ = 0;
};

const RegisteredModule<TonewheelOrgan> registered("TonewheelOrgan", InstrumentModule);

}  // namespace
}  // namespace Zov::N4
