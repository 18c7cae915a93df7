#include "editor/NotificationFactory.h"

#include <QtCore/QFile>

#include "editor/ModuleUI.h"
#include "editor/MorphControl.h"
#include "editor/SpectrumDisplay.h"
#include "framework/keyedData.h"
#include "kxQtGUI/kxEnvelope.h"
#include "kxQtGUI/kxPoti.h"
#include "kxQtGUI/kxPushButton.h"
#include "synth/Zelk.h"
#include "synth/dataKeys.h"

using namespace Zov::Spectral;

namespace {

// Shows something of its source on a widget of the expected class.
template <typename Widget>
class WidgetNotification : public Notification {
public:
    using Notification::Notification;

    bool trigger() final {
        if (auto* widget = qobject_cast<Widget*>(target_)) show(*widget);
        return true;
    }

protected:
    virtual void show(Widget& widget) = 0;

    QString text(int id) const { return QString::fromStdString(askText(*source_, id)); }
};

// One look of a button or the other: layer 8 alone, or the usual ones.
void showLayer8(kxPushButton& button, bool on) {
    button.layer(8).setDrawIntensity(on ? 255 : 0);
    button.layer(1).setDrawIntensity(on ? 0 : 255);
}

class NameNotification final : public WidgetNotification<kxPushButton> {
    using WidgetNotification::WidgetNotification;
    void show(kxPushButton& button) override { button.setCaption(text(id_)); }
};

class WaveNameNotification final : public WidgetNotification<kxPushButton> {
    using WidgetNotification::WidgetNotification;
    void show(kxPushButton& button) override {
        const auto frames = ask<std::int32_t>(*source_, id_ - ZelkData::WaveName + ZelkData::WaveFrames);
        button.setCaption(frames && *frames < 1 ? "Click to import Wave!" : text(id_));
    }
};

// For the buttons that step to the next file: there is none beside a file that is gone.
class WavePathNotification final : public WidgetNotification<kxPushButton> {
    using WidgetNotification::WidgetNotification;
    void show(kxPushButton& button) override {
        const QString path = text(id_);
        const bool exists = !path.isEmpty() && QFile::exists(path);
        button.setEnabled(exists);
        showLayer8(button, !exists);
        button.onLayer.setDrawIntensity(exists ? 255 : 0);
    }
};

class MorphCornerNotification final : public WidgetNotification<kxPushButton> {
    using WidgetNotification::WidgetNotification;
    void show(kxPushButton& button) override {
        if (const auto stored = ask<std::int32_t>(*source_, id_)) showLayer8(button, *stored != 0);
    }
};

class LimitingNotification final : public WidgetNotification<kxPushButton> {
    using WidgetNotification::WidgetNotification;
    void show(kxPushButton& light) override {
        if (const auto limiting = ask<std::int32_t>(*source_, id_)) light.setValue(*limiting != 0);
    }
};

class MorphNotification final : public WidgetNotification<MorphControl> {
    using WidgetNotification::WidgetNotification;
    void show(MorphControl& field) override {
        const auto position = ask<MorphPoint>(*source_, ZelkRootData::MorphPosition);
        const auto block = ask<MorphBlock>(*source_, ZelkRootData::MorphView);
        if (!position || !block) return;
        constexpr int divisions[] = {0, 32, 24, 16, 8, 6};
        const bool timed = source_->getParameter(AutoMorphTimeMode) > 0.5f;
        const auto grid = static_cast<int>(source_->getParameter(MorphEditGrid) * 5 + 0.01f);
        field.setView(
            {*position, *block, source_->getParameter(AutoMorphOn) > 0.5f, timed, timed ? divisions[grid] : 0});
    }
};

class DebugTextNotification final : public WidgetNotification<kxPushButton> {
    using WidgetNotification::WidgetNotification;
    void show(kxPushButton& button) override { button.layer(1).setText(text(id_)); }
};

class NumPartialNotification final : public WidgetNotification<kxPushButton> {
    using WidgetNotification::WidgetNotification;
    void show(kxPushButton& button) override {
        if (const auto count = ask<std::int32_t>(*source_, id_)) button.setCaption(QString::number(*count));
    }
};

class UserAssignNotification final : public WidgetNotification<kxPushButton> {
    using WidgetNotification::WidgetNotification;
    void show(kxPushButton& button) override {
        const QString name = text(id_);
        QString shown = name;
        for (int cut = 3; !shown.isEmpty() && button.fontMetrics().horizontalAdvance(shown) >= button.width(); ++cut)
            shown = cut < name.size() ? name.chopped(cut) + ".." : QString();
        button.setCaption(shown);
        if (const auto assigning = ask<char>(*source_, ZelkData::UserAssignOn))
            button.layer(8).setDrawIntensity(*assigning ? 256 : 0);
    }
};

class PitchNotification final : public WidgetNotification<kxPoti> {
    using WidgetNotification::WidgetNotification;
    void show(kxPoti& wheel) override {
        if (const auto position = ask<float>(*source_, id_)) wheel.setValue(*position);
    }
};

// The envelope as set or, as an option, where modulation has moved it to.
class EnvNotification final : public WidgetNotification<kxEnvelope> {
    using WidgetNotification::WidgetNotification;
    void show(kxEnvelope& envelope) override {
        const int number = id_ - (option_ ? ZelkData::EnvelopeOffset : ZelkData::Envelope);
        const int first = Env1Attack - firstSynthParameter + 5 * number;
        bool isMoved = false;
        const auto value = [&](int i) {
            bool isValid = false;
            const float set = source_->getParameter(first + i);
            const float offset = option_ ? source_->valueOffset(first + i, isValid) : 0;
            if (!isValid) return set;
            isMoved |= set + offset != set;
            return set + offset;
        };
        if (number < 3) {
            envelope.setSegmentTime(0, value(0));
            envelope.setSegmentTime(1, value(1));
            envelope.setSegmentTime(2, value(2));
            envelope.setSegmentLevel(2, value(3));
            envelope.setSegmentLevel(3, value(3));
            envelope.setSegmentTime(4, value(4));
        } else {
            envelope.setStartLevel(value(0));
            envelope.setSegmentLevel(0, value(0));
            envelope.setSegmentTime(1, value(1));
            envelope.setSegmentLevel(2, value(2));
            envelope.setSegmentLevel(3, value(3));
        }
        if (option_) envelope.layer(1).setColour(isMoved ? QColor(230, 150, 0) : QColor(50, 50, 50));
    }
};

class SpectrumNotification final : public WidgetNotification<SpectrumDisplay> {
    using WidgetNotification::WidgetNotification;
    void show(SpectrumDisplay& display) override {
        const auto* synth = dynamic_cast<const Zelk*>(source_);
        if (!synth) return;
        const auto draw = [&](SpectrumDisplay::Mode mode, const Zelk::View& view) {
            display.setData(mode, view.columns, view.cursor, view.rangeStart, view.rangeEnd);
        };
        const auto drawSlot = [&](int slot) {
            draw(slot == synth->slotOf("Wave") ? SpectrumDisplay::SlotWave : SpectrumDisplay::Bars,
                 synth->slotView(slot));
        };
        const int doubleWaveSlot = synth->slotOf("Double Wave");
        if (id_ == ZelkData::MainSpectrum)
            draw(SpectrumDisplay::TallBars, synth->mainView());
        else if (id_ >= ZelkData::WaveOverview)
            draw(SpectrumDisplay::Wave, synth->waveView(id_ - ZelkData::WaveOverview));
        else if (id_ < ZelkData::MainSpectrum)
            drawSlot(id_ - ZelkData::SlotSpectrum);
        else if (doubleWaveSlot >= 0)
            drawSlot(doubleWaveSlot);
    }
};

class ModuleTypeNotification final : public WidgetNotification<ModuleUI> {
    using WidgetNotification::WidgetNotification;
    void show(ModuleUI& panel) override {
        auto* synth = dynamic_cast<Zelk*>(source_);
        if (!synth) return;
        const int slot = panel.slot();
        const auto record = [&](int offset) {
            return *synth->getParameterInfo(slotParameter(slot, offset) - firstSynthParameter);
        };

        std::array<QString, 5> names;
        for (int i = 0; synth->shaper(slot) && i < 5; ++i) names[i] = QString::fromUtf8(record(Main + i).label);
        std::array<ModuleUI::Control, 4> controls;
        for (int i = 0; i < 4; ++i) controls[i] = controlFor(names[i + 1], record(Adjust1 + i).type);
        std::array<bool, 3> depths;
        for (int i = 0; i < 3; ++i) {  // only what has a source has a depth
            const int source = slotParameter(slot, ModSrc1 + i) - firstSynthParameter;
            depths[i] = record(ModSrc1 + i).type->stepOf(synth->getParameter(source)) > 0;
        }
        panel.setModuleName(text(ZelkData::ShaperName + slot));
        panel.setControlNames(names);
        panel.configureControls(!names[0].isEmpty(), controls, depths);
    }

