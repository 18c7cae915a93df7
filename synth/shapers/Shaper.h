// What a shaper is: a row of controls and one function that shapes a voice's partials, once per control tick.
// The editor and its help texts call it a module, since the player never meets the engine's.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "framework/kxParameterType.h"
#include "synth/Spectrum.h"
#include "synth/clones.h"
#include "synth/fastmath.h"

namespace Zov::Spectral {

struct WaveReader;

// The first control is the shaper's main one, which envelopes, LFOs and controllers move.
struct ShaperControl {
    const char* label = "";                 // at most 9 letters; none hides the control
    const kxParameterType* type = nullptr;  // only shows the value: the function gets 0..1 and has to bend it alike
    float initial = 0;
    const char* info = "";  // what it does to the sound; the help texts are written from it
};

// What a shaper knows about the moment. Values are 0..1 unless told otherwise.
struct ShaperMoment {
    float main = 0;
    float adjust[4] = {};
    float velocity = 1;
    float loudness = 1;          // the note's own: velocity and first envelope; already in the partials' levels
    float fundamental = 261.6f;  // Hz
    float seconds = 0;           // since the note began
    float tick = 0.00145f;       // seconds until the next call
    double beat = 0;             // song position in quarter notes
    double tickBeats = 0;
    std::uint32_t seed = 0;       // differs from voice to voice
    float* memory = nullptr;      // the shaper's own for this voice; zeros when a note begins
    WaveReader* waves = nullptr;  // the voice's place in the analysed files
};

using ShapeFunction = void (*)(const ShaperMoment&, Spectrum&);

struct Shape {
    ShapeFunction plain, avx2, avx512;
};
template <ShapeFunction function>
constexpr Shape shape = {function, Avx2<function>::call, Avx512<function>::call};

struct Shaper {
    enum Group { Basic, Filtering, Effect, Rhythmical, Time, Tools, WaveBased };

    const char* name;
    Group group;
    ShaperControl controls[5];
    Shape shape;
    int memory = 0;  // floats
    struct {
        int control;  // a switch
        const kxParameterType* type;
    } synced{};  // what the main control shows while it follows the song
};

constexpr int shaperMemory = 4608;  // floats; the most that a shaper may ask for

// All kinds, group after group in the order of the shaper menu.
const std::vector<const Shaper*>& allShapers();
const Shaper* findShaper(std::string_view name);  // null for "None" and unknown names

// Types that many controls share.
extern const kxParameterTypePercent percentControl;
extern const kxParameterTypeBiPercent bipolarControl;

}  // namespace Zov::Spectral
