#include "host/presets.h"

#include <cstring>
#include <iostream>

#include "host/Reader.h"
#include "platform/os/system.h"

using namespace std::filesystem;

namespace {

// When something finds no room, answers what was added until then, the last first. That one may be cut short and goes
// at once, so that a later start brings it whole.
std::vector<path> copyMissing(const path& from, const path& folder) {
    std::error_code error, ignored;
    std::vector<path> added;
    create_directories(folder, error);
    for (recursive_directory_iterator entry(from, error), end; !error && entry != end; entry.increment(error)) {
        const path to = folder / entry->path().lexically_relative(from);
        if (exists(to, ignored)) continue;
        if (entry->is_directory())
            create_directory(to, error);
        else
            copy_file(*entry, to, error);
        if (error == std::errc::file_exists)  // a link that leads nowhere, or another start brings it just now
            error.clear();
        else
            added.insert(added.begin(), to);
        if (error) break;
    }
    if (!error) return {};
    std::cerr << "Nothing can be copied to " << folder.string() << ": " << error.message() << ".\n";
    if (!added.empty()) remove(added.front(), ignored);
    return added;
}

// A preset file holds chunks as a session does, but their headers count themselves in and put the high byte first.
std::vector<Chunk> parsePreset(Bytes file) {
    std::vector<Chunk> chunks;
    for (Reader reader(file); !reader.atEnd();) {
        aax::ChunkRecord header{};
        const std::size_t size = reader.number(4);
        header.version = static_cast<std::int32_t>(reader.number(4));
        for (std::uint32_t* code : {&header.manufacturer, &header.product, &header.plugin, &header.chunk})
            *code = reader.number(4);
        reader.take(sizeof header.name);
        if (size < sizeof header) throw std::runtime_error("is damaged");
        const Bytes data = reader.take(size - sizeof header);
        header.size = static_cast<std::int32_t>(data.size());

        Chunk& chunk = chunks.emplace_back(sizeof header);
        std::memcpy(chunk.data(), &header, sizeof header);
        chunk.insert(chunk.end(), data.begin(), data.end());
    }
    return chunks;
}

}  // namespace

void installPresets(const path& presets) {
    for (const char* kind : {"Presets", "Morph"}) {
        const path folder = Os::shellFolder(Os::ShellFolder::ProgramFiles) + "/Zovantic/Zelk/" + kind;
        std::error_code error;
        if (!exists(folder, error) || is_empty(folder, error))
            for (const path& added : copyMissing(presets / kind, folder))
                remove(added, error);  // or the rest never comes
    }
}

std::vector<Chunk> openingSession(const path& presets) try {
    return readFile(presets / "Presets/Pads/Northern Lights.tfx", &parsePreset);
} catch (const std::runtime_error& error) {
    std::cerr << error.what() << '\n';
    return {};
}

void installContent(const path& content) {
    copyMissing(content, Os::shellFolder(Os::ShellFolder::CommonAppData) + "/Zovantic/Common/Content");
}
