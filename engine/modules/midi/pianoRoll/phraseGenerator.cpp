#include "engine/modules/midi/pianoRoll/phraseGenerator.h"

#include <cmath>

#include "engine/dsp/gaussianRandom.h"
#include "engine/patterns/phraseTemplates.h"
#include "engine/patterns/randomizing.h"

namespace Zov::N4::pianoRoll {
namespace {

using phraseTemplates::Beat, phraseTemplates::Melody, phraseTemplates::Rhythm;

void dropFrom(Phrase& phrase, float time) {
    while (!phrase.notes.empty() && phrase.notes.back().start >= time) phrase.notes.pop_back();
}

// Invents phrases in the manner of a model that has notes.
class Generator {
public:
    Generator(const Phrase& model, double grid, Noise& noise) : model_(model), grid_(grid), noise_(noise) {}

    Phrase generate(double depth) {
        const Rhythm& firstRhythm = pickRhythm(noise_.unit() * depth);
        const Phrase first = buildPhrase(firstRhythm, pickMelody(noise_.unit() * depth / 2 + 0.5));
        const Rhythm& secondRhythm = pickRhythm(noise_.unit() * depth);
        const Phrase second = buildPhrase(secondRhythm, pickMelody(noise_.unit() * depth));
        Phrase invented = crossPhrases(first, second, noise_.unit() * depth);
        fitToKey(invented.notes, model_.notes, noise_);

        const float brevity = noise_.unit();
        for (float motif = brevity > 0.8f ? 1 : brevity > 0.6f ? 2 : 4; motif < longestPhrase; motif *= 2)
            repeatMotif(invented, motif);

        Phrase result = crossPhrases(model_, invented, (1 - depth) * noise_.unit() + depth);
        result.loop = model_.loop;
        dropFrom(result, result.loop.end);
        return result.notes.empty() ? model_ : result;
    }

private:
    const Rhythm& pickRhythm(double remoteness) {
        double played = 0, lengths = 0;
        for (const Note& note : model_.notes) {
            played += note.start < model_.loop.end;
            lengths += note.length;
        }
        return phraseTemplates::pickRhythm(played / model_.loop.end, lengths / model_.count(),
                                           gaussianRandom(noise_) * remoteness);
    }

    const Melody& pickMelody(double remoteness) {
        std::vector<int> pitches;
        for (const Note& note : model_.notes) pitches.push_back(note.pitch);
        return phraseTemplates::pickMelody(pitches, 16, noise_.unit() * remoteness);
    }

    Phrase buildPhrase(const Rhythm& rhythm, const Melody& melody) const {
        int tripletVotes = 0;
        for (const Note& note : model_.notes)
            tripletVotes += std::abs(std::remainder(note.start, 0.125)) > slack ? 1 : -1;
        const auto felt = [&](double time) {
            return static_cast<float>(tripletVotes > 0 ? std::floor(3 * time + 0.5) / 3 : time);
        };
        Phrase phrase;
        for (const Beat& beat : rhythm) {
            const float start = felt(beat.start);
            phrase.notes.push_back({start, felt(beat.length), melody[static_cast<int>(4 * start) % 16]});
        }
        return phrase;
    }

    // In place of each note of `a` comes the next one of `b`, by that chance.
    Phrase crossPhrases(const Phrase& a, const Phrase& b, double chance) {
        Phrase result;
        int taken = 0;
        for (Note note : a.notes) {
            if (noise_.unit() < chance && !b.notes.empty()) {
                note = b.notes[taken % b.count()];
                if (taken++ >= b.count()) note.start += 4;
            }
            result.insert(note, grid_);
        }
        for (int i = 0; i < result.count(); ++i) i = result.resolveOverlaps(i, grid_);
        return result;
    }

    void repeatMotif(Phrase& phrase, float length) const {
        dropFrom(phrase, length);
        const Phrase motif = phrase;
        for (Note note : motif.notes) {
            note.start += length;
            phrase.insert(note, grid_);
        }
    }

    const Phrase& model_;
    double grid_;
    Noise& noise_;
};

}  // namespace

void randomizePhrase(Phrase& phrase, const RandomizeSettings& settings, double grid, Noise& noise) {
    const float depth = settings.depth;
    if (settings.phrase && !phrase.notes.empty()) phrase = Generator(phrase, grid, noise).generate(remotenessOf(depth));

    const auto moved = [&](float value) { return nudged(value, noise.bipolar() * depth); };
    for (Note& note : phrase.notes) {
        if (settings.level) note.velocity = moved(note.velocity);
        if (settings.filter) note.filter = moved(note.filter);
        if (settings.decay) note.decay = moved(note.decay);
        if (settings.pan) note.pan = 2 * moved((note.pan + 1) / 2) - 1;
        if (settings.glide) note.set(Note::Glide, noise.bipolar() > 1 - depth);
    }
}

}  // namespace Zov::N4::pianoRoll
