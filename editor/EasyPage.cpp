#include "editor/EasyPage.h"

#include <array>

#include "editor/MorphControl.h"
#include "editor/SpectrumDisplay.h"
#include "editor/ZelkController.h"
#include "editor/ZelkGUI.h"
#include "editor/forms/ui_EasyPage.h"
#include "editor/learnMenu.h"
#include "framework/keyedData.h"
#include "kxQtGUI/kxContextMenu.h"
#include "synth/dataKeys.h"

using namespace Zov::Spectral;
using namespace ZelkRootData;

EasyPage::EasyPage(QWidget* parent) : PageWithRootDSP(parent), form_(std::make_unique<Ui_EasyPage>()) {
    form_->setupUi(this);
    setFonts(
        {form_->LabelSound, form_->LabelDyn, form_->LabelModu, form_->LabelMaster, form_->LabelUser, form_->LabelMorph},
        125);
    setFonts({form_->LabelAutoMorph}, 125, QFont::Bold);
    setFonts({form_->ClearPath}, QFont::Unstretched, QFont::Bold);
    const std::initializer_list<QWidget*> corners = {form_->StoreMorphStateA, form_->StoreMorphStateB,
                                                     form_->StoreMorphStateC, form_->StoreMorphStateD};
    setFonts(corners, 125, QFont::Bold);
    form_->DebugText->hide();

    for (int corner = 0; corner < cornerCount; ++corner) {
        auto* button = static_cast<kxPushButton*>(corners.begin()[corner]);
        connect(button, &kxPushButton::contextMenuRequested, this, [=, this] { showStateMenu(corner, button); });
    }
    connectMorphField();
}

EasyPage::~EasyPage() = default;

void EasyPage::connectMorphField() {
    const MorphControl* field = form_->MorphField;
    connect(field, &MorphControl::beginValueChange, this, [this] { window_->router().activateCompareLight(); });
    connect(field, &MorphControl::stateChangeRequest, this, [this](float x, float y) { movePosition({x, y}); });
    connect(field, &MorphControl::contextMenuRequested, this, &EasyPage::showLearnMenu);

    // An index travels as a float, a bit above it so that it survives the way.
    const auto sent = [](int index) { return static_cast<float>(index) + 0.1f; };
    connect(field, &MorphControl::createPointRequested, this, [this](float x, float y) { send(AppendPoint, x, y); });
    connect(field, &MorphControl::createPointOnLineRequested, this,
            [=, this](int index, float x, float y) { send(InsertPoint, sent(index), x, y); });
    connect(field, &MorphControl::movePointRequested, this,
            [=, this](int index, float x, float y) { send(MovePoint, sent(index), x, y); });
    connect(field, &MorphControl::subSpeedChangeRequested, this,
            [=, this](int segment, float speed) { send(SetSegmentSpeed, sent(segment), speed); });
    connect(field, &MorphControl::deletePointRequested, this, [this](int index) { send(RemovePoint, index); });
}

template <typename... Values>
void EasyPage::send(int key, Values... values) {
    if constexpr (sizeof...(values) == 0)
        tell(*root_, key);
    else
        tell(*root_, key, std::array{values...});
}

void EasyPage::movePosition(MorphPoint place) {
    window_->router().setWithoutAutomation(MorphStateX, place.x);
    window_->router().setWithoutAutomation(MorphStateY, place.y);
}

void EasyPage::showStateMenu(int corner, const QWidget* button) {
    const auto stored = ask<std::int32_t>(*root_, CornerStored + corner);
    if (!stored) return;

    if (menu_) menu_->deleteLater();
    menu_ = new ZelkMenu(this);
    const auto add = [&](const char* text, bool enabled, auto work) {
        QAction* entry = menu_->addAction(text);
        entry->setEnabled(enabled);
        connect(entry, &QAction::triggered, this, work);
    };
    add("Recall State (Click)", *stored, [=, this] { ZelkController::recallCorner(window_->router(), corner); });
    add("Store State (Shift-Click)", true, [=, this] { send(StoreCorner, corner); });
    add("Clear State (Alt-Click)", *stored, [=, this] { send(ClearCorner, corner); });
    menu_->popup(button->mapToGlobal(QPoint(3, button->height() - 3)));
}

void EasyPage::showLearnMenu(QPoint place) {
    if (menu_) menu_->deleteLater();
    menu_ = new ZelkMenu(this);
    const bool followsWheel = root_->getParameter(ModWheelToMorph) > 0.5f;
    connect(menu_->addAction(followsWheel ? "Unassign Path to Mod-Wheel" : "Assign Path to Mod-Wheel"),
            &QAction::triggered, this, [this] { send(ToggleWheelToMorph); });
    for (const auto& [title, parameter] :
         {std::pair("Morph X", MorphStateX), {"Morph Y", MorphStateY}, {"Morph Path", MorphStatePath}}) {
        auto* subMenu = new ZelkMenu(title, menu_);
        fillLearnMenu(*subMenu, window_->assignments(), root_, parameter);
        menu_->addMenu(subMenu);
    }
    menu_->popup(place);
}
