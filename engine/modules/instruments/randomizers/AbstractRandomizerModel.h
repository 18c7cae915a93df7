// Makes new sounds by moving an instrument's parameters part of the way towards random values, with undo.
#pragma once

#include <initializer_list>
#include <string>
#include <vector>

#include "engine/dsp/Noise.h"
#include "engine/patterns/SnapshotHistory.h"
#include "framework/kxDSP.h"

namespace Zov::N4 {

struct PatchRandomizeCategory {
    std::string name;
    std::int32_t id;  // its place in the list
    std::int32_t enabled;
};

// An instrument hands its randomizer to the editor under the data key `rand`. All of it belongs to the editor's
// thread, but for resetSnapshot().
class AbstractRandomizerModel {
public:
    static constexpr int dataKey = fourCharCode("rand");
    enum Mode : int { Disable, Enable, Toggle };

    virtual ~AbstractRandomizerModel() = default;

    // Every randomization of a series starts from the same sound. A series ends when somebody else sets a parameter.
    void randomize();
    void undo() { restore(history_.undo()); }
    void redo() { restore(history_.redo()); }
    bool canUndo() const { return history_.undoSteps() > 0; }
    bool canRedo() const { return history_.redoSteps() > 0; }

    std::vector<PatchRandomizeCategory> categories() const { return categories_; }
    void setCategoryEnabled(int index, int mode);
    void setAllEnabled(bool enabled);

    // For the instrument: at the end of its setParameter(), on any thread, and as its answer to `dataKey`.
    void resetSnapshot() { inSeries_ = false; }
    const void* answer(int& length) const;

protected:
    struct Members {  // a stretch of parameters; several of one name are one category
        const char* category;
        int first, last;
    };
    // Parameters outside all categories are always handed to newValue().
    AbstractRandomizerModel(kxDSP& module, kxDSP* owner, std::initializer_list<Members> members);

    virtual float drawWeight() { return 0.2f + 0.8f * noise_.unit(); }  // once for each randomization
    // `drawn` is this parameter's random value, 0..1.
    virtual float newValue(int index, float old, float drawn) = 0;
    float blend(float old, float goal) const { return (1 - weight_) * old + weight_ * goal; }

    kxDSP& module_;
    Noise noise_;
    float weight_ = 0;

private:
    bool isEnabled(int parameter) const;
    void restore(const Image* snapshot);

    kxDSP* const owner_;
    std::vector<PatchRandomizeCategory> categories_;
    std::vector<int> categoryOf_;  // by parameter; -1 for none
    SnapshotHistory history_{30};
    Relaxed<bool> inSeries_ = false;
};

}  // namespace Zov::N4