    static ModuleUI::Control controlFor(const QString& name, const kxParameterType* type) {
        if (name.size() < 2) return ModuleUI::NoControl;
        if (dynamic_cast<const kxParameterTypeString*>(type) || dynamic_cast<const kxParameterTypeOnOff*>(type))
            return ModuleUI::Choice;
        return dynamic_cast<const kxParameterTypeBiPercent*>(type) ? ModuleUI::CentredFader : ModuleUI::Fader;
    }
};

template <typename Kind, int option = 0>
std::unique_ptr<Notification> make(QObject* target, zovPlugin::IDSPInterface* source, int id) {
    return std::make_unique<Kind>(target, source, id, option);
}

constexpr struct {
    int first, count;  // data keys
    std::unique_ptr<Notification> (*create)(QObject*, zovPlugin::IDSPInterface*, int);
} kinds[] = {
    {ZelkData::PresetName, 1, make<NameNotification>},
    {ZelkData::WaveName, 3, make<WaveNameNotification>},
    {ZelkData::WavePath, 3, make<WavePathNotification>},
    {ZelkRootData::CornerStored, 4, make<MorphCornerNotification>},
    {ZelkRootData::Limiting, 1, make<LimitingNotification>},
    {ZelkRootData::MorphChanged, 1, make<MorphNotification>},
    {ZelkData::DebugText, 1, make<DebugTextNotification>},
    {ZelkData::ShaperChanged, slotCount, make<ModuleTypeNotification>},
    {ZelkData::SlotSpectrum, slotCount, make<SpectrumNotification>},
    {ZelkData::PartialCount, 1, make<NumPartialNotification>},
    {ZelkData::Envelope, 4, make<EnvNotification>},
    {ZelkData::MainSpectrum, 1, make<SpectrumNotification>},
    {ZelkData::EnvelopeOffset, 4, make<EnvNotification, 1>},
    {ZelkData::DoubleWaveSpectrum, 1, make<SpectrumNotification>},
    {ZelkData::WaveOverview, 2, make<SpectrumNotification>},
    {ZelkData::UserAssignName, 1, make<UserAssignNotification>},
    {DataKey::PitchWheel, 1, make<PitchNotification>},
};

}  // namespace

std::unique_ptr<Notification> NotificationFactory::createNotification(QObject* target, const std::string&,
                                                                      zovPlugin::IDSPInterface* source, int id) {
    for (const auto& kind : kinds)
        if (id >= kind.first && id < kind.first + kind.count) return kind.create(target, source, id);
    return nullptr;
}
