#include "engine/modules/instruments/randomizers/AbstractRandomizerModel.h"

#include <algorithm>

namespace Zov::N4 {

AbstractRandomizerModel::AbstractRandomizerModel(kxDSP& module, kxDSP* owner, std::initializer_list<Members> members)
    : module_(module), owner_(owner), categoryOf_(module.getParameterCount(true), -1) {
    for (const auto& [name, first, last] : members) {
        if (categories_.empty() || categories_.back().name != name)
            categories_.push_back({name, static_cast<std::int32_t>(categories_.size()), 1});
        std::fill(categoryOf_.begin() + first, categoryOf_.begin() + last + 1, categories_.back().id);
    }
}

const void* AbstractRandomizerModel::answer(int& length) const {
    length = 56;  // what editors expect, whatever the object's size
    return this;
}

void AbstractRandomizerModel::setCategoryEnabled(int index, int mode) {
    if (index < 0 || index >= std::ssize(categories_) || mode < Disable || mode > Toggle) return;
    std::int32_t& enabled = categories_[index].enabled;
    enabled = mode == Toggle ? !enabled : mode == Enable;
}

void AbstractRandomizerModel::setAllEnabled(bool enabled) {
    for (PatchRandomizeCategory& category : categories_) category.enabled = enabled;
}

bool AbstractRandomizerModel::isEnabled(int parameter) const {
    return categoryOf_[parameter] < 0 || categories_[categoryOf_[parameter]].enabled;
}

void AbstractRandomizerModel::randomize() {
    if (!inSeries_ || history_.base().empty()) {
        Image sound;
        for (int index = 0; index < std::ssize(categoryOf_); ++index) appendTo(sound, module_.getParameter(index));
        history_.restart(sound);
    }
    weight_ = drawWeight();
    Image result;
    ImageView base = history_.base();
    float old = 0;
    for (int index = 0; takeFrom(base, old); ++index)
        appendTo(result, isEnabled(index) ? std::clamp(newValue(index, old, noise_.unit()), 0.0f, 1.0f) : old);
    history_.push(result);
    restore(&result);
}

void AbstractRandomizerModel::restore(const Image* snapshot) {
    ImageView values = snapshot ? ImageView(*snapshot) : ImageView();
    float value = 0;
    for (int index = 0; takeFrom(values, value); ++index) {
        module_.setParameter(index, value);
        if (owner_) owner_->setChildParameter(&module_, index, value);
    }
    inSeries_ = true;
}

}  // namespace Zov::N4
