// Makes its children sing words. The first child gives the consonants and gets a note for each phoneme; the others
// give the voice, which a mouth shapes. A phrase sings the text, and keys from 79 up start one phoneme each.
#include <cmath>

#include "engine/core/HeldNotes.h"
#include "engine/core/N4MidiPart.h"
#include "engine/core/commonTypes.h"
#include "engine/dsp/onePole.h"
#include "engine/modules/voice/vowels/PhonemeQueue.h"
#include "framework/keyedData.h"
#include "framework/log.h"

namespace Zov::N4 {
namespace {

using namespace zovPlugin;

enum { Stereo, Body, Formant, Fricatives, StopLength, Test1, Test2, Test3, Text, ParameterCount };

const kxParameterTypeFloat formantType(-12, 12, "%.2f");
const kxParameterTypedB levelType(-100, 12, "%+.1f");

const ParameterRecord parameters[] = {
    {Stereo, "Stereo", 0, 0, "Stereo", &onOffType},
    {Body, "Body", 0, 0.5f, "Body", &bipolarType},
    {Formant, "Formant", 0, 0.5f, "Formant", &formantType},
    {Fricatives, "Fricatives", 0, 0.5f, "Fricatives", &levelType},
    {StopLength, "StopLength", 0, 0, "Stop Length", &percentType},
    {Test1, "Test1", 0, 0.25f, "a", &percentType},
    {Test2, "Test2", 0, 0.25f, "b", &percentType},
    {Test3, "Test3", 0, 0.25f, "fric filt", &percentType},
    {Text, "PhonemeSequence", text, 0},
};

constexpr int firstPhonemeKey = 79, firstConsonantNote = 67;
constexpr int silenceFlags = ProcessFlags::InputSilent | ProcessFlags::OutputSilent;

class VocalSynth final : public N4MidiPart {
public:
    VocalSynth(kxDSP* owner, kxStreamInfo* stream) : N4MidiPart(owner, stream) {
        setParameterTable(parameters, Text, ParameterCount);
    }

    bool prepare(kxStreamInfo* stream) override {
        N4MidiPart::prepare(stream);
        if (stream) {
            sampleRate_ = stream->sampleRate();
            const auto longestBlock = static_cast<std::size_t>(std::max(stream->maxBlockSize(), 1));
            for (Source* source : {&consonants_, &voice_})
                for (auto& side : *source) side.resize(longestBlock);
        }
        held_.clear();
        heldPhonemes_.clear();
        queue_.reset(sampleRate_);
        mouth_.reset(sampleRate_);
        goal_ = mouth_.shape;
        glideShare_ = 0.05f;
        voiceLevel_ = filteredGain_ = directGain_ = 1;
        stopped_ = false;
        consonantNote_ = -1;
        lows_ = Lanes{};
        untilControl_ = controlPeriod();
        ringing_ = 0;
        return true;
    }

    bool setData(int key, const void* bytes, int length) override {
        if (key != Text) return N4MidiPart::setData(key, bytes, length);
        if (bytesOf(bytes, length).empty()) return false;
        text_ = textOf(bytes, length);
        if (text_.empty()) text_ += ' ';  // a patch leaves an empty text out, and would come back with the default
        sequence_.publish(std::make_unique<PhonemeSequence>(parseSequence(text_)));
        return true;
    }

    const void* getData(int key, int& length) override {
        return key == Text ? answer(text_, length) : noAnswer(length);
    }

    bool midiIn(MidiEvent& event) override {
        const int key = event.data1;
        if (startsNote(event)) {
            if (key >= firstPhonemeKey) {
                say({0, static_cast<int>(std::exp(5.7 - 0.03 * event.data2)), key - firstPhonemeKey});
                heldPhonemes_.add(key - firstPhonemeKey);
                return true;
            }
            if (held_.count() == 0)
                for (const RtPublished<PhonemeSequence>::Reader sequence(sequence_);
                     const PhonemeStep& step : *sequence)
                    say(step);
            held_.add(key);
        } else if (endsNote(event)) {
            if (key >= firstPhonemeKey) {
                heldPhonemes_.remove(key - firstPhonemeKey);
                return true;
            }
            held_.remove(key);
            if (held_.count() == 0) endPhrase();
        } else if (endsAll(event)) {
            held_.clear();
            heldPhonemes_.clear();
            endPhrase();
        }
        return N4MidiPart::midiIn(event);
    }

    void process(float* const*, float* const* out, int frames, int& flags, int offset) override {
        if (!entry()) return;
        if (takeChange()) {
            stereo_ = switchedOn(Stereo);
            bodyShare_ = onePoleCoefficient(std::exp(6.4f - 2.2f * getParameter(Body)) / sampleRate_);
        }
        const double position = stream_->position();
        for (const int end = offset + frames; offset < end;) {
            while (const auto step = queue_.takeDue()) start(*step);
            if (queue_.isEmpty() && held_.count() + heldPhonemes_.count() == 0) endConsonant();  // no "STOP" will come
            const int count = queue_.advance(end - offset);
            if (renderChildren(out, offset, count, flags)) ringing_ = count + static_cast<int>(0.1f * sampleRate_);
            if (ringing_ > 0) flags &= ~ProcessFlags::OutputSilent;
            shape(out[0], out[1], offset, count);
            stream_->advance(count);
            offset += count;
        }
        stream_->setPosition(position);
    }

private:
    using Source = std::array<std::vector<float>, 2>;

