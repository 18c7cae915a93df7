#include "host/presets.h"

#include <cstring>
#include <iostream>

#include "host/Reader.h"
#include "platform/os/system.h"

using namespace std::filesystem;

namespace {

void copyMissing(const path& from, const path& folder) {
    std::error_code error;
    create_directories(folder, error);
    copy(from, folder, copy_options::recursive | copy_options::skip_existing, error);
    if (error) std::cerr << "Nothing can be copied to " << folder.string() << ": " << error.message() << ".\n";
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
        if (!exists(folder, error) || is_empty(folder, error)) copyMissing(presets / kind, folder);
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
