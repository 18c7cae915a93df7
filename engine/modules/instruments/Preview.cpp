// Plays the sound file that the user has chosen while browsing, in time with the song or at its own speed.
#include <cmath>
#include <limits>

#include "engine/core/OutputBuses.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/modules/instruments/SlicePlayer.h"
#include "engine/modules/instruments/Stretcher.h"
#include "framework/keyedData.h"

namespace Zov::N4 {
namespace {

enum { Play, Pitch, Level, Sync, Duck, Out, Content, ParameterCount };

const kxParameterTypeString playType("Stop|Play");
const kxParameterTypeInt pitchType(-12, 24, "%+d", "Semi"), outType(1, 31);
const kxParameterTypedB levelType(-100, 12, "%+.1f", "dB");

const ParameterRecord parameters[] = {
    {Play, "Play", 0, 0, "Play", &playType},
    {Pitch, "Pitch", 0, 0.5f, "Pitch", &pitchType},
    {Level, "Level", 0, 0.5f, "Level", &levelType},
    {Sync, "Sync", 0, 1, "Sync", &onOffType},
    {Duck, "Duck", 0, 0, "Duck", &onOffType},
    {Out, "Out", 0, 0, "Output", &outType},
    {Content, "Content", text, 0},
};

// Data keys beyond the table.
enum {
    ContentInfo = 8,      // get: text
    IsPlaying,            // get: one byte
    UnregisteredContent,  // set: the patch never hears of the file
    DirectOutput = 1090,  // set
};

constexpr int stretcherNote = 60;
constexpr auto noBar = std::numeric_limits<std::int64_t>::min();

class Preview final : public kxDSP, public N4VoiceOwner {
public:
    Preview(kxDSP* owner, kxStreamInfo* stream)
        : kxDSP(owner, stream), patch_(patchContext(owner)), stretcher_(this, stream), slicePlayer_(this, stream) {
        setParameterTable(parameters, Content, ParameterCount);
        stretcher_.isAudition = slicePlayer_.isAudition = true;
    }

    bool prepare(kxStreamInfo* stream) override {
        kxDSP::prepare(stream);
        stretcher_.prepare(stream);
        slicePlayer_.prepare(stream);
        duckGain_ = 1;
        setParameter(Play, 0);
        for (int i = Pitch; i < Content; ++i) setParameter(i, getParameter(i));
        return true;
    }

    void setParameter(int index, float x) override {
        kxDSP::setParameter(index, x);
        const bool on = x >= 0.5f;
        switch (index) {
            case Play:
                startPending_ = false;
                request(on);
                break;
            case Pitch:  // the players' range is twice as wide
                stretcher_.setParameter(Stretcher::Pitch, 0.5f * x + 0.25f);
                slicePlayer_.setParameter(SlicePlayer::Pitch, 0.5f * x + 0.25f);
                break;
            case Level:
                stretcher_.setParameter(Stretcher::Level, x);
                slicePlayer_.setParameter(SlicePlayer::Level, x);
                break;
            case Sync:
                sync_ = on;
                stretcher_.setParameter(Stretcher::TempoSync, on);
                stretcher_.setParameter(Stretcher::Mode, !on);  // the first mode stretches, the last one doesn't
                slicePlayer_.setParameter(SlicePlayer::PreviewInSync, on);
                break;
            case Duck: duck_ = on; break;
            case Out: output_ = outType.stepOf(x) - 1; break;
            default: break;
        }
    }

    bool setData(int key, const void* bytes, int length) override {
        switch (key) {
            case Content: return bytes && length > 0 && audition(textOf(bytes, length));
            case UnregisteredContent: stretcher_.registersContent = false; return true;
            case DirectOutput: directOutput_ = true; return true;
            default: return false;
        }
    }

    const void* getData(int key, int& length) override {
        if (key == ContentInfo)
            return isSliceFile_ ? slicePlayer_.getData(SlicePlayer::ContentInfo, length)
                                : stretcher_.getData(Stretcher::ContentInfo, length);
        if (key != IsPlaying) return noAnswer(length);
        isPlaying_ = isSliceFile_ ? slicePlayer_.lastSlice() >= 0 : stretcher_.playPosition() >= 0;
        return answer(isPlaying_, length);
    }

    void tempoChanged(int flags, double jump) override {
        if (jump < 0) bar_ = noBar;  // a song that cycles through one bar never comes to another
        stretcher_.tempoChanged(flags, jump);
        slicePlayer_.tempoChanged(flags, jump);
    }

    void pollObserver() override {
        kxDSP::pollObserver();
        stretcher_.pollObserver();  // it may have analyses to make up for
    }

    void freeAllVoices() override {
        stretcher_.freeAllVoices();
        slicePlayer_.freeAllVoices();
    }

