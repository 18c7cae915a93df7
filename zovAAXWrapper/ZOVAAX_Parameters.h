// One instance as the host holds it: builds the plug-in object and stands between the two.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <unordered_map>
#include <vector>

#include "framework/kxDSP.h"
#include "framework/plugin.h"
#include "platform/aax/effect.h"
#include "zovAAXWrapper/RenderCallback.h"
#include "zovAAXWrapper/Sibling.h"

class ZOVAAX_GUI;

// RenderAudio() and the packet handlers run on the audio thread. What the plug-in reports may come from any thread;
// from others than the user-interface thread it reaches the host with the next idle tick. All else is the
// user-interface thread's.
class ZOVAAX_Parameters final : public aax::AAX_CInstrumentParameters,
                                public kxDSP_Parent,
                                public zovPlugin::CExternalInterfaceAdapter,
                                public zovPlugin::IAutomationInterface {
public:
    ZOVAAX_Parameters();
    ~ZOVAAX_Parameters() override;

    aax::Result EffectInit() override;
    void RenderAudio(aax::RenderContext* context) override;
    aax::Result NotificationReceived(std::uint32_t type, const void* data, std::uint32_t size) override;

    aax::Result GetNumberOfChunks(std::int32_t& count) override;
    aax::Result GetChunkIDFromIndex(std::int32_t index, std::uint32_t& id) override;
    aax::Result GetChunkSize(std::uint32_t id, std::uint32_t& size) override;
    aax::Result GetChunk(std::uint32_t id, aax::ChunkRecord* chunk) override;
    aax::Result SetChunk(std::uint32_t id, const aax::ChunkRecord* chunk) override;
    aax::Result CompareActiveChunk(const aax::ChunkRecord* chunk, bool& equal) override;

    // IDSPParentInterface
    bool setData(int key, const void* bytes, int length) override;
    const void* getData(int key, int& length) override;
    void setChildParameter(zovPlugin::IDSPInterface* child, int index, float value) override;
    void childNotification(zovPlugin::IDSPInterface* child, int index) override;

    // IAutomationInterface
    void touch(int index) override;
    void setValue(int index, float value) override;
    void release(int index) override;
    bool parameterClicked(int index) override;

    // For the view
    void attachView(ZOVAAX_GUI* view);
    void openView(void* hostWindow);
    void closeView();
    void editorIdle();
    zovPlugin::IRTASGUIInterface* openEditor() const { return viewOpen_ ? editor_ : nullptr; }
    bool forwardsHostChanges() const { return sibling_.wantsHostChanges(); }
    int parameterIndexOfId(const std::string& id) const;  // -1 for none
    // As the plug-in sees it; nothing while it is the plug-in's own edit, which may have moved on since.
    std::optional<float> hostValue(int index) const;

    // For the display of parameters
    float pluginValue(int index) const;

private:
    struct Published {
        aax::Parameter* host = nullptr;        // null: not published
        float scale = 1;                       // plug-in value for the host's 1
        Relaxed<float> lastHostValue = -1;     // which a stored session is compared with; below 0: not known
        Relaxed<float> ownEdit = -1;           // the plug-in's last, until the host sets another value
        Relaxed<bool> ownEditReturns = false;  // as a packet
    };

    // parameters.cpp
    void createParameters();
    void createParameter(int index, const ParameterRecord& record);
    void onParameterPacket(int port);
    const Published* published(int index) const;  // null unless the host knows the index
    std::optional<float> hostToPluginValue(const Published& parameter, double value) const;
    std::optional<double> pluginToHostValue(const Published& parameter, float value) const;
    void sendToHost(int index, float value);
    void stateChanged();
    void countStateChange();
    void sendWaitingChanges();
    bool onUserInterfaceThread() const { return std::this_thread::get_id() == userInterfaceThread_; }

    // chunks.cpp
    std::vector<char> currentChunk(std::uint32_t id);
    void applyPendingChunks();
    void applyControls(const std::vector<char>& chunk);
    bool controlsDiffer(const aax::ChunkRecord& chunk) const;
    void deliverEditorChunk(bool last);  // no other will be taken after the last

    static void onIdleTimer(std::uintptr_t, unsigned, std::uintptr_t timer, unsigned);
    void createPlugin();  // throws when something is missing
    const zovPlugin::PluginDescription* description() const;
    int dspChunkId(int position) const;

    std::unique_ptr<zovPlugin::CPlugin> plugin_;  // owns what the next two point to
    zovPlugin::IDSPInterface* root_ = nullptr;    // null when set-up failed
    zovPlugin::IRTASGUIInterface* editor_ = nullptr;
    ZOVAAX_GUI* view_ = nullptr;
    bool viewOpen_ = false;
    std::thread::id userInterfaceThread_;
    std::uintptr_t timer_ = 0;
    RenderCallback renderCallback_;

    Sibling sibling_;
    bool productHandlesControls_ = false;

    std::vector<Published> published_;
    std::unordered_map<std::string, int> indexOfId_;
    // Changes by other threads, waiting for the idle tick.
    std::unique_ptr<RtParked> edits_, refreshes_;
    std::atomic<bool> stateChangeWaits_{false};

    // Session chunks
    std::map<std::uint32_t, std::vector<char>> fetched_;  // between the questions for size and data
    std::vector<char> pendingControls_, pendingEditor_;   // whole records; empty: none
    std::mutex pendingEditorMutex_;
    int dspChunkCount_ = 0;
    bool sessionOpening_ = true, stateApplied_ = false;
    bool acceptEditorChunk_ = true;  // until the editor was first seen
    std::int32_t modificationCounter_ = 0;
    bool hostKnowsStateDiffers_ = false;
    Relaxed<int> settleCountdown_ = 0;  // idle ticks after a restore in which changes don't count as the user's
};

aax::AAX_CEffectParameters* createEffectParameters();
