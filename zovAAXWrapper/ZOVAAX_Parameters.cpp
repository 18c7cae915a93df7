#include "zovAAXWrapper/ZOVAAX_Parameters.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>

#include "framework/keyedData.h"
#include "framework/log.h"
#include "platform/os/desktop.h"
#include "zovAAXWrapper/ZOVAAX_GUI.h"
#include "zovAAXWrapper/describe.h"

using zovPlugin::PluginDescription;
namespace InterfaceId = zov::InterfaceId;

namespace {

constexpr std::int32_t interfaceVersion = 20203498;
constexpr int idleInterval = 50;  // ms

// What all instances share; user-interface thread.
struct {
    zovPlugin::CInitObject* initObject = nullptr;  // stays when the process ends with instances: Qt is half gone then
    int instanceCount = 0;
    std::map<std::uintptr_t, ZOVAAX_Parameters*> byTimer;
} shared;

bool isKnown(aax::Stem stem) {
    using enum aax::Stem;
    constexpr aax::Stem known[] = {Mono, Stereo, LCR, Quad, Surround50, Surround51, Surround70, Surround71};
    return std::find(std::begin(known), std::end(known), stem) != std::end(known);
}

}  // namespace

aax::AAX_CEffectParameters* createEffectParameters() {
    return new ZOVAAX_Parameters;
}

ZOVAAX_Parameters::ZOVAAX_Parameters() {
    ++shared.instanceCount;
}

ZOVAAX_Parameters::~ZOVAAX_Parameters() {
    if (timer_) {
        Os::killTimer(timer_);
        shared.byTimer.erase(timer_);
    }
    if (view_) {
        ZOVAAX_GUI* view = view_;
        closeView();
        view->Attach(nullptr, view->GetViewContainer());
    }
    plugin_.reset();
    if (--shared.instanceCount == 0) delete std::exchange(shared.initObject, nullptr);
}

aax::Result ZOVAAX_Parameters::EffectInit() {
    userInterfaceThread_ = std::this_thread::get_id();
    try {
        createPlugin();
    } catch (const std::exception& error) {
        debugPrint(DebugMask::Always, "An instance can't be set up and stays silent: %s", error.what());
        root_ = nullptr;
        editor_ = nullptr;
        plugin_.reset();
        return aax::ErrorNullObject;
    }
    while (dspChunkId(dspChunkCount_) != 0) ++dspChunkCount_;
    createParameters();
    timer_ = Os::startTimer(idleInterval, &onIdleTimer);
    if (timer_) shared.byTimer[timer_] = this;
    if (sibling_.mayHandleControls()) {
        const char probe = 1;
        productHandlesControls_ = plugin_->setChunk(DataKey::HostControls, &probe, 1);
    }
    if (const auto latency = ask<std::int32_t>(*root_, DataKey::Latency)) controller_->SetSignalLatency(*latency);
    return aax::Success;
}

void ZOVAAX_Parameters::createPlugin() {
    const auto require = [](auto* object, const char* name) {
        if (!object) throw std::runtime_error(std::string("there is no ") + name);
        return object;
    };
    aax::Stem stem = aax::Stem::None;
    controller_->GetOutputStemFormat(stem);
    if (!isKnown(stem)) throw std::runtime_error("the host's channels are of an unknown kind");
    if (!shared.initObject)
        shared.initObject = zovPlugin::InitObjectFactory::instance().create(zovPlugin::initObjectName);
    const PluginDescription& product = *require(description(), "description of the plug-in");
    plugin_.reset(zovPlugin::PluginFactory::instance().create(zovPlugin::pluginInstanceName, this));
    require(plugin_.get(), "plug-in object");
    plugin_->addInterface(this, InterfaceId::Automation);
    plugin_->addInterface(this, InterfaceId::DspParent);
    sibling_ = Sibling(firstNameOfList(product.productNames));

    RenderCallback::Setup setup{};
    setup.hostChannels = aax::channelCount(stem);
    setup.auxOutputs = auxOutputCount(product);
    setup.extraMidiNodes = extraMidiNodeCount(product);
    setup.instrument = product.productCategory == PluginDescription::softwareGenerator;
    setup.stream = require(dynamic_cast<kxStreamInfo*>(plugin_->queryInterface(InterfaceId::StreamInfo)), "stream");
    float sampleRate = 0;
    controller_->GetSampleRate(sampleRate);
    const int channels = std::max(setup.hostChannels, 2);
    setup.stream->setSampleRate(sampleRate);
    setup.stream->setMaxBlockSize(RenderCallback::maxBlock);
    setup.stream->setOutputChannelCount(channels);
    setup.stream->setTotalChannelCount(channels + 2 * setup.auxOutputs);
    setup.stream->setTempo(120);

    root_ = dynamic_cast<zovPlugin::IDSPInterface*>(plugin_->queryInterface(InterfaceId::DspRoot));
    setup.root = require(root_, "sound engine");
    root_->setData(DataKey::HostPath, "", 1);
    root_->setStreamInfo(setup.stream);

    editor_ = dynamic_cast<zovPlugin::IRTASGUIInterface*>(plugin_->queryInterface(InterfaceId::Editor));
    const auto midi = plugin_->queryInterface(InterfaceId::MidiInput);
    setup.midi = require(dynamic_cast<zovPlugin::IMIDIInterface*>(midi), "input for notes");
    renderCallback_.setUp(setup);
}