    void resetAllVoices() override {
        stretcher_.resetAllVoices();
        slicePlayer_.resetAllVoices();
    }

    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override {
        takeRequest();
        if (duck_) duckOthers(out, frames, offset);

        const bool direct = directOutput_ || !patch_ || !patch_->outputs;
        float* const* const target = direct ? out : patch_->outputs->select(output_, 2);
        for (kxDSP* player : {static_cast<kxDSP*>(&stretcher_), static_cast<kxDSP*>(&slicePlayer_)}) {
            int heard = zovPlugin::ProcessFlags::OutputSilent;
            player->process(direct ? in : target, target, frames, heard, offset);
            flags &= heard | ~zovPlugin::ProcessFlags::OutputSilent;
        }
    }

private:
    // What process() is to do next: a serial number, so that a repeated request counts, and the two bits below it.
    enum RequestBits : std::uint32_t { PlayBit = 1, SliceFileBit = 2, Serial = 4 };
    void request(bool play) {
        const std::uint32_t bits = play * PlayBit + isSliceFile_ * SliceFileBit;
        std::uint32_t last = request_;
        while (!request_.compare_exchange_weak(last, (last / Serial + 1) * Serial + bits)) {
        }
    }

    // Editor's thread. The files are loaded and analysed within this call.
    bool audition(const std::string& path) {
        if (path.empty()) {
            setParameter(Play, 0);
            return true;
        }
        kxDSP::setParameter(Play, 0);
        startPending_ = true;
        const std::string_view ending = std::string_view(path).substr(path.size() > 4 ? path.size() - 4 : path.size());
        isSliceFile_ = ending == ".rx2" || ending == ".rex" || ending == ".REX" || ending == ".RX2";
        if (path != path_) {
            path_ = path;
            const int length = static_cast<int>(path.size()) + 1;
            const bool accepted = isSliceFile_ ? slicePlayer_.setData(SlicePlayer::Content, path.c_str(), length)
                                               : stretcher_.setData(Stretcher::Content, path.c_str(), length);
            if (!accepted) {
                path_.clear();  // asked for again, it is tried again
                startPending_ = false;
                request(false);  // what still sounds belongs to another file
                return false;
            }
            if (isSliceFile_) slicePlayer_.setParameter(SlicePlayer::UseRootNote, 1);
        }
        // Stop may have been pressed meanwhile.
        if (startPending_.exchange(false)) {
            kxDSP::setParameter(Play, 1);
            request(true);
        }
        return true;
    }

    // In time with the song a start waits for the next bar; everything else happens at once.
    void takeRequest() {
        const double barLength = stream_->quarterNotesPerBar();
        const std::int64_t bar =
            stream_->playing() && barLength > 0
                ? static_cast<std::int64_t>((stream_->position() - stream_->positionOffset()) / barLength)
                : bar_ + 1;
        const std::uint32_t request = request_.load(std::memory_order_acquire);
        const bool plays = request & PlayBit;
        if (request != taken_ && !(sync_ && plays && bar == bar_)) {
            taken_ = request;
            MidiEvent event = midiMessage(MidiEvent::NoteOff, SlicePlayer::PreviewAll, 64);
            slicePlayer_.midiIn(event);
            event.data1 = stretcherNote;
            stretcher_.midiIn(event);
            if (plays) {
                event = midiMessage(MidiEvent::NoteStart, stretcherNote, 100);
                event.gain = 1;
                if (request & SliceFileBit) {
                    event.data1 = SlicePlayer::PreviewAll;
                    slicePlayer_.midiIn(event);
                } else {
                    stretcher_.midiIn(event);
                }
            }
        }
        bar_ = bar;
    }

    // The rest of the patch steps back while the file plays.
    void duckOthers(float* const* out, int frames, int offset) {
        const float target = taken_ & PlayBit ? 0.000001f : 1;
        if (target == 1 && duckGain_ >= 1) return;
        const float share = 32 / stream_->sampleRate();
        for (int i = offset; i < offset + frames; ++i) {
            duckGain_ += (target - duckGain_) * share;
            out[0][i] *= duckGain_;
            out[1][i] *= duckGain_;
        }
        if (target == 1 && duckGain_ > 0.99f) duckGain_ = 1;
    }

    N4PatchContext* const patch_;
    Stretcher stretcher_;
    SlicePlayer slicePlayer_;

    std::string path_;  // that the players hold
    Relaxed<bool> isSliceFile_ = false;
    bool isPlaying_ = false;  // what was last answered
    std::atomic<bool> startPending_{false};
    std::atomic<std::uint32_t> request_{0};
    Relaxed<bool> sync_ = true, duck_ = false, directOutput_ = false;
    Relaxed<int> output_ = 0;

    // The audio thread's.
    std::uint32_t taken_ = 0;
    std::int64_t bar_ = 0;
    float duckGain_ = 1;
};

const RegisteredModule<Preview> registered("Preview", InstrumentModule);

}  // namespace
}  // namespace Zov::N4
