// The one file that an instrument plays from, with all that a patch asks and tells about it.
#pragma once

#include "engine/content/Exchanged.h"
#include "engine/modules/instruments/players/PlayerContent.h"

namespace Zov::N4 {

class PlayedFile {
public:
    struct Rules {
        int key;  // of the data slot that holds the path
        content::Kind kind;
        bool (*fits)(const N4ContentItem&) = nullptr;  // what else it has to be
        bool keptWhenAnotherFails = true;
    };
    PlayedFile(kxDSP* owner, const Rules& rules);

    // Interface thread. They know the slot's key and those of PatchKey that are about files.
    bool setData(int key, const void* bytes, int length);
    const void* getData(int key, int& length) const;

    // Audio thread. Null without a file. It stays until retireUnused() finds it replaced and unused.
    N4ContentItem* current() const {
        const Loaded* const loaded = loaded_.current();
        return loaded ? loaded->item.get() : nullptr;
    }
    template <typename IsUsed>
    void retireUnused(IsUsed isUsed) {  // once for each block; isUsed(const N4ContentItem*)
        loaded_.retireUnused(store_, [&](const Loaded* old) { return isUsed(old->item.get()); });
    }
    void retireUnused() { loaded_.retireUnused(store_); }

private:
    struct Loaded : content::RetireNode {
        content::Ref<N4ContentItem> item;
    };
    bool load(const std::string& path);  // an empty one lets the file go
    void unload();

    const Rules rules_;
    content::Store* const store_;
    PlayerContent names_;
    content::Exchanged<Loaded> loaded_;
};

}  // namespace Zov::N4
