#include "editor/MainPage.h"

#include <span>

#include "editor/ModuleUI.h"
#include "editor/ZelkGUI.h"
#include "editor/forms/ui_MainPage.h"
#include "framework/keyedData.h"
#include "synth/Zelk.h"
#include "synth/dataKeys.h"

using namespace Zov::Spectral;

namespace {

// What a segment's time and the level at its end are: a parameter, counted from the envelope's first, or else a value
// that stays.
struct Segment {
    int timeParameter, levelParameter;  // -1 for none
    double time, level;
};
constexpr Segment sustaining[] = {{0, -1, 0, 1},   // attack
                                  {1, -1, 0, 1},   // hold
                                  {2, 3, 0, 0},    // decay
                                  {-1, 3, 0, 0},   // sustain
                                  {4, -1, 0, 0}};  // release
constexpr Segment sloping[] = {{-1, 0, 0, 0}, {1, -1, 0, 0.5}, {-1, 2, 1, 0}, {-1, 3, 1, 0}};

std::span<const Segment> segments(bool sustains) {
    if (sustains) return sustaining;
    return sloping;
}

}  // namespace

MainPage::MainPage(QWidget* parent) : PageWithRootDSP(parent), form_(std::make_unique<Ui_MainPage>()) {
    form_->setupUi(this);
    setFonts({form_->LabelMaster}, 112);
    setFonts({form_->LabelReverb, form_->LabelDelay, form_->LabelModulation, form_->LabelDistortion, form_->LabelSD,
              form_->LabelSM, form_->LabelSN, form_->LabelSH},
             125);
    setFonts({form_->LabelGlobalPitch, form_->LabelEnv1, form_->LabelEnv2, form_->LabelEnv3, form_->LabelEnv4,
              form_->LabelLfo1, form_->LabelLfo2, form_->LabelLfo3},
             125, QFont::Bold);

    envelopes_ = {{{form_->Env1, form_->Env1Corona, Env1Attack, true},
                   {form_->Env2, form_->Env2Corona, Env2Attack, true},
                   {form_->Env3, form_->Env3Corona, Env3Attack, true},
                   {form_->Env4, form_->Env4Corona, Env4StartLevel, false}}};
}

MainPage::~MainPage() {
    for (int slot = 0; window_ && slot < ZelkGUI::moduleCount; ++slot) {
        ModuleUI& panel = window_->modulePanel(slot);
        panel.hide();
        panel.setParent(nullptr);
    }
}

void MainPage::enter(ZelkGUI& window) {
    window_ = &window;
    for (int slot = 0; slot < ZelkGUI::moduleCount; ++slot) {
        ModuleUI& panel = window.modulePanel(slot);
        panel.setParent(form_->MainPageBack);
        panel.setGeometry(171 + 167 * (slot % 5), slot < 5 ? 2 : 216, 165, 211);
        panel.show();
    }
}

void MainPage::setRootDSP(zovPlugin::IDSPInterface* dsp) {
    PageWithRootDSP::setRootDSP(dsp);
    for (const Envelope& envelope : envelopes_) {
        setUpEnvelope(envelope, *envelope.shown);
        setUpEnvelope(envelope, *envelope.modulated);
        connectEnvelope(envelope);
    }
    for (int i = Env1Attack; i <= Env4Slope2; ++i) highlightControl(i, window_->router().automationState(i));

    request(ZelkData::ShaperChanged, ZelkGUI::moduleCount);
    request(ZelkData::Envelope, 4);
    request(ZelkData::EnvelopeOffset, 4);
}

void MainPage::request(int first, int count) {
    for (std::int32_t item = first; item < first + count; ++item) tell(*root_, ZelkRootData::ReportItem, item);
}

// What no parameter moves is locked.
void MainPage::setUpEnvelope(const Envelope& envelope, kxEnvelope& editor) {
    const std::span<const Segment> all = segments(envelope.sustains);
    const int count = static_cast<int>(all.size());
    editor.setSegments(count);
    editor.setSustainSeg(envelope.sustains ? 3 : count + 1);
    if (!envelope.sustains) editor.setSustainSize(0);
    editor.timeLockMask = editor.levelLockMask = 1;
    const auto setUp = [&](int parameter, double& standard, std::uint32_t& locks, int handle) {
        if (parameter >= 0)
            standard = root_->getParameterInfo(envelope.first + parameter)->defaultValue;
        else
            locks |= 1 << handle;
    };
    for (int i = 0; i < count; ++i) {
        editor.setSegmentTime(i, all[i].time);
        editor.setSegmentLevel(i, all[i].level);
        setUp(all[i].timeParameter, editor.timeDefaults[i], editor.timeLockMask, i + 1);
        setUp(all[i].levelParameter, editor.levelDefaults[i], editor.levelLockMask, i + 1);
    }
}

void MainPage::connectEnvelope(const Envelope& envelope) {
    const kxEnvelope* editor = envelope.shown;
    const int first = envelope.first, number = static_cast<int>(&envelope - envelopes_.data());
    const std::span<const Segment> all = segments(envelope.sustains);

    using Gesture = void (Router::*)(zovPlugin::IDSPInterface*, long);
    const auto forBoth = [=, this](Gesture gesture) {
        return [=, this](int segment) {
            if (segment < 0) return;
            for (const int parameter : {all[segment].timeParameter, all[segment].levelParameter})
                if (parameter >= 0) (window_->router().*gesture)(root_, first + parameter);
        };
    };
    connect(editor, &kxEnvelope::beginSegmentChange, this, forBoth(&Router::touchParameter));
    connect(editor, &kxEnvelope::endSegmentChange, this, forBoth(&Router::releaseParameter));

    const auto edit = [=, this](int Segment::*parameter) {
        return [=, this](int segment, double value) {
            if (all[segment].*parameter < 0) return;
            window_->editRootParameter(first + all[segment].*parameter, value);
            // A drag goes on from what is shown, and by itself the synth answers only with the next idle tick.
            request(ZelkData::Envelope + number, 1);
            request(ZelkData::EnvelopeOffset + number, 1);
        };
    };
    connect(editor, &kxEnvelope::changeSegmentTime, this, edit(&Segment::timeParameter));
    connect(editor, &kxEnvelope::changeSegmentLevel, this, edit(&Segment::levelParameter));

    connect(editor, &kxEnvelope::handleRightClicked, this, [=, this](int handle, int x, int y) {
        if (handle > 0) window_->contextMenuRequested(root_, first + handle - 1, editor->mapToGlobal(QPoint(x, y)));
    });
}

// The router keeps what is highlighted for the next time the page opens.
void MainPage::highlightControl(int index, int colour) {
    for (const Envelope& envelope : envelopes_)
        if (const int handle = index - envelope.first; handle >= 0 && handle < envelope.shown->segments())
            envelope.shown->setAutomationState(handle, colour < 0 ? -1 : colour + 1);
}

int MainPage::controlIndexAt(QPoint place) {
    for (const Envelope& envelope : envelopes_) {
        const QPoint inside = envelope.shown->mapFrom(this, place);
        if (!envelope.shown->rect().contains(inside)) continue;
        envelope.shown->selectHandleAt(inside);
        const int handle = envelope.shown->selectedHandle();
        return handle > 0 ? envelope.first + handle - 1 : -1;
    }
    return -1;
}
