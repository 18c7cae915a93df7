#include "engine/modules/instruments/players/SampleMapSlot.h"

#include "framework/keyedData.h"

namespace Zov::N4 {

bool SampleMapSlot::load(const std::string& path) {
    if (path != file_.path) {
        std::unique_ptr<Map> map;
        if (!path.empty()) {
            map = std::make_unique<Map>();
            map->item = content::loadUsable(store_, path.c_str(), content::Kind::map);
            if (!map->item) {
                file_.missing = path;
                return false;
            }
        }
        map_.publish(std::move(map));
    }
    file_ = {.path = path, .info = "", .missing = ""};
    return true;
}

bool SampleMapSlot::setData(int key, const void* bytes, int length) {
    if (key == key_) return load(textOf(bytes, length));
    if (key != PatchKey::FileReplaced && key != PatchKey::FileRemoved) return false;
    const auto change = valueOf<FileChange>(bytes, length);
    if (!change || !change->oldPath || !*change->oldPath) return false;
    if (change->oldPath != file_.path && change->oldPath != file_.missing) return false;
    load(change->newPath ? change->newPath : "");
    return true;
}

const void* SampleMapSlot::getData(int key, int& length) const {
    if (key == key_) return answer(file_.savedPath(), length);
    if (key == PatchKey::LoadedFiles || key == PatchKey::MissingFiles) return file_.fileRecord(key, length);
    return noAnswer(length);
}

}  // namespace Zov::N4
