#include "host/Session.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr char signature[8] = {'Z', 'o', 'v', 'S', 'e', 's', 's', '1'};

}  // namespace

void writeSession(const std::filesystem::path& path, const std::vector<Chunk>& chunks) {
    std::filesystem::path beside = path;
    beside += ".new";
    std::ofstream file(beside, std::ios::binary);
    file.write(signature, sizeof signature);
    for (const Chunk& chunk : chunks) file.write(chunk.data(), static_cast<std::streamsize>(chunk.size()));
    file.close();
    std::error_code error;
    if (file) std::filesystem::rename(beside, path, error);
    if (file && !error) return;
    std::filesystem::remove(beside, error);
    throw std::runtime_error("The session can't be written to " + path.string() + ".");
}

std::vector<Chunk> parseSession(Bytes file) {
    if (file.size() < sizeof signature || std::memcmp(file.data(), signature, sizeof signature))
        throw std::runtime_error("is no session of this program");
    std::vector<Chunk> chunks;
    for (Bytes rest = file.subspan(sizeof signature); !rest.empty(); rest = rest.subspan(chunks.back().size())) {
        aax::ChunkRecord header;
        std::memcpy(&header, rest.data(), std::min(rest.size(), sizeof header));
        if (rest.size() < sizeof header || header.size < 0 || rest.size() - sizeof header < std::size_t(header.size))
            throw std::runtime_error("is damaged; nothing of it was loaded");
        chunks.emplace_back(rest.begin(), rest.begin() + sizeof header + header.size);
    }
    return chunks;
}
