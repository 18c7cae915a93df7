#include "engine/modules/midi/polyPhrase/PolyPhraseRandomize.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <numeric>

#include "engine/dsp/gaussianRandom.h"
#include "engine/patterns/phraseTemplates.h"
#include "engine/patterns/randomizing.h"

namespace Zov::N4::polyPhrase {
namespace {

using Notes = std::vector<Note>;

constexpr double chordSpread = 0.05;  // units within which notes start together

void sortByStart(Notes& notes) {
    std::ranges::stable_sort(notes, {}, &Note::start);
}

// Keys

// clang-format off
// Pitch classes above the root, from the narrowest scale to the widest.
constexpr int scaleCount = 14;
constexpr std::initializer_list<int> scales[scaleCount] = {
    {0}, {0, 7}, {0, 4, 7}, {0, 4, 5, 7}, {0, 3, 7}, {0, 3, 5, 7},
    {0, 4, 5, 7, 11}, {0, 3, 5, 7, 10}, {0, 4, 5, 7, 10},
    {0, 2, 4, 5, 7, 9, 11}, {0, 2, 3, 5, 7, 8, 10}, {0, 2, 4, 5, 7, 9, 10},
    {0, 1, 3, 4, 5, 7, 9, 11}, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11},
};

// For each scale itself, and then ever less related ones.
constexpr int relatedScales[scaleCount][scaleCount] = {
    { 0,  1,  3,  4,  2,  5,  7,  6,  8,  9, 10, 11, 12, 13},
    { 1,  3,  4,  0,  2,  5,  7,  6,  8,  9, 10, 11, 12, 13},
    { 2,  3,  6,  8,  9, 10,  9,  0,  1,  8,  9, 11, 12, 13},
    { 3,  2,  6,  8,  9, 10,  9,  0,  1, 11,  9,  9, 11, 13},
    { 4,  5,  7,  1,  2, 10,  5,  0, 10, 10, 10, 10, 13, 13},
    { 5,  4,  7,  1,  2, 10,  5,  0, 10, 10, 10, 10, 12, 13},
    { 6,  2,  3,  8,  9, 10,  9,  0,  1, 11, 10, 10, 11, 13},
    { 7,  4,  5,  1,  2, 10,  5,  0, 10, 10, 10, 10, 12, 13},
    { 8,  2,  3,  6,  9, 10,  9,  0,  1, 11, 10, 10, 11, 13},
    { 9,  2,  3,  6, 11, 10,  9,  0,  1, 11, 10, 10, 11, 13},
    {10,  4,  5,  1,  2,  7,  5,  0, 10, 10, 10, 10, 12, 13},
    {11,  8,  3,  6,  9, 10,  9,  0,  1,  2, 10, 10, 11, 13},
    {12, 12, 12, 13, 13, 13,  1,  2,  3,  4,  5,  6,  7,  8},
    {13, 12, 11,  1, 10,  2,  9,  3,  8,  4,  7,  5,  6,  0},
};
// clang-format on

struct Key {
    int scale, root;

