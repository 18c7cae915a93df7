#include "host/Session.h"

#include <cstring>
#include <fstream>
#include <stdexcept>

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

std::vector<Chunk> readSession(const std::filesystem::path& path) {
    std::ifstream file(path, std::ios::binary);
    if (!file || std::filesystem::is_directory(path)) throw std::runtime_error(path.string() + " can't be opened.");
    char start[sizeof signature];
    if (!file.read(start, sizeof start) || std::memcmp(start, signature, sizeof start))
        throw std::runtime_error(path.string() + " is no session of this program.");

    std::uintmax_t rest = std::filesystem::file_size(path) - sizeof start;
    std::vector<Chunk> chunks;
    while (rest > 0) {
        aax::ChunkRecord header;
        const bool whole = rest >= sizeof header && file.read(reinterpret_cast<char*>(&header), sizeof header) &&
                           header.size >= 0 && static_cast<std::uintmax_t>(header.size) <= rest - sizeof header;
        Chunk chunk(sizeof header + (whole ? header.size : 0));
        std::memcpy(chunk.data(), &header, sizeof header);
        if (!whole || !file.read(chunk.data() + sizeof header, header.size))
            throw std::runtime_error(path.string() + " is damaged; nothing of it was loaded.");
        rest -= chunk.size();
        chunks.push_back(std::move(chunk));
    }
    return chunks;
}
