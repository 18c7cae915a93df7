// Keeps the last sixteen seconds of its input. From a bar line on it can loop the last bars in its place, or save them.
#include <atomic>

#include "engine/core/N4Effect.h"
#include "engine/core/registry.h"
#include "engine/dsp/songPhase.h"
#include "engine/modules/level/recorder/RecordingOverview.h"
#include "engine/modules/level/recorder/loopFile.h"
#include "framework/keyedData.h"

namespace Zov::N4 {
namespace {

enum { Bars, Mode, CompensateVolume, ScrollMode };
enum { Record, Pause, Play };
enum { ChangeCountKey = 5, OverviewKey, ProgressKey, SaveKey, ColumnCountKey };

const kxParameterTypeString barsType("1 Bar|2 Bars|4 Bars"), modeType("Record|Pause|Play");
const kxParameterTypeString scrollType("Per Bar|Continuous");
const kxParameterTypedB volumeType(-100, 12, "%+.1f");

const ParameterRecord parameters[] = {
    {Bars, "Bars", 0, 0.5f, "Bars", &barsType},
    {Mode, "Mode", 0, 0, "Mode", &modeType},
    {CompensateVolume, "CompensateVolume", 0, 0.5f, "internal use only!", &volumeType},
    {ScrollMode, "OverviewScrollMode", 0, 0, "Scroll Mode", &scrollType},
};

// The newest frames of a recording, by their number. It is never cleared: frames before the first read as silence.
class Tape {
public:
    struct alignas(8) Frame {
        float left = 0, right = 0;
    };

    void setLength(int frames) {
        if (frames != length()) frames_ = std::vector<Relaxed<Frame>>(frames);
    }
    int length() const { return static_cast<int>(frames_.size()); }

