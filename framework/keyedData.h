// Values in and out of setData() and getData(). One rule says who owns the bytes: those given to setData() are the
// caller's and last for the call; those answered by getData() stay the node's own until the next call for that key.
//
//     bool setData(int key, const void* bytes, int length) override {
//         switch (key) {
//             case Name: name_ = textOf(bytes, length); return true;
//             case Step: return withValue<std::int32_t>(bytes, length, [&](int step) { select(step); });
//             default: return false;
//         }
//     }
//     const void* getData(int key, int& length) override {
//         switch (key) {
//             case Name: return answer(name_, length);                      // a member
//             case Level: return answers_.copy<float>(key, level_, length);  // calculated, or the audio thread's
//             default: return noAnswer(length);
//         }
//     }
#pragma once

#include <algorithm>
#include <cmath>
#include <concepts>
#include <cstring>
#include <map>
#include <optional>
#include <ranges>
#include <span>
#include <string>
#include <type_traits>
#include <vector>

#include "framework/interfaces.h"

// Codes that several rooms, or modules of several groups, use. Those of a patch and its parts are in PatchKey.
namespace DataKey {
enum : int {
    State = fourCharCode("chnk"),             // get, set: the whole sound
    StateWithMidi = fourCharCode("midi"),     // the same, followed by the controller assignments
    AlternativeState = fourCharCode("chna"),  // set: read as State is
    CheckedState = fourCharCode("chck"),      // the same
    PresetLoaded = fourCharCode("plfi"),      // set, no bytes
    PresetGeneration = fourCharCode("crFl"),  // get: int32
    SessionOpened = fourCharCode("sess"),     // set
    HostPath = fourCharCode("path"),          // set: text
    HostControls = fourCharCode("elck"),      // set: a first byte of 1 before the host sets all controls, else after
    Latency = fourCharCode("ltcy"),           // get: int32 frames
    PitchWheel = fourCharCode("ptwl"),        // get: float
    EditorSize = fourCharCode("resz"),        // set, to the host binding: int32 width and height
    AuxOutput = fourCharCode("auxo"),         // set: int32 bus, int32 whether it is connected
    FullyWet = fourCharCode("PTFW"),          // set, to an effect that stands in a send
    ActivityLayout = fourCharCode("CADi"),    // get, of a part: five int32 that describe its activity display
    Activity = fourCharCode("CADs"),          // get: an int32 for each cell of that display
    KeyRange = fourCharCode("keyr"),          // get, of a part: the keys that it answers to
};
}

// What travels as its own bytes. Pointers and views don't: they would arrive without what they point to.
template <typename T>
concept PlainData = std::is_trivially_copyable_v<T> && !std::is_pointer_v<T> && !std::ranges::view<T>;

// Taking. The bytes may be null, unaligned and of any length, a negative one too.

inline std::span<const char> bytesOf(const void* bytes, int length) {
    if (!bytes || length <= 0) return {};
    return {static_cast<const char*>(bytes), static_cast<std::size_t>(length)};
}

// Up to the first zero byte, or to the end.
inline std::string textOf(const void* bytes, int length) {
    const auto text = bytesOf(bytes, length);
    return {text.begin(), std::find(text.begin(), text.end(), '\0')};
}

// The value at the start. Nothing when the bytes are too few, or when a float or double isn't finite. The members of
// an array or a struct are the caller's to check, and none of them may be a bool.
template <PlainData T>
std::optional<T> valueOf(const void* bytes, int length) {
    if (bytesOf(bytes, length).size() < sizeof(T)) return {};
    if constexpr (std::is_same_v<T, bool>) {
        return *static_cast<const char*>(bytes) != 0;
    } else {
        T value;
        std::memcpy(static_cast<void*>(&value), bytes, sizeof value);
        if constexpr (std::is_floating_point_v<T>)
            if (!std::isfinite(value)) return {};
        return value;
    }
}