    bool has(int pitch) const { return std::ranges::count(scales[scale], pitchClass(pitch - root)) > 0; }
};

// The narrowest that has all notes; the last scale has any.
Key keyOf(const Notes& notes) {
    const auto counts = countPitchClasses(notes);
    for (int scale = 0; scale + 1 < scaleCount; ++scale)
        for (int root = 0; root < 12; ++root) {
            const auto add = [&](int sum, int degree) { return sum + counts[(root + degree) % 12]; };
            if (std::accumulate(scales[scale].begin(), scales[scale].end(), 0, add) == std::ssize(notes))
                return {scale, root};
        }
    return {scaleCount - 1, 0};
}

int bentInto(const Key& key, int pitch) {
    for (int distance = 0;; ++distance) {
        if (key.has(pitch + distance)) return pitch + distance;
        if (key.has(pitch - distance) && pitch >= distance) return pitch - distance;
    }
}

// Layers

// Takes one note of each chord out of `rest`, which is in order.
Notes extractChordLayer(Notes& rest) {
    Notes layer;
    for (auto scanned = rest.begin(); scanned != rest.end();) {
        const double time = scanned->start;
        auto partner = std::ranges::lower_bound(rest, time - chordSpread, {}, &Note::start);
        if (partner == scanned) ++partner;
        if (partner != rest.end() && partner->start <= time + chordSpread) {
            layer.push_back(*partner);
            rest.erase(partner);
        }
        scanned = std::ranges::upper_bound(rest, time + chordSpread, {}, &Note::start);
    }
    return layer;
}

// Takes notes that don't touch each other out of `rest`, which is in order of pitch: the lowest go first.
Notes extractMelodyLine(Notes& rest) {
    Notes line, left;
    for (const Note& note : rest) {
        const auto touches = [&](const Note& other) { return note.start <= other.end() && other.start <= note.end(); };
        (std::ranges::any_of(line, touches) ? left : line).push_back(note);
    }
    rest = std::move(left);
    return line;
}

template <typename Extract>
std::vector<Notes> extractAll(Notes& rest, Extract extract) {
    std::vector<Notes> layers;
    for (Notes layer; !(layer = extract(rest)).empty();) layers.push_back(std::move(layer));
    return layers;
}

// Each note of the chords takes the time of the nearest note of the melody, which is in order.
Notes mergeChordLayers(const Notes& melody, const std::vector<Notes>& chords) {
    Notes merged = melody;
    if (melody.empty()) return merged;
    const auto firstAt = [&](float start) { return std::ranges::lower_bound(melody, start, {}, &Note::start); };
    for (const Notes& layer : chords)
        for (Note note : layer) {
            auto nearest = firstAt(note.start);
            if (nearest == melody.end() ||
                (nearest != melody.begin() && note.start - nearest[-1].start <= nearest->start - note.start))
                nearest = firstAt(nearest[-1].start);
            note.start = nearest->start;
            note.length = nearest->length;
            merged.push_back(note);
        }
    return merged;
}

// Composing

// Moved by one or two bars where that is needed to come near; nothing when all are more than two bars away.
std::optional<Note> nearestNote(const Notes& notes, double time) {
    std::optional<Note> nearest;
    double distance = std::numeric_limits<double>::infinity();
    for (float shift = 0; shift <= 8 && distance > 4; shift += 4)
        for (const Note& note : notes)
            if (const double own = std::abs(note.start + shift - time); own < distance) {
                distance = own;
                nearest = note;
                nearest->start += shift;
            }
    return distance <= 8 ? nearest : std::nullopt;
}

// What comes before `time`, twice.
void repeatTo(Notes& notes, float time) {
    const auto isLater = [time](const Note& note) { return note.start >= time; };
    if (std::ranges::all_of(notes, isLater)) return;
    notes.erase(std::ranges::find_if(notes, isLater), notes.end());
    for (Note note : Notes(notes)) {
        note.start += time;
        notes.push_back(note);
    }
    sortByStart(notes);
}

class PolyPhraseRandomize {
public:
    PolyPhraseRandomize(const PolyPhrase& phrase, double depth, Noise& noise)
        : phrase_(phrase), depth_(depth), noise_(noise) {}

    PolyPhrase recompose() {
        Notes rest = phrase_.notes;
        sortByStart(rest);
        std::vector<Notes> chords = extractAll(rest, extractChordLayer);
        std::ranges::stable_sort(rest, {}, &Note::pitch);

        PolyPhrase result{phrase_.loop};
        for (const Notes& line : extractAll(rest, extractMelodyLine))
            std::ranges::copy(varied(line), std::back_inserter(result.notes));
        for (Notes& layer : chords) layer = varied(layer);
        result.tidy();
        result.notes = mergeChordLayers(result.notes, chords);

        Key key = keyOf(phrase_.notes);
        key.scale = relatedScales[key.scale][std::min(static_cast<int>(upToDepth() * scaleCount), scaleCount - 1)];
        for (Note& note : result.notes) note.pitch = ontoKeys(bentInto(key, note.pitch));
        result.tidy();
        result.notes.resize(std::min(result.count(), PolyPhrase::capacity));
        return result;
    }

private:
    double upToDepth() { return noise_.unit() * depth_; }