    void rewind() { recorded_ = place_ = 0; }
    std::int64_t recorded() const { return recorded_; }
    void append(Frame frame) {
        frames_[place_] = frame;
        if (++place_ == length()) place_ = 0;
        ++recorded_;
    }
    Frame at(std::int64_t number) const {
        return number < 0 ? Frame{} : Frame(frames_[number % length()]);
    }  // any thread

private:
    std::vector<Relaxed<Frame>> frames_;
    std::int64_t recorded_ = 0;
    int place_ = 0;
};

class AudioRecorder final : public N4Effect {
public:
    AudioRecorder(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {}

    void setParameter(int index, float value) override {
        N4Effect::setParameter(index, value);
        if (index == Bars) overview_.countChange();
    }

    bool setData(int key, const void* bytes, int length) override {
        if (key == SaveKey) return save(textOf(bytes, length));
        if (key != ColumnCountKey) return false;
        const auto count = exactValueOf<std::int32_t>(bytes, length);
        return !count || overview_.setColumnCount(*count);
    }

    const void* getData(int key, int& length) override {
        switch (key) {
            case ChangeCountKey: return answers_.copy(key, overview_.changeCount(), length);
            case OverviewKey: return answers_.copy(key, overviewWindow(), length);
            case ProgressKey: return answers_.copy<float>(key, loopProgress_, length);
            default: return noAnswer(length);
        }
    }

private:
    double framesPerBar() const {
        return std::clamp(stream_->quarterNotesPerBar() * stream_->samplesPerQuarterNote(), 1.0, 1e8);
    }
    double shareOfBarAt(int frame) const {
        return songStepOfFrame(*stream_, stream_->quarterNotesPerBar(), frame).passed;
    }

    std::vector<RecordingOverview::Column> overviewWindow() const {
        const int zoom = stepOf(Bars);
        if (stopped_ || stepOf(ScrollMode)) return overview_.window(zoom, 0);
        return overview_.window(zoom, static_cast<int>((1 - shownShareOfBar_) * overview_.columnCount()) >> zoom);
    }

    // As many bars as are set and still on the tape, up to the last bar line.
    bool save(const std::string& path) const {
        const std::int64_t end = lastBarLine_, room = tape_.length() - std::max<std::int64_t>(recorded_ - end, 0);
        const auto framesOf = [this](int bars) { return static_cast<std::int64_t>(bars * framesPerBar() + 1e-3); };
        int bars = 1 << stepOf(Bars);
        while (bars > 0 && framesOf(bars) > room) bars /= 2;
        if (bars == 0) return false;

        std::vector<float> samples;
        samples.reserve(2 * framesOf(bars));
        for (std::int64_t number = end - framesOf(bars); number < end; ++number) {
            const Tape::Frame frame = tape_.at(number);
            samples.insert(samples.end(), {frame.left, frame.right});
        }
        return writeLoopFile(path, samples, sampleRate_, static_cast<float>(stream_->tempo()));
    }

    void reset() override {
        tape_.setLength(static_cast<int>(16 * sampleRate_));
        tape_.rewind();
        overview_.restart();
        overview_.dropColumn();
        mode_ = stepOf(Mode);
        stopped_ = mode_ != Record;
        looping_ = false;
        lastBarLine_ = recorded_ = 0;
        shownShareOfBar_ = 0;
        loopProgress_ = -1;
    }

    void update() override {
        if (std::exchange(mode_, stepOf(Mode)) != Record && mode_ == Record) {
            tape_.rewind();
            overview_.clear();
            stopped_ = false;
        }
        zoom_ = stepOf(Bars);
        const float volume = getParameter(CompensateVolume);
        playGain_ = 4 * volume * volume;
        recordGain_ = volume > 0.05f ? 1 / playGain_ : 100;
    }

    bool isBusy() const override { return true; }  // silence is recorded too

    void render(const Block& block) override {
        int toRecord = stopped_ ? 0 : block.frames;
        if (!stopped_ && mode_ != Record) {
            const int barLine = nextStepFrame(*stream_, stream_->quarterNotesPerBar(), 1);
            stopped_ = barLine <= block.frames;
            toRecord = std::min(barLine, block.frames);
        }
        if (toRecord > 0) record(block, toRecord);
        if (stopped_) overview_.dropColumn();

        if (stopped_ && mode_ == Play && tape_.recorded() > 0) {
            play(block, toRecord);
        } else {
            looping_ = false;
            loopProgress_ = -1;
        }
        if (!looping_) block.passSilence();
    }

    void record(const Block& block, int frames) {
        const double columnsPerFrame = overview_.columnCount() / framesPerBar();
        for (int i = 0; i < frames; ++i) {
            const Tape::Frame frame{block.left[i] * recordGain_, block.right[i] * recordGain_};
            tape_.append(frame);
            if (overview_.add((frame.left + frame.right) / 2, columnsPerFrame, zoom_))
                shownShareOfBar_ = shareOfBarAt(i);
        }
        const int sinceBarLine = stopped_ ? 0 : static_cast<int>(shareOfBarAt(frames) * framesPerBar());
        recorded_ = tape_.recorded();
        lastBarLine_ = tape_.recorded() - sinceBarLine;
    }

    void play(const Block& block, int from) {
        const std::int64_t end = tape_.recorded();
        if (!std::exchange(looping_, true)) playhead_ = end;
        for (int i = from; i < block.frames; ++i) {
            if (playhead_ == end) playhead_ -= loopLength();
            const Tape::Frame frame = tape_.at(playhead_++);
            block.left[i] = frame.left * playGain_;
            block.right[i] = frame.right * playGain_;
        }
        loopProgress_ = static_cast<float>(1 - static_cast<double>(end - playhead_) / (framesPerBar() * (1 << zoom_)));
    }

    int loopLength() const {
        int frames = static_cast<int>(framesPerBar() + 1e-3) << zoom_;
        while (frames > tape_.length()) frames /= 2;
        return frames;
    }

    Tape tape_;
    RecordingOverview overview_;
    int mode_ = Record, zoom_ = 0;  // the loop is 2^zoom bars long
    float recordGain_ = 1, playGain_ = 1;
    bool looping_ = false;
    std::int64_t playhead_ = 0;

    // For the interface thread.
    Relaxed<bool> stopped_ = false;
    std::atomic<std::int64_t> recorded_ = 0, lastBarLine_ = 0;  // frame numbers
    Relaxed<double> shownShareOfBar_ = 0.0;                     // when the overview last changed
    Relaxed<float> loopProgress_ = -1.0f;
    Answers answers_;
};

const RegisteredModule<AudioRecorder> registered("AudioRecorder", EffectModule);

}  // namespace
}  // namespace Zov::N4
