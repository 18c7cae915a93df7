// What the host binding and a plug-in instance know of each other. The product registers creators for both objects
// under the names below; the binding never names the product's classes. All calls come on the user-interface thread.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "framework/factory.h"
#include "framework/interfaces.h"

// Where the editor reads the keyboard modifiers that the host reports.
class ModifierGetter {
public:
    virtual ~ModifierGetter() = default;
    virtual int getModifiers() = 0;  // the host's word, 0 without a view
};

namespace zovPlugin {

// How the configuration presents the plug-in to hosts.
struct PluginDescription {
    static constexpr int softwareGenerator = 2048;  // the category of instruments

    std::int32_t productId = 0, vendorId = 0;  // four-character codes
    std::int32_t productVersion = 0;
    std::int32_t productCategory = 0;  // bits
    // 0 mono, 1 stereo, 2 LCR, 3 quad, 4 LCRS, 5 5.0, 6 5.1, 7 6.0, 8 6.1, 9 7.0, 10 7.1; below 0 none
    std::int32_t inputStemFormat = 0, outputStemFormat = 0, sidechainStemFormat = 0;
    std::int32_t midiChannelCount = 0;
    std::int32_t features = 0;    // bits
    std::string productNames;     // one a line, the full name first
    std::string vendorNames;      // one a line
    std::string auxOutputNames;   // separated by backslashes
    std::string settingsProduct;  // names the user's settings store
};

class IRTASPluginInfoInterface {
public:
    virtual ~IRTASPluginInfoInterface() = default;
    virtual const PluginDescription& description() const = 0;
};

// One for the process, made before its first instance and deleted after the last. Answers an IRTASPluginInfoInterface
// under InterfaceId::PluginInfo.
class CInitObject : public zov::CMappedInterfaceCompound {};

// What the binding hands to the instance that it creates. Behind it stand an IAutomationInterface and an
// IDSPParentInterface, reached by dynamic_cast. The binding also enters it in the instance under
// InterfaceId::Automation and InterfaceId::DspParent before it asks for any component.
class CExternalInterfaceAdapter : public zov::CInterfaceComponent {};

// One plug-in instance. It owns what it answers to queryInterface(): DspRoot (IDSPInterface), then Editor
// (IRTASGUIInterface) and MidiInput (IMIDIInterface); StreamInfo (kxStreamInfo) is there from the start.
class CPlugin : public zov::CMappedInterfaceCompound {
public:
    virtual void idle() = 0;  // every 50 ms
    // The state is saved as `chnk` and restored as `chna`, the MIDI assignments are `midi`; other ids are the DSP
    // root's.
    virtual std::vector<char> getChunk(int id) = 0;  // empty when there is nothing
    virtual bool setChunk(int id, const void* bytes, int length) = 0;
};

// Offered by plug-in objects to bindings that want a sound right after the set-up.
class IPostInitInterface {
public:
    virtual ~IPostInitInterface() = default;
    virtual bool postInit() = 0;  // loads the preset "Default"
};

// The editor as the host binding sees it. It exists without a window and survives every view.
class IRTASGUIInterface {
public:
    virtual ~IRTASGUIInterface() = default;
    virtual void getSize(int& width, int& height) = 0;            // device pixels
    virtual void reparent(void* hostWindow, int dx, int dy) = 0;  // into the host's native window
    virtual void detach() = 0;                                    // out of it again
    virtual void idle() = 0;                                      // on the host's timer while the view is open
    virtual void parameterChanged(int index, float value) = 0;    // the host's index; normalised
    virtual void highlightControl(int index, int colour) = 0;     // from a control surface; colour -1 for off
    virtual int getControlIndexFromPoint(int x, int y) = 0;       // the host's index, -1 for none
    virtual void repaintArea(int x, int y, int width, int height) = 0;
    virtual void setModifierGetter(std::unique_ptr<ModifierGetter> getter) = 0;
    virtual bool restoreState(const char* bytes, long length, bool isPreset) = 0;
    virtual const char* saveState(int& length) = 0;  // null for none; valid until the next call
};

using InitObjectFactory = zov::CFactory<CInitObject>;
using PluginFactory = zov::CFactory1<CPlugin, CExternalInterfaceAdapter*>;
inline constexpr char initObjectName[] = "ZOVInitObject";
inline constexpr char pluginInstanceName[] = "ZOVPluginInstance";

}  // namespace zovPlugin
