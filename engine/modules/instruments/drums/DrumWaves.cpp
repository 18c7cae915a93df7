#include "engine/modules/instruments/drums/DrumWaves.h"

#include "engine/content/Sample.h"

namespace Zov::N4 {

std::unique_ptr<DrumWaves> DrumWaves::load(content::Store* store, const std::string& root) {
    auto waves = std::make_unique<DrumWaves>();
    // Takes `frames` of the file, or with 0 all that it has.
    const auto take = [&](Wave& wave, const std::string& name, int channels, int frames, bool loops) {
        auto item = content::loadUsable(store, (root + "Noises/" + name + ".wav").c_str(), content::Kind::sample);
        const Sample* const sample = item ? item->sample() : nullptr;
        if (!sample || !sample->ints() || sample->channels != channels || sample->frames < frames) return false;
        wave = {sample->ints(), frames > 0 ? frames : sample->frames, loops};
        waves->items.push_back(std::move(item));
        return true;
    };
    const auto numbered = [](const char* name, int number) { return name + std::to_string(100 + number).substr(1); };
    constexpr struct {
        const char* name;
        int frames;
    } sets[] = {{"NoiseBand", 88200}, {"OP", 45061}, {"RD", 56623}};

    if (!take(waves->rumble, "NoiseBand100Hz", 1, 0, true)) return nullptr;
    for (int set = 0; set < std::ssize(sets); ++set)
        for (int i = 0; i < densities; ++i)
            if (!take(waves->noiseSets[set][i], numbered(sets[set].name, i), 2, sets[set].frames, set == 0))
                return nullptr;
    for (int i = 0; i < std::ssize(waves->cymbals); ++i)
        if (!take(waves->cymbals[i], numbered("CY", i), 2, 0, i < 5)) return nullptr;
    return waves;
}

}  // namespace Zov::N4
