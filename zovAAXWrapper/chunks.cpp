// What the host's session holds of an instance.
#include <cmath>
#include <cstring>
#include <new>
#include <span>
#include <utility>

#include "framework/controls.h"
#include "framework/keyedData.h"
#include "framework/log.h"
#include "zovAAXWrapper/ZOVAAX_Parameters.h"

namespace {

constexpr auto code = [](const char* text) { return static_cast<std::uint32_t>(fourCharCode(text)); };

// In the order in which a session stores and restores them; the DSP root's own follow.
const std::uint32_t fixedChunks[] = {code("elck"), code("Kxlm"), code("midi"), code("ZvUI"), code("mdfy")};
constexpr int fixedChunkCount = std::size(fixedChunks);

constexpr int settleTicks = 15;
constexpr float sameValue = 0.009f;

// Some hosts turn the id round.
bool isEditorChunk(std::uint32_t id) {
    return id == code("ZvUI") || id == code("IUvZ");
}
bool mayBeEmpty(std::uint32_t id) {
    return isEditorChunk(id) || id == code("test") || id == code("tset");
}

// Nothing when the size can't be right.
std::span<const char> dataOf(const aax::ChunkRecord& chunk) {
    constexpr std::int32_t largest = INT32_MAX - static_cast<std::int32_t>(sizeof chunk);
    if (chunk.size <= 0 || chunk.size > largest) return {};
    return {chunk.data(), static_cast<std::size_t>(chunk.size)};
}

std::vector<char> copyOf(const aax::ChunkRecord& chunk) {
    const char* start = reinterpret_cast<const char*>(&chunk);
    return {start, start + sizeof chunk + chunk.size};
}

const aax::ChunkRecord& recordIn(const std::vector<char>& copy) {
    return *reinterpret_cast<const aax::ChunkRecord*>(copy.data());
}

// Anything may stand before the values.
std::vector<float> readControlValues(const aax::ChunkRecord& chunk) {
    const std::span<const char> data = dataOf(chunk);
    constexpr char marker[] = {1, 1, 1, 1};
    const auto start = std::search(data.begin(), data.end(), std::begin(marker), std::end(marker));
    return decodeControls(data.subspan(start - data.begin()));
}

}  // namespace

int ZOVAAX_Parameters::dspChunkId(int position) const {
    return root_->chunkIdAt(position);
}

aax::Result ZOVAAX_Parameters::GetNumberOfChunks(std::int32_t& count) {
    if (!root_) return aax::ErrorNullObject;
    count = fixedChunkCount + dspChunkCount_;
    return aax::Success;
}

aax::Result ZOVAAX_Parameters::GetChunkIDFromIndex(std::int32_t index, std::uint32_t& id) {
    if (!root_) return aax::ErrorNullObject;
    if (index < 0 || index >= fixedChunkCount + dspChunkCount_) return aax::ErrorInvalidChunkIndex;
    if (index < fixedChunkCount) {
        id = fixedChunks[index];
        return aax::Success;
    }
    const int own = dspChunkId(index - fixedChunkCount);
    if (own < 1) return aax::ErrorInvalidChunkIndex;
    id = static_cast<std::uint32_t>(own);
    return aax::Success;
}

std::vector<char> ZOVAAX_Parameters::currentChunk(std::uint32_t id) {
    if (id == code("elck")) {
        std::vector<float> values(published_.size());
        for (std::size_t i = 0; i < values.size(); ++i) values[i] = pluginValue(static_cast<int>(i));
        return encodeControls(values);
    }
    if (id == code("mdfy")) {
        const char* bytes = reinterpret_cast<const char*>(&modificationCounter_);
        return {bytes, bytes + sizeof modificationCounter_};
    }
    if (isEditorChunk(id)) {
        if (!editor_) return {};
        // A session may be saved again without the editor ever having been open.
        deliverEditorChunk(false);
        int length = 0;
        const char* state = editor_->saveState(length);
        return state && length > 0 ? std::vector<char>(state, state + length) : std::vector<char>();
    }
    return plugin_->getChunk(static_cast<int>(id == code("Kxlm") ? code("chnk") : id));
}

aax::Result ZOVAAX_Parameters::GetChunkSize(std::uint32_t id, std::uint32_t& size) {
    if (!root_) return aax::ErrorNullObject;
    std::vector<char>& data = fetched_[id];
    data = currentChunk(id);
    if (data.empty() && !mayBeEmpty(id)) return aax::ErrorIncorrectChunkSize;
    size = static_cast<std::uint32_t>(data.size());
    return aax::Success;
}

