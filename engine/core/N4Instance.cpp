#include "engine/core/N4Instance.h"

#include <algorithm>

#include "engine/core/FileRecord.h"
#include "engine/core/parameterXml.h"
#include "framework/keyedData.h"
#include "framework/log.h"
#include "framework/moduleParameterTypes.h"
#include "framework/text.h"

namespace Zov::N4 {
namespace {

using namespace zovPlugin;

const kxParameterTypeInt noteOctave{0, 8}, voiceLimit{0, 256};

struct SettingInfo {
    const char* key;
    const kxParameterType* type;
    float defaultValue;
};
const SettingInfo settingInfos[] = {{"NoteOctave", &noteOctave, 3.0f / 8}, {"VoiceLimit", &voiceLimit, 0}};

}  // namespace

N4Instance::N4Instance(zov::Node* parent, IDSPParentInterface* host, IStreamInfoInterface* stream)
    : kxDSP(parent, static_cast<kxStreamInfo*>(stream)), host_(host), patches_(std::make_unique<PatchList>()) {
    context_.content = &content_;
    context_.voices = &voices_;
    context_.outputs = &outputs_;
    context_.hostInput = &hostInput_;
    context_.instance = this;
    for (int i = 0; i < static_cast<int>(std::size(settingInfos)); ++i) setSetting(i, settingInfos[i].defaultValue);
    if (stream_) N4Instance::prepare(stream_);
}

N4Instance::~N4Instance() {
    for (N4Patch* patch : patches_.current()->patches) patch->release();
    for (N4Patch* patch : leaving_) patch->release();
}

N4Patch* N4Instance::createPatch(const XmlElement& element, std::string* message) {
    auto patch = std::make_unique<N4Patch>(*this, stream_);
    if (!patch->read(element, message)) return nullptr;
    std::vector<N4Patch*> patches = patches_.current()->patches;
    patches.push_back(patch.get());
    publish(std::move(patches));
    return patch.release();
}

void N4Instance::releasePatch(N4Patch* patch) {
    std::vector<N4Patch*> patches = patches_.current()->patches;
    if (std::erase(patches, patch) == 0) return;
    patch->setNodeName("");  // no path leads there any more
    leaving_.push_back(patch);
    publish(std::move(patches));
}

void N4Instance::publish(std::vector<N4Patch*> patches) {
    auto list = std::make_unique<PatchList>();
    list->patches = std::move(patches);
    list->leaving = leaving_;
    patches_.publish(std::move(list));
}

void N4Instance::setSetting(int index, float value) {
    if (index < 0 || index >= SettingCount) return;
    settings_[index] = value;
    if (index == NoteOctave) kxParameterTypeNote::middleOctave = noteOctave.stepOf(value);
    if (index == VoiceLimit) voices_.setVoiceLimit(voiceLimit.stepOf(value));
}

void N4Instance::readSettings(const XmlElement& instance) {
    for (int i = 0; i < static_cast<int>(std::size(settingInfos)); ++i)
        if (const XmlElement* element = instance.child(settingInfos[i].key))
            if (const auto value = parseNumber(element->text))
                setSetting(i, static_cast<float>(std::clamp(*value, 0.0, 1.0)));
}

XmlElement N4Instance::writeSettings() const {
    XmlElement instance{.name = "N4Instance"};
    for (int i = 0; i < static_cast<int>(std::size(settingInfos)); ++i)
        instance.addChild(settingInfos[i].key, formatNumber("%.4f", setting(i)));
    return instance;
}

bool N4Instance::setData(int key, const void* bytes, int length) {
    if (key == DataKey::AuxOutput) {
        const auto notice = exactValueOf<std::array<std::int32_t, 2>>(bytes, length);
        if (notice) outputs_.connect((*notice)[0], (*notice)[1] != 0, stream_->outputChannelCount());
        return notice.has_value();
    }
    const PatchReader list(patches_);
    bool taken = false;
    if (key == PatchKey::FileReplaced || key == PatchKey::FileRemoved || key == PatchKey::GrooveChanged)
        for (N4Patch* patch : list->patches) taken |= patch->setData(key, bytes, length);
    // Parts that load the new file must not find the old one under its name; only what nobody replaced has moved.
    if (!taken && key == PatchKey::FileReplaced) {
        const auto change = exactValueOf<FileChange>(bytes, length);
        if (change && change->newPath && *change->newPath) taken = content_.rename(change->oldPath, change->newPath);
    }
    return taken;
}

const void* N4Instance::getData(int key, int& length) {
    length = 0;
    if (key == PatchKey::Context) {
        length = sizeof(void*);
        return &context_;
    }
    const PatchReader list(patches_);
    if (key == PatchKey::LoadedFiles || key == PatchKey::MissingFiles) {
        FileRecord* first = nullptr;
        FileRecord** last = &first;
        for (N4Patch* patch : list->patches) last = appendFileRecords(last, *patch, key);
        return first ? answer(*first, length) : noAnswer(length);
    }
    if (key == DataKey::Latency || key == PatchKey::MasterGroove)
        for (N4Patch* patch : list->patches)
            if (const void* bytes = patch->getData(key, length)) return bytes;
    return nullptr;
}

bool N4Instance::prepare(kxStreamInfo* stream) {
    kxDSP::prepare(stream);
    if (stream) {
        maxBlockSize_ = std::max(stream->maxBlockSize(), 1);
        silence_.assign(static_cast<std::size_t>(maxBlockSize_), 0.0f);
        inputCopies_.resize(silence_.size() * hostInput_.hostChannels.size());
        outputs_.prepare(maxBlockSize_);
    }
    for (N4Patch* patch : patches_.current()->patches) patch->prepare(stream);
    return true;
}

void N4Instance::tempoChanged(int flags, double jump) {
    const PatchReader list(patches_);
    for (N4Patch* patch : list->patches) patch->tempoChanged(flags, jump);
}

void N4Instance::process(float* const* in, float* const* out, int frames, int& flags, int offset) {
    const RenderScope scope;
    const bool clear = flags & ProcessFlags::ClearOutputs;
    for (int done = 0; done < frames;) {
        const int count = std::min(frames - done, maxBlockSize_);
        render(in, out, count, clear, offset + done);
        done += count;
    }
    flags = clear ? ProcessFlags::ClearOutputs : 0;
}

void N4Instance::takeHostInput(float* const* in, float* const* out, int frames, int offset) {
    hostInput_.layout = in ? std::clamp<int>(stream_->outputChannelCount(), 0, SurroundChannel::Count) : 0;
    hostInput_.silence = silence_.data();
    hostInput_.hostChannels.fill(nullptr);
    float* const* const outEnd = out + stream_->totalChannelCount();
    for (int i = 0; i < hostInput_.layout; ++i) {
        const float*& channel = hostInput_.hostChannels[i];
        channel = in[i] ? in[i] + offset : silence_.data();
        if (in[i] && std::find(out, outEnd, in[i]) != outEnd) {  // the host works in place
            float* const copy = &inputCopies_[i * silence_.size()];
            std::copy_n(channel, frames, copy);
            channel = copy;
        }
    }
    hostInput_.channels.fill(silence_.data());
    hostInput_.channelCount = 0;
    for (const int host : stemLayouts[hostInput_.layout]) {
        if (host == -1) break;
        if (host >= 0) hostInput_.channels[hostInput_.channelCount] = hostInput_.hostChannels[host];
        ++hostInput_.channelCount;
    }
}

void N4Instance::render(float* const* in, float* const* out, int frames, bool clear, int offset) {
    const int channels = std::clamp<int>(stream_->outputChannelCount(), 0, SurroundChannel::Count);
    const int total = stream_->totalChannelCount();
    takeHostInput(in, out, frames, offset);
    if (clear)
        for (int i = 0; i < total; ++i)
            if (out[i]) std::fill_n(out[i] + offset, frames, 0.0f);
    outputs_.beginBlock(out, channels, total, offset);

    const PatchReader list(patches_);
    if (!list->entered) {
        for (N4Patch* patch : list->leaving) patch->freeAllVoices();
        list->entered = true;
    }
    int flags = clear ? ProcessFlags::InputSilent : 0;
    for (N4Patch* patch : list->patches) patch->process(nullptr, outputs_.main(), frames, flags, 0);
}

bool N4Instance::midiIn(MidiEvent& event) {
    const RenderScope scope;
    const PatchReader list(patches_);
    bool taken = false;
    for (N4Patch* patch : list->patches) taken |= patch->midiIn(event);
    return taken;
}

void N4Instance::pollObserver() {
    for (N4Patch* patch : std::vector(patches_.current()->patches)) patch->pollObserver();
    kxDSP::pollObserver();
    content::sweep(&content_);
    if (patches_.current()->entered) {
        for (N4Patch* patch : leaving_) patch->release();
        leaving_.clear();
    }
    patches_.reclaim();
    flushDebugPrints();
}

}  // namespace Zov::N4
