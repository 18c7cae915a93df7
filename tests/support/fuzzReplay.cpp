// Stands in for libFuzzer in ordinary test runs: replays the stored inputs of a fuzz target, then damaged copies of
// them for two seconds. The input at work is kept in a file beside the program, to look at after a crash.
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <iterator>
#include <random>
#include <vector>

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size);
extern "C" __attribute__((weak)) int LLVMFuzzerInitialize(int* argc, char*** argv);  // a target may do without

using Bytes = std::vector<char>;

int main(int argc, char** argv) {
    if (LLVMFuzzerInitialize) LLVMFuzzerInitialize(&argc, &argv);
    const std::string current = std::string(argv[0]) + ".input";
    std::cout << "The input at work is kept in " << current << std::endl;
    const auto run = [&](const Bytes& bytes) {
        std::ofstream(current, std::ios::binary).write(bytes.data(), static_cast<std::streamsize>(bytes.size()));
        LLVMFuzzerTestOneInput(reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size());
    };

    std::vector<Bytes> inputs{Bytes{}};
    for (int i = 1; i < argc; ++i) {
        if (!std::filesystem::exists(argv[i])) continue;
        for (const auto& entry : std::filesystem::directory_iterator(argv[i])) {
            std::ifstream file(entry.path(), std::ios::binary);
            inputs.emplace_back(std::istreambuf_iterator<char>(file), std::istreambuf_iterator<char>());
        }
    }
    for (const Bytes& input : inputs) run(input);

    std::mt19937 random(1);
    const auto below = [&](std::size_t limit) { return random() % limit; };
    const char extremes[] = {0, 1, 127, -128, -1};
    int damaged = 0;
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(2);
    for (; std::chrono::steady_clock::now() < end; ++damaged) {
        Bytes bytes = inputs[below(inputs.size())];
        if (below(4) == 0) bytes.resize(below(bytes.size() + 1));
        for (std::size_t changes = below(8); changes > 0 && !bytes.empty(); --changes)
            bytes[below(bytes.size())] = below(2) ? extremes[below(std::size(extremes))] : static_cast<char>(random());
        run(bytes);
    }
    std::cout << inputs.size() << " inputs, " << damaged << " damaged ones\n";
    std::filesystem::remove(current);
}
