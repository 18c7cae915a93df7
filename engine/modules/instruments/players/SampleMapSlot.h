// The sample map of an instrument: the interface thread exchanges it while voices play on from the old one.
#pragma once

#include "engine/content/Exchanged.h"
#include "engine/modules/instruments/players/PlayerContent.h"

namespace Zov::N4 {

class SampleMapSlot {
public:
    struct Map : content::RetireNode {
        content::Ref<N4ContentItem> item;  // a map, or one sample for all keys
    };

    // `key` is the index of the owner's data slot that holds the file's name.
    SampleMapSlot(const N4PatchContext* context, int key) : store_(context ? context->content : nullptr), key_(key) {}

    // For the owner's functions of the same name: its slot, and the patch's keys for files. A file that can't be had
    // answers false and leaves the map as it is; an empty name lets it go.
    bool setData(int key, const void* bytes, int length);
    const void* getData(int key, int& length) const;

    // Audio thread. Null while there is none; a map stays for as long as isUsed(map) says so, asked once a block.
    const Map* current() const { return map_.current(); }
    template <typename IsUsed>
    void retireUnused(IsUsed isUsed) {
        map_.retireUnused(store_, isUsed);
    }

private:
    bool load(const std::string& path);

    content::Store* const store_;
    const int key_;
    PlayerContent file_;
    content::Exchanged<Map> map_;
};

}  // namespace Zov::N4