    int controlPeriod() const { return std::max(static_cast<int>(sampleRate_ / 1000), 1); }

    void say(const PhonemeStep& step) {
        const float stopLength = getParameter(StopLength);
        queue_.add(step, stopLength >= 0.01f ? std::optional(static_cast<int>(200 * stopLength)) : std::nullopt);
    }

    void endPhrase() {
        queue_.clear();
        say({0, 20, stopPhoneme});
    }

    void start(const PhonemeStep& step) {
        const Phoneme& phoneme = phonemes[step.phoneme];
        debugPrint(0, "%s", phoneme.name);
        endConsonant();
        if (step.phoneme == stopPhoneme) {
            stopped_ = true;
            return;
        }
        if (phoneme.shape.gain != 0) {
            goal_ = phoneme.shape.stretched(mouth_.formantFactor(getParameter(Formant)));
            glideShare_ = step.glide > 0 ? 1 - std::exp(-1.7f / static_cast<float>(step.glide)) : 1;
            stopped_ = false;
        }
        const float consonantGain = 4 * getParameter(Fricatives) * getParameter(Fricatives);
        filteredGain_ = consonantGain * getParameter(Test3);
        directGain_ = consonantGain - filteredGain_;
        if (entry()->below > 0 && !entry()[1].record->muted) {
            consonantNote_ = firstConsonantNote + step.phoneme;
            sendToFirstChild(MidiEvent::NoteStart, consonantNote_);
        }
    }

    void endConsonant() {
        if (consonantNote_ >= 0) sendToFirstChild(MidiEvent::NoteOff, std::exchange(consonantNote_, -1));
    }

    // Unlike sendToChild(), this reaches a child that is a group.
    void sendToFirstChild(int status, int note) {
        MidiEvent event = midiMessage(status, note, 64);
        event.gain = 1;
        if (entry()->below > 0) context()->patch->sendMidi(entry()[1], event);
    }

    // Left and right go into the two sources, further channels straight to the output. True when a child sounded.
    bool renderChildren(float* const* out, int offset, int frames, int& flags) {
        std::array<float*, N4Patch::channelCount> channels;
        for (int i = 2; i < N4Patch::channelCount; ++i) channels[i] = out[i];
        for (Source* source : {&consonants_, &voice_})
            for (auto& side : *source) std::fill_n(side.begin() + offset, frames, 0.0f);
        int consonantFlags = flags | silenceFlags, voiceFlags = consonantFlags;
        forEachChild(*entry(), [&](const PartEntry& child) {
            const bool isFirst = &child == entry() + 1;
            for (int side = 0; side < 2; ++side) channels[side] = (isFirst ? consonants_ : voice_)[side].data();
            context()->patch->renderPart(channels.data(), frames, isFirst ? consonantFlags : voiceFlags, offset, child);
        });
        flags |= (consonantFlags | voiceFlags) & ~silenceFlags;
        return !(consonantFlags & voiceFlags & ProcessFlags::InputSilent);
    }

    void shape(float* left, float* right, int offset, int frames) {
        const int rightLane = stereo_ ? 1 : 0;
        for (int i = offset; i < offset + frames; ++i) {
            if (--untilControl_ == 0) {
                untilControl_ = controlPeriod();
                mouth_.approach(goal_, glideShare_);
                voiceLevel_ += ((stopped_ ? 1e-8f : 1) - voiceLevel_) * 0.1f;
            }
            if (ringing_ == 0) continue;
            --ringing_;
            const Lanes consonants{consonants_[0][i], consonants_[1][i]};
            const Lanes voice{voice_[0][i], voice_[1][i]};
            const Lanes sung = mouth_.process(consonants * filteredGain_ + voice * voiceLevel_ + 1e-8f) - lows_;
            lows_ += sung * bodyShare_;
            left[i] += consonants[0] * directGain_ + sung[0];
            right[i] += consonants[1] * directGain_ + sung[rightLane];
        }
    }

    std::string text_;
    RtPublished<PhonemeSequence> sequence_{std::make_unique<PhonemeSequence>(defaultSequence())};
    HeldNotes held_, heldPhonemes_;
    PhonemeQueue queue_;
    int consonantNote_ = -1;  // that the first child is playing

    float sampleRate_ = 44100;
    Source consonants_, voice_;
    VowelFilter mouth_;
    MouthShape goal_;
    float glideShare_ = 0, voiceLevel_ = 1, filteredGain_ = 1, directGain_ = 1, bodyShare_ = 0;
    bool stopped_ = false, stereo_ = false;
    Lanes lows_ = {};
    int untilControl_ = 1;
    int ringing_ = 0;  // frames for which the mouth still sounds
};

const RegisteredModule<VocalSynth> registered("VocalSynth", GroupModule);

}  // namespace
}  // namespace Zov::N4
