#include "engine/modules/instruments/players/PlayedFile.h"

#include "engine/content/Sample.h"
#include "framework/keyedData.h"

namespace Zov::N4 {

PlayedFile::PlayedFile(kxDSP* owner, const Rules& rules)
    : rules_(rules), store_(patchContext(owner) ? patchContext(owner)->content : nullptr) {}

bool PlayedFile::setData(int key, const void* bytes, int length) {
    if (key == rules_.key) return load(textOf(bytes, length));
    if (key != PatchKey::FileReplaced && key != PatchKey::FileRemoved) return false;
    return withValue<FileChange>(bytes, length, [this](const FileChange& change) {
        const std::string old = change.oldPath ? change.oldPath : "";
        if (old.empty() || (old != names_.path && old != names_.missing)) return false;
        load(change.newPath ? change.newPath : "");
        return true;
    });
}

const void* PlayedFile::getData(int key, int& length) const {
    if (key == rules_.key) return answer(names_.savedPath(), length);
    if (key == PatchKey::LoadedFiles || key == PatchKey::MissingFiles) return names_.fileRecord(key, length);
    return noAnswer(length);
}

bool PlayedFile::load(const std::string& path) {
    auto loaded = std::make_unique<Loaded>();
    loaded->item = content::loadUsable(store_, path.c_str(), rules_.kind);
    if (!loaded->item || (rules_.fits && !rules_.fits(*loaded->item))) {
        if (path.empty() || !rules_.keptWhenAnotherFails) unload();
        names_.missing = path;
        return path.empty();
    }
    const Sample* const sample = loaded->item->sample();
    names_ = {path, sample ? sample->describe() : "", ""};
    loaded_.publish(std::move(loaded));
    return true;
}

void PlayedFile::unload() {
    loaded_.publish(nullptr);
    names_ = {};
}

}  // namespace Zov::N4
