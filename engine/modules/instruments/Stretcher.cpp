#include "engine/modules/instruments/Stretcher.h"

#include <cmath>

#include "engine/content/WaveformOverview.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "framework/keyedData.h"

namespace Zov::N4 {
namespace {

const kxParameterTypeInt pitchType(-24, 48, "%+d", "semi"), bendType(0, 12, "%d", "semi"),
    voicesType(1, 15, "%d", "voices");
const kxParameterTypeFloat fineType(-100, 100, "%+.0f", "cent"), speedType(0, 200, "%.1f", "%"),
    formantType(-12, 12, "%+.2f"), tempoType(0, 1000, "%.2f", "bpm");
const kxParameterTypeString modeType("Polyphonic|Monophonic|Vocoder|Cyclic|Varispeed"), filterType("LP|BP|HP|EQ"),
    keyPanType("0|1|2|3|4|5|6|7|8|9|10|Alt|Rnd"), loopType("One-Shot|Looped"),
    userModeType("Solo/Vocals|Mix/Chords|Drum/Perc|Vocodize|Lo-Fi|Sampler");
const kxParameterTypeSquared windowType(1, 97, "%.2f", "ms"), holdType(0, 500, "%.1f", "ms");
const kxParameterTypeExp cutoffType(20, 40000, nullptr, "Hz");
const kxParameterTypedB levelType(-100, 12, "%+.1f", "dB");
const N4EnvelopeTime attackType(100), decayType(30);

using P = Stretcher;

const ParameterRecord parameters[] = {
    {P::Pitch, "Pitch", 0, 0.5f, "Pitch", &pitchType},
    {P::Fine, "Fine", 0, 0.5f, "Fine", &fineType},
    {P::BendRange, "BendRange", 0, 1, "Pitch Bend Range", &bendType},
    {P::Polyphony, "Polyphony", 0, 0, "Polyphony", &voicesType},
    {P::Mode, "Mode", 0, 0, "Mode", &modeType},
    {P::TempoSync, "TempoSync", 0, 1, "Tempo Sync", &onOffType},
    {P::SelfSync, "SelfSync", 0, 0, "Self Sync", &onOffType},
    {P::GrooveDepth, "GrooveDepth", 0, 1, "Groove Depth", &percentType},
    {P::Speed, "Speed", 0, 0.5f, "Speed", &speedType},
    {P::Window, "Window", 0, 0.67f, "Grain Size", &windowType},
    {P::Transients, "Transients", 0, 0.75f, "Keep Transients", &percentType},
    {P::Random, "Random", 0, 0, "Random", &percentType},
    {P::Formant, "Formant", 0, 0.5f, "Formant", &formantType},
    {P::KeyFormant, "KeyFormant", 0, 1, "Formant Keyscale", &bipolarType},
    {P::Start, "Start", 0, 0, "Start", &percentType},
    {P::FiltOn, "FiltOn", 0, 1, "Filter", &onOffType},
    {P::FiltMode, "FiltMode", 0, 0, "Filter Mode", &filterType, nullptr, 2},
    {P::Cutoff, "Cutoff", 0, 1, "Cutoff", &cutoffType},
    {P::Reso, "Reso", 0, 0.1f, "Resonance", &percentType},
    {P::FiltAttack, "FiltAttack", 0, 0, "Filter Attack", &attackType},
    {P::FiltHold, "FiltHold", 0, 0, "Filter Hold", &holdType},
    {P::FiltDecay, "FiltDecay", 0, 0.5f, "Filter Decay", &decayType},
    {P::FiltSustain, "FiltSustain", 0, 0, "Filter Sustain", &percentType},
    {P::FiltRelease, "FiltRelease", 0, 0.5f, "Filter Release", &decayType},
    {P::FiltEnvDepth, "FiltEnvDepth", 0, 0.5f, "Filter Env Depth", &bipolarType},
    {P::FiltEnvVel, "FiltEnvVel", 0, 0, "Filter Env Vel Sens", &percentType},
    {P::FiltKey, "FiltKey", 0, 1, "Filter Keytrack", &percentType},
    {P::Attack, "Attack", 0, 0, "Attack", &attackType},
    {P::Hold, "Hold", 0, 0, "Hold", &holdType},
    {P::Decay, "Decay", 0, 0.5f, "Decay", &decayType},
    {P::Sustain, "Sustain", 0, 1, "Sustain", &percentType},
    {P::Release, "Release", 0, 0.1f, "Release", &decayType},
    {P::Level, "Level", 0, 0.5f, "Level", &levelType},
    {P::VelSens, "VelSens", 0, 0.5f, "Vel Sens", &percentType},
    {P::KeyPan, "KeyPan", 0, 0, "Key Pan", &keyPanType},
    {P::Test, "Test", 0, 0, "Test", &percentType},
    {P::ContentInfo, "ContentInfo", text, 0},
    {P::Content, "Content", text, 0},
    {P::ViewData, "ViewData", 0, 0},
    {P::LevelCurve, "LevelCurve", 0, 0},
    {P::PanCurve, "PanCurve", 0, 0},
    {P::LoopMode, "LoopMode", 0, 0, "Play Mode", &loopType},
    {P::UserMode, "UserMode", 0, 0.2f, "Mode", &userModeType, nullptr, 3},
    {P::Tempo, "Tempo", 0, 0.12f, "Tempo", &tempoType, nullptr, 3},
};
constexpr int shownCount = P::ContentInfo;
static_assert(P::FiltEnvVel - P::FiltOn == PlayerSettings::FiltEnvVel &&
              P::VelSens - P::Attack == PlayerSettings::VelSens);

// Data keys beyond the table.
enum {
    LengthInBeats = 45,  // get: float
    LengthInSixteenths,  // get: float
    Overview,            // get: WaveformOverview
    ResetEditor,         // set
};

}  // namespace

Stretcher::Stretcher(kxDSP* owner, kxStreamInfo* stream)
    : kxDSP(owner, stream), N4Voices(voicePool(owner), settings_), patch_(patchContext(owner)), owner_(owner) {
    setParameterTable(parameters, shownCount, ParameterCount);
}

bool Stretcher::prepare(kxStreamInfo* stream) {
    kxDSP::prepare(stream);
    freeAllVoices();
    held_.clear();
    pedal_ = false;
    isPrepared_ = true;
    view_.playPosition = -1.0;
    settings_.prepare(*stream_);
    settings_.alternatePan = 0.5f;
    settings_.random.restart();
    for (int i = 0; i < shownCount; ++i) setParameter(i, getParameter(i));
    settings_.settleCutoff();
    return true;
}

void Stretcher::setParameter(int index, float x) {
    kxDSP::setParameter(index, x);
    StretchSettings& s = settings_;
    const float centred = x - 0.5f;
    switch (index) {
        case Pitch:
        case Fine:
        case BendRange:
            s.setPitch(static_cast<float>(pitchType.stepOf(getParameter(Pitch))) + 2 * getParameter(Fine) - 1,
                       static_cast<float>(bendType.stepOf(getParameter(BendRange))));
            break;
        case Polyphony:
            legato_ = s.mode != StretchSettings::Varispeed;
            setMaxVoices(legato_ ? 1 : 8);
            break;
        case Mode:
            s.mode = modeType.stepOf(x);
            if (s.mode < StretchSettings::Cyclic) analysePending_ = true;
            setParameter(Polyphony, getParameter(Polyphony));
            break;
        case TempoSync:
            tempoSync_ = x >= 0.5f;
            updateSpeed();
            break;
        case SelfSync: selfSync_ = x >= 0.5f; break;
        case Speed: updateSpeed(); break;
        case Window: s.grainRate = 1000 / windowType.realValue(x); break;
        case Transients: s.transients = x; break;
        case Random: s.randomDepth = 0.3465736f * x * x; break;
        case Formant: s.formantShift = 1.3862944f * centred; break;
        case KeyFormant: s.formantKeyscale = 0.11552453f * centred; break;
        case Start: s.start = x; break;
        case FiltKey: s.keytrack = 0.057762265f * x; break;
        case Attack: s.ampEnv.setStage(0.2f * x + 0.4f, EnvelopeParams::AttackCurve); break;
        case Level: s.level = 4 * x * x; break;
        case KeyPan: s.keyPan = keyPanType.stepOf(x); break;
        case LoopMode: s.looped = x >= 0.5f; break;
        case UserMode:
            if (!isPrepared_) break;  // read from a patch, which has told its own grain size
            if (userModeType.stepOf(x) == 1) askOwner(Window, 0.78f);
            if (userModeType.stepOf(x) == 2) askOwner(Window, 0.33f);
            break;
        case Tempo:
            if (x > 0.001f) {
                inverseTempo_ = 0.001f / x;
                view_.version = view_.version + 1;
            }
            updateSpeed();
            break;
        default: break;
    }
    if (index >= FiltOn && index <= FiltEnvVel) s.setFilter(index - FiltOn, x);
    if (index >= Attack && index <= VelSens) s.setAmplitude(index - Attack, x);
    s.changed();
}

void Stretcher::askOwner(int index, float x) {
    if (owner_) owner_->setChildParameter(this, index, x);
}

void Stretcher::updateSpeed() {
    settings_.speedRatio = tempoSync_ ? static_cast<float>(stream_->tempo()) * inverseTempo_ : 2 * getParameter(Speed);
    settings_.changed();
}

float Stretcher::lengthInBeats() const {
    const StretchContent* content = settings_.content.current();
    return content ? static_cast<float>(content->sample->frames) / (60 * inverseTempo_ * content->sample->rate) : 4;
}

void Stretcher::tempoChanged(int flags, double) {
    if (flags & zovPlugin::Transport::Tempo) updateSpeed();
}

// Content.

void Stretcher::analyse(StretchContent& content, bool pitchToo) {
    content.beats = &content.sample->analysis<BeatAnalysis>();
    // Following the pitch through a very long file takes too long for browsing: it plays in grains of fixed size.
    const bool isTooLong = isAudition && content.sample->frames > 600 * content.sample->rate;
    if (pitchToo && !isTooLong) content.pitch = &content.sample->analysis<PitchAnalysis>();
}

bool Stretcher::load(const std::string& path) {
    auto item = content::load(patch_ ? patch_->content : nullptr, path.c_str(), registersContent, isAudition);
    if (!item || !item->sample()) {
        if (file_.missing.empty()) file_.missing = path;
        return false;
    }
    auto content = std::make_unique<StretchContent>();
    Sample& sample = *item->sample();
    content->item = std::move(item);
    content->sample = &sample;
    content->rootNote = foldRootKey(sample.rootKey());
    if (!isAudition || settings_.mode != StretchSettings::Varispeed)
        analyse(*content, settings_.mode < StretchSettings::Cyclic);
    const float tempo = content->beats ? content->beats->tempo : sample.tempo > 0 ? sample.tempo : 120;

    view_ = {.contentFrames = sample.frames, .version = view_.version + 1};
    const bool looped = sample.loopLength > 0;
    view_.loopLength = looped ? static_cast<double>(sample.loopLength) / sample.frames : 1;
    view_.loopEnd = looped ? static_cast<double>(sample.loopEnd) / sample.frames : 1;
    file_ = {path, sample.describe(), ""};
    settings_.content.publish(std::move(content));  // first, so that notes of the old file don't follow the rest
    applyView();
    settings_.levelCurve.publish(std::make_unique<WarpMap>());
    settings_.panCurve.publish(std::make_unique<WarpMap>());
    setParameter(Tempo, tempo * 0.001f);
    if (settings_.looped != looped) askOwner(LoopMode, looped ? 1 : 0);
    return true;
}

void Stretcher::unload() {
    settings_.content.publish(nullptr);
    file_ = {};
    view_.version = view_.version + 1;
}

void Stretcher::applyView() {
    settings_.viewStart = view_.viewStart;
    settings_.viewEnd = view_.viewEnd;
    settings_.loopLength = view_.loopLength;
    settings_.loopEnd = view_.loopEnd;
}

bool Stretcher::replaceFile(const FileChange& move) {
    const std::string old = move.oldPath ? move.oldPath : "", next = move.newPath ? move.newPath : "";
    if (old.empty() || (old != file_.path && old != file_.missing)) return false;
    const View before = view_;
    if (next.empty())
        unload();
    else
        load(next);
    view_.viewStart = before.viewStart;
    view_.viewEnd = before.viewEnd;
    view_.loopLength = before.loopLength;
    view_.loopEnd = before.loopEnd;
    view_.version = view_.version + 1;
    applyView();
    return true;
}

void Stretcher::pollObserver() {
    kxDSP::pollObserver();
    if (!analysePending_.exchange(false)) return;
    const StretchContent* content = settings_.content.current();
    if (!content || (content->beats && content->pitch)) return;
    auto analysed = std::make_unique<StretchContent>();
    analysed->item = content::share(content->item);
    analysed->sample = content->sample;
    analysed->rootNote = content->rootNote;
    analyse(*analysed, true);
    const bool tellsTempo = !content->beats;
    const float tempo = analysed->beats->tempo;
    settings_.content.publish(std::move(analysed));
    if (tellsTempo) setParameter(Tempo, tempo * 0.001f);
}

bool Stretcher::setData(int key, const void* bytes, int length) {
    switch (key) {
        case ContentInfo: file_.info = textOf(bytes, length); return true;
        case Content:
            if (const std::string path = textOf(bytes, length); !path.empty()) return load(path);
            unload();
            return true;
        case ViewData: {
            const auto given =
                valueOf<std::array<double, 5>>(bytes, std::max(length, 0) - 1);  // more than these must be there
            if (!given) return true;
            auto values = *given;
            if (values[0] != 1)
                for (double& value : values) {
                    auto* const first = reinterpret_cast<char*>(&value);
                    std::reverse(first, first + sizeof value);
                }
            if (values[0] != 1) return false;
            for (double& value : values) value = value > 0 ? std::min(value, 1.0) : 0;  // also what isn't a number
            view_.viewStart = std::min(values[1], values[2]);
            view_.viewEnd = values[2];
            view_.loopLength = values[3];
            view_.loopEnd = values[4];
            view_.version = view_.version + 1;
            applyView();
            return true;
        }
        case LevelCurve:
        case PanCurve: {
            auto curve = WarpMap::parse(bytes, bytesOf(bytes, length).size(), 0.5f);
            if (!curve) return false;
            (key == LevelCurve ? settings_.levelCurve : settings_.panCurve).publish(std::move(curve));
            return true;
        }
        case ResetEditor:
            view_.editor1 = 0;
            view_.editor2 = 1;
            return true;
        case PatchKey::FileReplaced:
        case PatchKey::FileRemoved:
            return withValue<FileChange>(bytes, length, [&](const FileChange& change) { return replaceFile(change); });
        default: return false;
    }
}

const void* Stretcher::getData(int key, int& length) {
    switch (key) {
        case ContentInfo: return answer(file_.info, length);
        case Content: return answer(file_.savedPath(), length);
        case ViewData: return answerLive(view_, length);
        case LevelCurve:
        case PanCurve:
            return answer((key == LevelCurve ? settings_.levelCurve : settings_.panCurve).current()->entries, length);
        case LengthInBeats: return answer(beats_ = lengthInBeats(), length);
        case LengthInSixteenths: return answer(sixteenths_ = 4 * lengthInBeats(), length);
        case Overview:
            if (const StretchContent* content = settings_.content.current()) {
                length = sizeof(void*);
                return &content->sample->analysis<WaveformOverview>();
            }
            return noAnswer(length);
        case PatchKey::LoadedFiles:
        case PatchKey::MissingFiles: return file_.fileRecord(key, length);
        case DataKey::ActivityLayout: {
            static constexpr std::int32_t info[] = {3, 2, 1, 1, 0};
            return answer(info, length);
        }
        case DataKey::Activity: {
            const double position = view_.playPosition;
            activityStep_ = position >= 0 ? 1 + static_cast<int>(31.9 * position) : 0;
            return answer(activityStep_, length);
        }
        default: return noAnswer(length);
    }
}

// What moves on by itself or comes with the file is no part of a patch.
std::span<const char> Stretcher::savedData(int index) {
    if (index != ViewData) return kxDSP::savedData(index);
    savedView_ = view_;
    savedView_.playPosition = -1.0;
    savedView_.version = savedView_.contentFrames = 0;
    return bytesOf(&savedView_, sizeof savedView_);
}

// Notes.

bool Stretcher::midiIn(MidiEvent& event) {
    const int controller = event.data1;
    switch (event.status & 0xF0) {
        case MidiEvent::NoteStart:
        case MidiEvent::Hit: return event.data2 == 0 || !settings_.content.current() || startNote(event);
        case MidiEvent::Retune:
            forEachVoice([&](StretchVoice& voice) {
                if (retunes(event, voice.note)) voice.retune(event.pitch);
            });
            return true;
        case MidiEvent::PitchState: settings_.setBend(event); return true;
        case MidiEvent::NoteOff:
        case MidiEvent::NoteOn: endNote(event.data1, killsNote(event)); return true;
        case MidiEvent::Controller:
            if (controller == MidiController::Sustain) setPedal(event.data2 > 63);
            if (endsAll(event)) endAllNotes(controller == MidiController::AllSoundOff);
            if (controller == MidiController::ResetControllers) {
                settings_.resetBend();
                setPedal(false);
            }
            return true;
        default: return false;
    }
}

bool Stretcher::startNote(const MidiEvent& event) {
    const StretchContent& content = *settings_.content.current();
    const StretchSettings& s = settings_;
    const int frames = content.sample->frames;
    const double startFrame = (s.viewStart + (s.viewEnd - s.viewStart) * s.start) * frames;

    // An event that comes late starts where it would have got to by now.
    double position = 0;
    if (event.status == MidiEvent::Hit && event.start < 0) {
        position =
            -event.start * s.speedRatio * content.sample->rate * s.inverseRate * stream_->samplesPerQuarterNote();
        if (s.mode == StretchSettings::Varispeed) {
            const float semis = static_cast<float>(event.data1 + event.transposition - content.rootNote) +
                                event.finePitch + content.sample->fineTune() + s.totalSemis;
            position *= std::exp2(std::clamp(semis, -120.f, 120.f) / 12);
        }
        position += startFrame;
        if (!(position < frames)) return false;
    }
    const bool caughtUp = position > 0;

    StretchVoice* const held = findVoice([](StretchVoice& voice) { return voice.state > N4Voice::Released; });
    if (legato_ && !event.releaseHeld) {
        held_.push(event);
        if (held) {
            held->glideTo(event.data1);
            return true;
        }
    }
    if (event.releaseHeld)
        forEachVoice([](StretchVoice& voice) {
            if (voice.state > N4Voice::Released && voice.releasesOthers) voice.release(false);
        });
    if (!caughtUp) position = selfSync_ && held ? held->position() : startFrame;
    if (StretchVoice* voice = allocateVoice()) voice->start(event, content, position, caughtUp);
    return true;
}

void Stretcher::endNote(int note, bool killed) {
    const MidiEvent* const before = held_.remove(note);
    forEachVoice([&](StretchVoice& voice) {
        if (voice.note != note || (!killed && voice.state <= N4Voice::Released)) return;
        if (killed)
            voice.release(true);
        else if (pedal_)
            voice.state = N4Voice::HeldByPedal;
        else if (legato_ && before)
            voice.glideTo(before->data1);
        else
            voice.release(false);
    });
}

void Stretcher::endAllNotes(bool killed) {
    held_.clear();
    forEachVoice([&](StretchVoice& voice) {
        if (killed)
            voice.release(true);
        else if (voice.state <= N4Voice::Released)
            return;
        else if (pedal_)
            voice.state = N4Voice::HeldByPedal;
        else
            voice.release(false);
    });
}

void Stretcher::setPedal(bool down) {
    if (pedal_ && !down)
        forEachVoice([](StretchVoice& voice) {
            if (voice.state == N4Voice::HeldByPedal) voice.release(false);
        });
    pedal_ = down;
}

void Stretcher::process(float* const*, float* const* out, int frames, int& flags, int offset) {
    settings_.glideCutoff(frames);
    content::Store* const store = patch_ ? patch_->content : nullptr;
    settings_.content.retireUnused(store, [this](const StretchContent* content) {
        return findVoice([content](StretchVoice& voice) { return voice.content() == content; });
    });
    settings_.levelCurve.retireUnused(store);
    settings_.panCurve.retireUnused(store);

    if (newestVoice()) flags &= ~zovPlugin::ProcessFlags::OutputSilent;
    renderVoices([&](StretchVoice& voice) { return voice.render(out[0] + offset, out[1] + offset, frames); });
    const StretchVoice* const voice = newestVoice();
    view_.playPosition = voice ? voice->position() / voice->content()->sample->frames : -1;
}

static const RegisteredModule<Stretcher> registered("Stretcher", InstrumentModule);

}  // namespace Zov::N4