const PluginDescription* ZOVAAX_Parameters::description() const {
    const auto info = dynamic_cast<zovPlugin::IRTASPluginInfoInterface*>(
        shared.initObject ? shared.initObject->queryInterface(InterfaceId::PluginInfo) : nullptr);
    return info ? &info->description() : nullptr;
}

void ZOVAAX_Parameters::RenderAudio(aax::RenderContext* context) {
    if (root_) {
        renderCallback_.render(*context);
        return;
    }
    aax::Stem stem = aax::Stem::None;
    controller_->GetOutputStemFormat(stem);
    for (int i = 0; i < aax::channelCount(stem); ++i)
        if (context->outputs[i]) std::fill_n(context->outputs[i], std::max(*context->frames, 0), 0.0f);
}

void ZOVAAX_Parameters::onIdleTimer(std::uintptr_t, unsigned, std::uintptr_t timer, unsigned) {
    const auto instance = [timer] {
        const auto found = shared.byTimer.find(timer);
        return found == shared.byTimer.end() ? nullptr : found->second;
    };
    if (!instance()) return;
    instance()->plugin_->idle();
    // A dialog may have been open meanwhile, and the instance may be gone.
    if (ZOVAAX_Parameters* self = instance()) {
        self->sendWaitingChanges();
        if (self->settleCountdown_ > 0) self->settleCountdown_ = self->settleCountdown_ - 1;
    }
}

aax::Result ZOVAAX_Parameters::NotificationReceived(std::uint32_t type, const void* data, std::uint32_t size) {
    const int code = static_cast<int>(type);
    if (code == fourCharCode("AXso")) {
        sessionOpening_ = true;
    } else if (code == fourCharCode("AXpo")) {
        sessionOpening_ = false;
    } else if (code == fourCharCode("ASPv")) {
        std::int32_t on = 0;
        aax::Parameter* preview = GetParameter("PreviewID");
        if (preview && data && size >= sizeof on) {
            std::memcpy(&on, data, sizeof on);
            preview->SetValueWithBool(on != 0);
        }
    }
    return aax::Success;
}

bool ZOVAAX_Parameters::setData(int key, const void* bytes, int length) {
    if (key == fourCharCode("MidO")) return true;
    const auto size = valueOf<std::array<std::int32_t, 2>>(bytes, length);
    if (key != DataKey::EditorSize || !size) return false;
    const auto [width, height] = *size;
    if (width > 0 && height > 0 && view_ && view_->GetViewContainer())
        view_->GetViewContainer()->SetViewSize({static_cast<float>(height), static_cast<float>(width)});
    return true;
}

const void* ZOVAAX_Parameters::getData(int key, int& length) {
    return key == fourCharCode("FICV") ? answer(interfaceVersion, length) : noAnswer(length);
}

void ZOVAAX_Parameters::attachView(ZOVAAX_GUI* view) {
    view_ = view;
    if (editor_) editor_->setModifierGetter(std::make_unique<AAXModifierGetter>(view));
}

void ZOVAAX_Parameters::openView(void* hostWindow) {
    if (!view_ || !editor_) return;
    editor_->reparent(hostWindow, 0, 0);
    viewOpen_ = true;
}

void ZOVAAX_Parameters::closeView() {
    attachView(nullptr);
    if (std::exchange(viewOpen_, false)) editor_->detach();
}

void ZOVAAX_Parameters::editorIdle() {
    if (!openEditor()) return;
    deliverEditorChunk(true);
    if (openEditor()) openEditor()->idle();
}
