// A pattern or a sound as plain bytes: what data keys carry and undo keeps.
#pragma once

#include <cstddef>
#include <cstring>
#include <span>
#include <type_traits>
#include <vector>

namespace Zov::N4 {

using Image = std::vector<std::byte>;
using ImageView = std::span<const std::byte>;

// Of the arguments of setData(); empty without bytes or with a negative length.
inline ImageView imageOf(const void* bytes, int length) {
    return bytes && length > 0 ? ImageView(static_cast<const std::byte*>(bytes), length) : ImageView();
}

template <typename T>
void appendTo(Image& image, const T& record) {
    static_assert(std::is_trivially_copyable_v<T>);
    image.resize(image.size() + sizeof(T));
    std::memcpy(image.data() + image.size() - sizeof(T), &record, sizeof(T));
}

// Takes a record from the front of `image`. False, with nothing changed, when there are too few bytes.
template <typename T>
bool takeFrom(ImageView& image, T& record) {
    static_assert(std::is_trivially_copyable_v<T>);
    if (image.size() < sizeof(T)) return false;
    std::memcpy(&record, image.data(), sizeof(T));
    image = image.subspan(sizeof(T));
    return true;
}

}  // namespace Zov::N4