// As valueOf(), and nothing when the bytes are too many.
template <PlainData T>
std::optional<T> exactValueOf(const void* bytes, int length) {
    return length == static_cast<int>(sizeof(T)) ? valueOf<T>(bytes, length) : std::nullopt;
}

// Calls `use` with what valueOf() finds. False when there is nothing, or when `use` returns false.
template <PlainData T, typename Use>
bool withValue(const void* bytes, int length, Use use) {
    const auto value = valueOf<T>(bytes, length);
    if constexpr (std::is_void_v<decltype(use(*value))>) {
        if (value) use(*value);
        return value.has_value();
    } else {
        return value && use(*value);
    }
}

// Answering with something that outlives the call. Nothing is copied or allocated.

inline const void* noAnswer(int& length) {
    length = 0;
    return nullptr;
}

template <PlainData T>
const void* answer(const T& value, int& length) {
    length = sizeof value;
    return &value;
}

// The elements of a span or vector; none are no answer.
template <PlainData T, std::size_t count>
const void* answer(std::span<T, count> values, int& length) {
    length = static_cast<int>(values.size_bytes());
    return values.empty() ? nullptr : values.data();
}
template <PlainData T>
const void* answer(const std::vector<T>& values, int& length) {
    return answer(std::span(values), length);
}

// With its closing zero, even when it is empty.
inline const void* answerText(const char* text, int& length) {
    return answer(std::span(text, std::strlen(text) + 1), length);
}
// With its closing zero; an empty one is no answer.
template <std::same_as<std::string> Text>  // not a temporary made from a pointer
const void* answer(const Text& text, int& length) {
    return text.empty() ? noAnswer(length) : answerText(text.c_str(), length);
}

// A record of Relaxed fields, which the asker goes on looking at while it changes.
template <typename Record>
const void* answerLive(Record& record, int& length) {
    length = sizeof record;
    return &record;
}

// A temporary would be gone before it is read: see Answers.
template <typename T>
requires(!std::ranges::borrowed_range<T>) const void* answer(const T&& temporary, int& length) = delete;

// Keeps a copy for each key, for answers that are calculated or that another thread changes. It allocates, and belongs
// to the interface thread.
class Answers {
public:
    // Takes whatever answer() does. Name the type where the value has to be converted: copy<float>(key, atomic,
    // length).
    template <typename T>
    const void* copy(int key, const T& value, int& length) {
        const void* const first = answer(value, length);
        const auto bytes = bytesOf(first, length);
        std::vector<char>& kept = byKey_[key];
        kept.assign(bytes.begin(), bytes.end());
        return answer(kept, length);
    }

private:
    std::map<int, std::vector<char>> byKey_;
};

// The other side: asking and telling a node.

// Nothing unless the answer has the size of a T.
template <PlainData T>
std::optional<T> ask(zovPlugin::IDSPParentInterface& node, int key) {
    int length = 0;
    const void* const bytes = node.getData(key, length);
    return exactValueOf<T>(bytes, length);
}

// Borrowed until the next call for that key.
inline std::span<const char> askBytes(zovPlugin::IDSPParentInterface& node, int key) {
    int length = 0;
    const void* const bytes = node.getData(key, length);
    return bytesOf(bytes, length);
}

inline std::string askText(zovPlugin::IDSPParentInterface& node, int key) {
    const auto bytes = askBytes(node, key);
    return textOf(bytes.data(), static_cast<int>(bytes.size()));
}

inline bool tell(zovPlugin::IDSPParentInterface& node, int key) {
    return node.setData(key, nullptr, 0);
}
template <PlainData T>
bool tell(zovPlugin::IDSPParentInterface& node, int key, const T& value) {
    return node.setData(key, &value, sizeof value);
}
// With its closing zero.
inline bool tell(zovPlugin::IDSPParentInterface& node, int key, const std::string& text) {
    return node.setData(key, text.c_str(), static_cast<int>(text.size()) + 1);
}
