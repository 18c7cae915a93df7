#include "engine/modules/instruments/synths/SoundLabel.h"

#include "framework/keyedData.h"

namespace Zov::N4 {
namespace {

enum { NameKey = 1030, PathKey };

}  // namespace

SoundLabel::Outcome SoundLabel::setData(int key, const void* bytes, int length) {
    switch (key) {
        case NameKey: setName(textOf(bytes, length)); return Taken;
        case PathKey: setPath(textOf(bytes, length)); return Taken;
        case DataKey::State:
        case DataKey::AlternativeState: {
            const auto chunk = exactValueOf<Chunk>(bytes, length);
            if (!chunk || chunk->version != Chunk::currentVersion) return Taken;
            setPath(textOf(chunk->path, sizeof chunk->path - 1));
            return Restored;
        }
        default: return OtherKey;
    }
}

const void* SoundLabel::getData(int key, int& length) {
    switch (key) {
        case NameKey: return answerText(name_.c_str(), length);
        case PathKey: return answer(path_, length);
        case DataKey::State:
        case DataKey::AlternativeState:
            chunk_ = {};
            path_.copy(chunk_.path, sizeof chunk_.path - 1);
            return answer(chunk_, length);
        default: return noAnswer(length);
    }
}

void SoundLabel::setName(const std::string& name) {
    name_ = name;
    instrument_.report(kxObserver::DataChanged, NameKey);
}

void SoundLabel::setPath(const std::string& path) {
    path_ = path;
    const std::size_t slash = path.find_last_of("/\\");
    setName(slash == path.npos || slash == 0 ? path : path.substr(slash + 1));
    instrument_.report(kxObserver::DataChanged, PathKey);
}

}  // namespace Zov::N4
