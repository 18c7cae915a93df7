// Passes everything on, and shows that it does.
#include "engine/core/N4MidiPart.h"
#include "engine/core/registry.h"
#include "framework/keyedData.h"

namespace Zov::N4 {
namespace {

constexpr std::int32_t activityLayout[] = {0, 0, 1, 1, 3};
constexpr int lastPicture = 30;

class Thru final : public N4MidiPart {
public:
    using N4MidiPart::N4MidiPart;

    bool prepare(kxStreamInfo* stream) override {
        picture_ = 0;
        return N4MidiPart::prepare(stream);
    }

    bool midiIn(MidiEvent& event) override {
        if (isController(event) && event.data1 >= MidiController::AllSoundOff)
            picture_ = 0;
        else if (picture_ == 0)
            picture_ = 1;
        return N4MidiPart::midiIn(event);
    }

    const void* getData(int key, int& length) override {
        if (key == DataKey::ActivityLayout) return answer(activityLayout, length);
        if (key != DataKey::Activity) return noAnswer(length);
        shown_ = picture_;
        if (shown_ > 0) picture_ = (shown_ + 1) % (lastPicture + 1);
        return answer(shown_, length);
    }

private:
    Relaxed<int> picture_ = 0;  // of the display's animation: an event starts it, each read moves it on
    std::int32_t shown_ = 0;
};

const RegisteredModule<Thru> registered("Thru", MidiModule);

}  // namespace
}  // namespace Zov::N4
