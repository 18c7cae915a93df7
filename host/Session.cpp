#include "host/Session.h"

#include <algorithm>
#include <cstring>

#include "host/NewFile.h"

void writeSession(const std::filesystem::path& path, const std::vector<Chunk>& chunks) {
    NewFile file(path, sessionBeginning);
    file.write(sessionBeginning.data(), sessionBeginning.size());
    for (const Chunk& chunk : chunks) file.write(chunk.data(), chunk.size());
    file.keep();
}

std::vector<Chunk> parseSession(Bytes file) {
    if (file.size() < sessionBeginning.size() ||
        !std::equal(sessionBeginning.begin(), sessionBeginning.end(), file.begin()))
        throw std::runtime_error("is no session of this program");
    std::vector<Chunk> chunks;
    for (Bytes rest = file.subspan(sessionBeginning.size()); !rest.empty(); rest = rest.subspan(chunks.back().size())) {
        aax::ChunkRecord header;
        std::memcpy(&header, rest.data(), std::min(rest.size(), sizeof header));
        if (rest.size() < sizeof header || header.size < 0 || rest.size() - sizeof header < std::size_t(header.size))
            throw std::runtime_error("is damaged; nothing of it was loaded");
        chunks.emplace_back(rest.begin(), rest.begin() + sizeof header + header.size);
    }
    return chunks;
}