aax::Result ZOVAAX_Parameters::GetChunk(std::uint32_t id, aax::ChunkRecord* chunk) {
    if (!root_) return aax::ErrorNullObject;
    std::vector<char> data = std::exchange(fetched_[id], {});
    if (id == code("elck")) data = currentChunk(id);  // the values of this moment, whose size never changes
    if (data.empty() && !mayBeEmpty(id)) return aax::ErrorIncorrectChunkSize;
    chunk->size = static_cast<std::int32_t>(data.size());
    std::copy(data.begin(), data.end(), chunk->data());
    // From here on the host compares with what it has just been given.
    if (id == code("mdfy")) hostKnowsStateDiffers_ = false;
    if (id == code("elck")) {
        const std::vector<float> values = decodeControls(data);
        for (std::size_t i = 0; i < values.size(); ++i) published_[i].lastHostValue = values[i];
        constexpr char name[sizeof chunk->name] = "Complete Controls State";
        chunk->version = 1;
        chunk->manufacturer = static_cast<std::uint32_t>(description()->vendorId);
        chunk->product = static_cast<std::uint32_t>(description()->productId);
        std::memcpy(chunk->name, name, sizeof name);
    }
    return aax::Success;
}

// Always succeeds: a host might drop the whole session otherwise.
aax::Result ZOVAAX_Parameters::SetChunk(std::uint32_t id, const aax::ChunkRecord* chunk) try {
    settleCountdown_ = settleTicks;
    const std::span<const char> data = dataOf(*chunk);
    if (!root_ || data.empty()) {
        // nothing to take
    } else if (id == code("elck")) {
        pendingControls_ = copyOf(*chunk);
        if (std::exchange(sessionOpening_, false)) root_->setData(DataKey::SessionOpened, "", 1);
    } else if (id == code("mdfy")) {
        if (data.size() == sizeof modificationCounter_)
            std::memcpy(&modificationCounter_, data.data(), sizeof modificationCounter_);
    } else if (isEditorChunk(id)) {
        const std::lock_guard lock(pendingEditorMutex_);
        if (acceptEditorChunk_) pendingEditor_ = copyOf(*chunk);
    } else {
        const bool isState = id == code("Kxlm") || id == code("chna");
        const int target = static_cast<int>(isState ? code("chna") : id);
        if (isState) hostKnowsStateDiffers_ = false;
        if (!plugin_->setChunk(target, data.data(), chunk->size))
            debugPrint(DebugMask::Always, "A part of the session (%08x) was refused.", id);
        if (isState) stateApplied_ = true;
    }
    applyPendingChunks();
    return aax::Success;
} catch (const std::bad_alloc&) {
    debugPrint(DebugMask::Always, "No memory for a part of the session (%08x, %d bytes).", id, chunk->size);
    return aax::Success;
}

// The parameter values come first in a session but win over those in the plug-in's state.
void ZOVAAX_Parameters::applyPendingChunks() {
    if (!std::exchange(stateApplied_, false) || pendingControls_.empty()) return;
    const std::vector<char> chunk = std::exchange(pendingControls_, {});
    if (!productHandlesControls_) {
        applyControls(chunk);
        return;
    }
    for (Published& parameter : published_) parameter.lastHostValue = -1;
    plugin_->setChunk(DataKey::HostControls, chunk.data(), static_cast<int>(chunk.size()));
    for (std::size_t i = 0; i < published_.size(); ++i)
        published_[i].lastHostValue = root_->getParameter(static_cast<int>(i));
}

void ZOVAAX_Parameters::applyControls(const std::vector<char>& chunk) {
    const std::vector<float> values = readControlValues(recordIn(chunk));
    for (std::size_t i = 0; i < std::min(values.size(), published_.size()); ++i) {
        Published& parameter = published_[i];
        if (!parameter.host || !std::isfinite(values[i])) continue;
        if (const auto value = pluginToHostValue(parameter, std::clamp(values[i], 0.0f, 1.0f))) {
            parameter.ownEdit = -1;  // the state has replaced it
            SetParameterNormalizedValue(parameter.host->id, *value);
            parameter.lastHostValue = static_cast<float>(*value);
        }
    }
}

aax::Result ZOVAAX_Parameters::CompareActiveChunk(const aax::ChunkRecord* chunk, bool& equal) {
    equal = true;
    if (!root_) return aax::ErrorNullObject;
    if (chunk->chunk == code("elck")) {
        equal = !controlsDiffer(*chunk);
    } else if (chunk->chunk == code("mdfy") && chunk->size == sizeof modificationCounter_) {
        equal = std::memcmp(chunk->data(), &modificationCounter_, sizeof modificationCounter_) == 0;
        hostKnowsStateDiffers_ = !equal;
    }
    return aax::Success;
}

bool ZOVAAX_Parameters::controlsDiffer(const aax::ChunkRecord& chunk) const {
    const std::vector<float> values = readControlValues(chunk);
    for (std::size_t i = 0; i < std::min(values.size(), published_.size()); ++i) {
        const float known = published_[i].lastHostValue;
        const float now = known < 0 ? pluginValue(static_cast<int>(i)) : known;
        if (std::abs(values[i] - now) > sameValue) return true;
    }
    return false;
}

void ZOVAAX_Parameters::deliverEditorChunk(bool last) {
    std::vector<char> chunk;
    {
        const std::unique_lock lock(pendingEditorMutex_, std::try_to_lock);
        if (!lock) return;  // next time
        chunk = std::exchange(pendingEditor_, {});
        if (last) acceptEditorChunk_ = false;
    }
    // Outside the lock: the editor may handle events that set the next chunk.
    if (!chunk.empty()) editor_->restoreState(recordIn(chunk).data(), recordIn(chunk).size, false);
}