    Notes varied(const Notes& layer) {
        const Notes adventurous = makeBar(layer, 0.5 + 0.5 * upToDepth()), alike = makeBar(layer, upToDepth());
        Notes fresh = blend(adventurous, alike, upToDepth());
        fitToKey(fresh, layer, noise_);
        const float brevity = noise_.unit();
        if (brevity > 0.8f) repeatTo(fresh, 1);
        if (brevity > 0.6f) repeatTo(fresh, 2);
        repeatTo(fresh, 4);
        repeatTo(fresh, 8);
        Notes result = blend(layer, fresh, depth_ + (1 - depth_) * noise_.unit());
        std::erase_if(result, [this](const Note& note) { return note.start >= phrase_.loop.end; });
        return result;
    }

    Notes makeBar(const Notes& layer, double melodyRemoteness) {
        std::vector<int> pitches;
        double lengths = 0;
        for (const Note& note : layer) {
            pitches.push_back(note.pitch);
            lengths += note.length;
        }
        const double end = phrase_.loop.end, rhythmRemoteness = upToDepth();
        const auto beyond = std::ranges::find_if(layer, [end](const Note& note) { return note.start >= end; });
        const auto& rhythm = phraseTemplates::pickRhythm(static_cast<double>(beyond - layer.begin()) / end,
                                                         lengths / static_cast<double>(layer.size()),
                                                         gaussianRandom(noise_) * rhythmRemoteness);
        const auto& melody = phraseTemplates::pickMelody(pitches, 15, noise_.unit() * melodyRemoteness);
        Notes bar;
        for (const auto& beat : rhythm) {
            const Note& model = phrase_.notes[static_cast<int>((phrase_.count() - 0.01) * noise_.unit())];
            bar.push_back({static_cast<float>(beat.start), static_cast<float>(beat.length),
                           melody[static_cast<int>(4 * beat.start)], model.velocity});
        }
        return bar;
    }

    // About that share of `own` gives way to the nearest of the `others`, and some more of those come behind.
    Notes blend(const Notes& own, const Notes& others, double share) {
        Notes blended;
        for (const Note& note : own)
            blended.push_back(noise_.unit() >= share ? note : nearestNote(others, note.start).value_or(note));
        sortByStart(blended);
        for (int more = static_cast<int>(noise_.unit() * share * static_cast<double>(others.size())); more > 0; --more)
            if (const auto note = nearestNote(others, phrase_.loop.start + noise_.unit() * phrase_.loop.length()))
                blended.push_back(*note);
        return blended;
    }

    const PolyPhrase& phrase_;
    const double depth_;
    Noise& noise_;
};

}  // namespace

void randomizePhrase(PolyPhrase& phrase, const RandomizeSettings& settings, Noise& noise) {
    if (settings.phrase && !phrase.notes.empty()) {
        PolyPhrase result = PolyPhraseRandomize(phrase, remotenessOf(settings.amount), noise).recompose();
        if (std::ranges::any_of(result.notes, [&](const Note& note) { return phrase.loop.contains(note.start); }))
            phrase = std::move(result);
    }
    const auto vary = [&](float& value) { value = nudged(value, noise.bipolar() * settings.amount); };
    for (Note& note : phrase.notes) {
        if (settings.level) vary(note.velocity);
        if (settings.cutoff) vary(note.cutoff);
        if (settings.decay) vary(note.decay);
        if (settings.pan) vary(note.pan);
    }
}

}  // namespace Zov::N4::polyPhrase
