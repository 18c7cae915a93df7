#include "engine/modules/instruments/SlicePlayer.h"

#include <climits>
#include <cmath>

#include "engine/core/N4Patch.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "framework/keyedData.h"

namespace Zov::N4 {
namespace {

const kxParameterTypeInt pitchType(-24, 48, "%+d", "semi"), bendType(0, 12, "%d", "semi"),
    voicesType(1, 15, "%d", "voices");
const kxParameterTypeFloat fineType(-100, 100, "%+.0f", "cent"), lengthType(67, 133, "%.0f", "%"),
    tempoType(0, 1000, "%.2f", "bpm");
const kxParameterTypeBiSquared pitchEnvType(-60, 60, "%+.2f", "semi");
const kxParameterTypeString filterType("LP|BP|HP|EQ"), snapType("Off|4|8|16|32");
const kxParameterTypeSquared holdType(0, 500, "%.1f", "ms");
const kxParameterTypeExp cutoffType(20, 40000, nullptr, "Hz");
const kxParameterTypedB levelType(-100, 12, "%+.1f", "dB");
const N4EnvelopeTime decayType(30);

using P = SlicePlayer;

const ParameterRecord parameters[] = {
    {P::Pitch, "Pitch", 0, 0.5f, "Pitch", &pitchType},
    {P::Fine, "Fine", 0, 0.5f, "Fine Tune", &fineType},
    {P::BendRange, "BendRange", 0, 1, "Pitch Bend Range", &bendType},
    {P::PitchEnvDepth, "PitchEnvDepth", 0, 0.5f, "Pitch Env Depth", &pitchEnvType},
    {P::Polyphony, "Polyphony", 0, 0.5f, "Polyphony", &voicesType},
    {P::Start, "Start", 0, 0, "Start", &percentType},
    {P::Extension, "Extension", 0, 1, "Length", &lengthType},
    {P::FiltOn, "FiltOn", 0, 1, "Filter", &onOffType},
    {P::FiltMode, "FiltMode", 0, 0, "Filter Mode", &filterType},
    {P::Cutoff, "Cutoff", 0, 1, "Cutoff", &cutoffType},
    {P::Reso, "Reso", 0, 0.2f, "Reso", &percentType},
    {P::FiltAttack, "FiltAttack", 0, 0, "Filter Attack", &holdType},
    {P::FiltHold, "FiltHold", 0, 0, "Filter Hold", &holdType},
    {P::FiltDecay, "FiltDecay", 0, 0.25f, "Filter Decay", &decayType},
    {P::FiltSustain, "FiltSustain", 0, 0, "Filter Sustain", &percentType},
    {P::FiltRelease, "FiltRelease", 0, 0.25f, "Filter Release", &decayType},
    {P::FiltEnvDepth, "FiltEnvDepth", 0, 0.5f, "Filter Env Depth", &bipolarType},
    {P::FiltEnvVel, "FiltEnvVel", 0, 0, "Filter Env Vel Sens", &percentType},
    {P::Attack, "Attack", 0, 0.03f, "Attack", &holdType},
    {P::Hold, "Hold", 0, 0.1f, "Hold", &holdType},
    {P::Decay, "Decay", 0, 1, "Decay", &decayType},
    {P::Sustain, "Sustain", 0, 0, "Sustain", &percentType},
    {P::Release, "Release", 0, 0.2f, "Release", &decayType},
    {P::Level, "Level", 0, 0.5f, "Level", &levelType},
    {P::VelSens, "VelSens", 0, 0.5f, "Vel Sens", &percentType},
    {P::Low, "Low", 0, 1, "Low", &onOffType},
    {P::Mid, "Mid", 0, 1, "Mid", &onOffType},
    {P::High, "High", 0, 1, "High", &onOffType},
    {P::Snap, "Snap", 0, 0, "Snap", &snapType},
    {P::ContentInfo, "ContentInfo", text, 0},
    {P::Content, "Content", text, 0},
    {P::SliceInfo, "SliceInfo", text, 0},
    {P::OriginalTempo, "OriginalTempo", 0, 0.12f, "Original Tempo", &tempoType},
    {P::PreviewInSync, "PreviewInSync", 0, 1, "Preview Sync", &onOffType},
    {P::PreviewLooped, "PreviewLooped", 0, 1, "Preview Looped", &onOffType},
    {P::UseRootNote, "UseRootNote", 0, 0, "Use Root Note", &onOffType},
};
constexpr int shownCount = P::ContentInfo;
static_assert(P::FiltEnvVel - P::FiltOn == PlayerSettings::FiltEnvVel &&
              P::VelSens - P::Attack == PlayerSettings::VelSens);

// Data keys beyond the table. Places are shares of the list's length, as doubles.
enum {
    LengthInQuarters = 37,  // get: float, quarter beats
    AuditionSlice,          // set: int32
    StartPreview,           // set: int32, the first slice; below 0 it stops
    DrawView,               // set: the caller's cells, which are filled
    ExportOneChannel,       // get: the slices as a MIDI file, as far as its first channel has notes
    ExportSlices,
    FitTempo,        // set: to OriginalTempo
    ViewRecord,      // get
    SplitSlice,      // set: a place
    RefitTail = 47,  // set: int32
    DeleteSlice,     // set: a place
    ReplaceSlice,    // set: Slice, for the one that sounded last
    ResetSequence,   // set: the patch is told
    FindSlices,      // set: as after loading
    CropSlices,      // set: two places
};

MidiEvent sliceEvent(int note, int velocity, int slice) {
    MidiEvent event = midiMessage(MidiEvent::NoteStart, note, velocity);
    event.gain = 1;
    event.releaseHeld = 1;
    event.slice = slice + 1;
    return event;
}

}  // namespace

SlicePlayer::SlicePlayer(kxDSP* owner, kxStreamInfo* stream)
    : kxDSP(owner, stream), N4Voices(voicePool(owner), settings_), patch_(patchContext(owner)) {
    setParameterTable(parameters, shownCount, ParameterCount);
}

bool SlicePlayer::prepare(kxStreamInfo* stream) {
    kxDSP::prepare(stream);
    freeAllVoices();
    settings_.prepare(*stream_);
    settings_.reverseHeld = false;
    previewSlice_ = -1;
    requestedSlice_ = requestedStart_ = 0;
    for (int i = 0; i < ParameterCount; ++i) setParameter(i, getParameter(i));
    settings_.settleCutoff();
    for (auto& cell : cells_) cell = 0;
    return true;
}

void SlicePlayer::setParameter(int index, float x) {
    kxDSP::setParameter(index, x);
    SliceSettings& s = settings_;
    const float centred = x - 0.5f;
    switch (index) {
        case Pitch:
        case Fine:
        case BendRange:
            s.setPitch(static_cast<float>(pitchType.stepOf(getParameter(Pitch))) + 2 * getParameter(Fine) - 1,
                       static_cast<float>(bendType.stepOf(getParameter(BendRange))));
            break;
        case PitchEnvDepth: s.pitchEnvDepth = 13.8629f * centred * std::abs(centred); break;
        case Polyphony: setMaxVoices(voicesType.stepOf(x)); break;
        case Start: s.start = x; break;
        case Extension: s.extension = 2 * x - 1; break;
        case Level: s.level = 2 * x * x; break;
        case Low:
        case Mid:
        case High: classes_[index - Low] = x >= 0.5f; break;
        case PreviewInSync: previewInSync_ = x >= 0.5f; break;
        case PreviewLooped: previewLooped_ = x >= 0.5f; break;
        case UseRootNote: s.useRootNote = x >= 0.5f; break;
        default: break;
    }
    // Both attacks are as short as the hold times.
    if (index >= FiltOn && index <= FiltEnvVel) s.setFilter(index - FiltOn, index == FiltAttack ? 0.35356f * x : x);
    if (index >= Attack && index <= VelSens) s.setAmplitude(index - Attack, index == Attack ? 0.35356f * x : x);
    s.changed();
}

// Content.

bool SlicePlayer::install(std::unique_ptr<SliceList> list) {
    if (!list) return false;
    view_.slices = list->slices.data();
    view_.count = list->count();
    view_.regionStart = 0;
    view_.regionEnd = 1;
    if (list->count() > 0) {
        view_.regionStart = static_cast<double>(list->slices.front().start) / list->sample->frames;
        view_.regionEnd = static_cast<double>(list->slices[list->count() - 1].end) / list->sample->frames;
    }
    ++view_.listVersion;
    list_.publish(std::move(list));
    return true;
}

bool SlicePlayer::load(const std::string& path) {
    setParameter(UseRootNote, 0);
    auto item = content::load(patch_ ? patch_->content : nullptr, path.c_str(), true, isAudition);
    if (!item || !item->sample()) {
        if (file_.missing.empty()) file_.missing = path;
        return false;
    }
    auto list = std::make_unique<SliceList>(std::move(item));
    file_ = {path, list->sample->describe(), ""};
    contentTempo_ = list->tempo;
    lengthQuarters_ = 4 * list->length();
    setParameter(OriginalTempo, list->tempo * 0.001f);
    return install(std::move(list));
}

void SlicePlayer::unload() {
    list_.publish(nullptr);
    file_ = {};
    waitingText_.clear();
    view_.slices = nullptr;
    view_.count = 0;
    view_.regionStart = 0;
    view_.regionEnd = 1;
    ++view_.listVersion;
}

bool SlicePlayer::setText(const std::string& text) {
    if (text.size() < 8) return false;
    if (!file_.missing.empty()) {
        waitingText_ = text;
        return true;
    }
    const SliceList* list = list_.current();
    return list && install(readSlices(*list, text));
}

bool SlicePlayer::replaceFile(const FileChange& move, bool remove) {
    const std::string old = move.oldPath ? move.oldPath : "";
    const std::string next = move.newPath && !remove ? move.newPath : "";
    if (old.empty()) return false;
    if (old == file_.missing) {
        if (next.empty())
            unload();
        else if (load(next) && !waitingText_.empty())
            setText(std::exchange(waitingText_, ""));
        return true;
    }
    const SliceList* list = list_.current();
    if (!list || old != file_.path) return false;
    if (next.empty()) {
        unload();
        return true;
    }
    // The slices stay where they are, as far as the new file reaches.
    auto item = content::load(patch_ ? patch_->content : nullptr, next.c_str(), true, isAudition);
    if (!item || !item->sample()) return false;
    file_ = {next, item->sample()->describe(), ""};
    return install(std::make_unique<SliceList>(*list, list->slices, std::move(item)));
}

// The slices keep their sound and move to the tempo that the user says the file has.
bool SlicePlayer::setTempo() {
    const float tempo = getParameter(OriginalTempo) * 1000;
    const SliceList* list = list_.current();
    if (list && list->count() > 0 && tempo > 1 && std::abs(tempo - contentTempo_) > 0.001f) {
        install(stretchSlices(*list, tempo / contentTempo_));
        contentTempo_ = tempo;
        lengthQuarters_ = 4 * list_.current()->length();
    }
    return false;
}

void SlicePlayer::tellPatch(int key, const void* bytes, int length) {
    if (patch_ && patch_->patch) patch_->patch->setData(key, bytes, length);
}

bool SlicePlayer::setData(int key, const void* bytes, int length) {
    const SliceList* list = list_.current();
    const bool hasSlices = list && list->count() > 0;
    switch (key) {
        case ContentInfo: file_.info = textOf(bytes, length); return true;
        case Content:
            if (const std::string path = textOf(bytes, length); !path.empty()) {
                if (!load(path)) return false;
                waitingText_.clear();  // it belongs to a file that is no longer wanted
            } else {
                unload();
            }
            return true;
        case SliceInfo: return setText(textOf(bytes, length));
        case AuditionSlice:
            return withValue<std::int32_t>(
                bytes, length, [&](int index) { requestedSlice_ = std::clamp(index, -1, INT_MAX - 1) + 1; });
        case StartPreview:
            return withValue<std::int32_t>(bytes, length, [&](int index) {
                requestedStart_ = index >= 0 ? std::min(index, INT_MAX - 1) + 1 : -1;
            });
        case DrawView: {
            if (!bytes || length < 4 || view_.viewCells <= 0) return false;
            const auto cells = std::min<std::size_t>(view_.viewCells, length / 4);
            const std::span out(static_cast<std::uint32_t*>(const_cast<void*>(bytes)), cells);
            if (list)
                drawSlices(*list, {view_.viewStart, view_.viewLength, static_cast<float>(view_.viewGain)}, out);
            else
                std::ranges::fill(out, 0);
            return true;
        }
        case FitTempo: return setTempo();
        case SplitSlice:
            return withValue<double>(bytes, length,
                                     [&](double place) { return !hasSlices || install(splitSlice(*list, place)); });
        case RefitTail:
            if (const auto index = valueOf<std::int32_t>(bytes, length); index && hasSlices)
                install(refitTail(*list, *index));
            return true;
        case DeleteSlice: {
            const auto place = valueOf<double>(bytes, length);
            if (!place) return false;
            if (!hasSlices) return true;
            int deleted = 0;
            auto rest = deleteSlice(*list, *place, deleted);
            if (!rest) return false;
            tellPatch(fourCharCode("dels"), &deleted, sizeof deleted);
            return install(std::move(rest));
        }
        case ReplaceSlice:
            return withValue<Slice>(bytes, length, [&](const Slice& slice) {
                if (hasSlices) install(replaceSlice(*list, view_.lastSlice, slice));
            });
        case ResetSequence:
            if (list) tellPatch(fourCharCode("ress"), nullptr, 0);
            return true;
        case FindSlices:
            if (list) load(std::string(file_.path));
            return true;
        case CropSlices:
            return withValue<std::array<double, 2>>(bytes, length, [&](const auto& places) {
                if (hasSlices) install(cropSlices(*list, places[0], places[1]));
            });
        case PatchKey::FileReplaced:
        case PatchKey::FileRemoved:
            return withValue<FileChange>(bytes, length, [&](const FileChange& change) {
                return replaceFile(change, key == PatchKey::FileRemoved);
            });
        default: return false;
    }
}

const void* SlicePlayer::getData(int key, int& length) {
    const SliceList* list = list_.current();
    switch (key) {
        case ContentInfo: return answer(file_.info, length);
        case Content: return answer(file_.savedPath(), length);
        case SliceInfo:
            text_ = !waitingText_.empty() ? waitingText_ : list && list->count() > 0 ? writeSlices(*list) : "";
            return answer(text_, length);
        case LengthInQuarters: return answer(lengthQuarters_, length);
        case ExportOneChannel:
        case ExportSlices:
        case fourCharCode("dmf2"):
            midi_ = list ? exportSlices(*list, key == ExportOneChannel ? 127 : 2047) : "";
            return answer(std::span(midi_), length);
        case ViewRecord:
        case fourCharCode("slvw"): return answerLive(view_, length);
        case DataKey::KeyRange: return answer(keyCount_ = view_.count, length);
        case PatchKey::LoadedFiles:
        case PatchKey::MissingFiles: return file_.fileRecord(key, length);
        case DataKey::ActivityLayout: {
            static constexpr std::int32_t info[] = {3, 3, 1, 14, 2};
            return answer(info, length);
        }
        case DataKey::Activity: {
            // Cells fade by one step with each look at them.
            const int rest = view_.count == 0 ? 0 : view_.count >= 14 ? 1 : 10;
            for (std::size_t i = 0; i < cells_.size(); ++i) {
                const int cell = cells_[i];
                shownCells_[i] = cell > rest && rest > 0 ? cell - 1 : rest;
                cells_[i] = shownCells_[i];
            }
            return answer(shownCells_, length);
        }
        default: return noAnswer(length);
    }
}

// Notes.

bool SlicePlayer::midiIn(MidiEvent& event) {
    const int kind = event.status & 0xF0, note = event.data1;
    switch (kind) {
        case MidiEvent::NoteStart:
        case MidiEvent::Hit:
            if (note == PreviewAll)
                startPreview(0, event.data2);
            else if (note == Reverse)
                settings_.reverseHeld = true;
            else
                return playSlice(event);
            return true;
        case MidiEvent::NoteOn:
            if (event.data2 > 0) {
                MidiEvent start = midiMessage(MidiEvent::NoteStart, note, event.data2);
                start.gain = 1;
                return midiIn(start);
            }
            [[fallthrough]];
        case MidiEvent::NoteOff:
            if (note == PreviewAll) {
                stepPreview(false);
                endNote(PreviewVoice, false);
            } else if (note == Reverse) {
                settings_.reverseHeld = false;
            } else {
                endNote(note, killsNote(event));
            }
            return true;
        case MidiEvent::PitchState: settings_.setBend(event); return true;
        case MidiEvent::Controller:
            if (endsAll(event)) {
                stepPreview(false);
                settings_.reverseHeld = false;
                forEachVoice([](SliceVoice& voice) { voice.release(false); });
            }
            if (note == MidiController::ResetControllers) settings_.resetBend();
            return true;
        default: return false;
    }
}

void SlicePlayer::endNote(int note, bool killed) {
    forEachVoice([&](SliceVoice& voice) {
        if (voice.note == note) voice.release(killed);
    });
}

void SlicePlayer::resetAllVoices() {
    stepPreview(false);
    N4Voices::resetAllVoices();
}

bool SlicePlayer::playSlice(const MidiEvent& event) {
    if (comesTooLate(event)) return false;
    if (event.releaseHeld)
        forEachVoice([](SliceVoice& voice) {
            if (voice.yields()) voice.release(false);
        });
    const SliceList* list = list_.current();
    const std::int64_t wanted =
        event.slice != 0 ? event.slice - std::int64_t{1} : std::int64_t{event.transposition} + event.data1 - FirstSlice;
    if (!list || wanted < 0 || wanted >= list->count()) return true;
    const int index = static_cast<int>(wanted);
    view_.lastSlice = index;
    const Slice& slice = list->slices[index];
    if (slice.mute || !classes_[slice.tag]) return true;
    if (SliceVoice* voice = allocateVoice()) voice->start(event, *list, index, *stream_);
    light(index, list->count(), event.data2);
    return true;
}

void SlicePlayer::light(int slice, int count, int velocity) {
    if (count >= 14) {
        cells_[slice * 14 / count] = velocity / 16 + 2;
    } else {
        const int pair = slice * 7 / count;
        cells_[2 * pair] = cells_[2 * pair + 1] = velocity / 16 + 12;
    }
}

// All slices in turn, in time.

void SlicePlayer::startPreview(int slice, int velocity) {
    previewVelocity_ = velocity;
    previewSlice_ = slice;
    previewCountdown_ = 0;
}

void SlicePlayer::stepPreview(bool sounds) {
    const SliceList* list = list_.current();
    const int count = list ? list->count() : 0;
    const int index = previewSlice_ >= 0 && previewSlice_ < count ? previewSlice_ : 0;
    previewSlice_ = -1;
    if (!sounds || count == 0) return;

    const bool isLast = index + 1 == count;
    // Without any length it would never get on.
    if (list->length() > 0 && (!isLast || previewLooped_)) {
        const double framesPerBeat =
            previewInSync_ ? stream_->samplesPerQuarterNote() : 60 / list->tempo * stream_->sampleRate();
        const double length = (list->slices[index + 1].position - list->slices[index].position) * framesPerBeat;
        previewSlice_ = isLast ? 0 : index + 1;
        previewCountdown_ += std::clamp(length, 1.0, 2e9);
    }
    playSlice(sliceEvent(PreviewVoice, previewVelocity_, index));
}

void SlicePlayer::takeRequests() {
    const int slice = requestedSlice_.exchange(0), start = requestedStart_.exchange(0);
    if (slice != 0)
        playSlice(sliceEvent(FirstSlice, 100, slice - 1));
    else if (start < 0)
        stepPreview(false);
    else if (start > 0 && list_.current() && start <= list_.current()->count())
        startPreview(start - 1, 100);
}

void SlicePlayer::process(float* const*, float* const* out, int frames, int& flags, int offset) {
    settings_.glideCutoff(frames);
    list_.retireUnused(patch_ ? patch_->content : nullptr, [this](const SliceList* list) {
        return findVoice([list](SliceVoice& voice) { return voice.list() == list; });
    });
    takeRequests();
    const double stretch = tempo_.takeStretch(*stream_);
    if (previewInSync_) previewCountdown_ *= stretch;

    for (int done = 0; done < frames;) {
        if (previewSlice_ >= 0 && previewCountdown_ < 0.5) stepPreview(true);
        int count = frames - done;
        if (previewSlice_ >= 0) {
            count = static_cast<int>(std::min(previewCountdown_ + 0.5, static_cast<double>(count)));
            previewCountdown_ -= count;
        }
        if (newestVoice()) flags &= ~zovPlugin::ProcessFlags::OutputSilent;
        const int at = offset + done;
        renderVoices([&](SliceVoice& voice) { return voice.render(out[0] + at, out[1] + at, count); });
        done += count;
    }
}

static const RegisteredModule<SlicePlayer> registered("SlicePlayer", InstrumentModule);

}  // namespace Zov::N4
