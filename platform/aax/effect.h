// The base classes of a plug-in's two objects, and the parameters that it publishes. They are linked into the plug-in;
// what isn't overridden does nothing and succeeds.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "platform/aax/host.h"

namespace aax {

// Turns a parameter's value into text and back; user-interface thread.
template <typename T>
class AAX_IDisplayDelegate {
public:
    virtual ~AAX_IDisplayDelegate() = default;
    virtual std::string ValueToString(T value, std::size_t maxLength) const = 0;
    virtual T StringToValue(const std::string& text) const = 0;
};

class AAX_CBinaryDisplayDelegate : public AAX_IDisplayDelegate<bool> {
public:
    AAX_CBinaryDisplayDelegate(std::string off, std::string on) : off_(std::move(off)), on_(std::move(on)) {}
    std::string ValueToString(bool value, std::size_t maxLength) const override {
        return (value ? on_ : off_).substr(0, maxLength);
    }
    bool StringToValue(const std::string& text) const override { return text == on_; }

private:
    std::string off_, on_;
};

// The host's copy of a parameter. Any thread may read and set the value, 0..1; the rest is fixed once it is published.
class Parameter {
public:
    Parameter(std::string id, std::string name, double value, bool automatable)
        : id(std::move(id)), name(std::move(name)), automatable(automatable), defaultValue(value), value_(value) {}
    virtual ~Parameter() = default;

    const std::string id, name;
    const bool automatable;
    const double defaultValue;
    int steps = 0;  // 0 for a continuous one

    double GetNormalizedValue() const { return value_.load(std::memory_order_relaxed); }
    bool GetValueAsBool() const { return GetNormalizedValue() > 0.5; }
    // The plug-in hears of a value that is set, not of one that is updated.
    void SetNormalizedValue(double value) {
        value_.store(value, std::memory_order_relaxed);
        packetWaits.store(true, std::memory_order_release);
        updateWaits.store(true, std::memory_order_release);
    }
    void SetValueWithBool(bool value) { SetNormalizedValue(value); }
    void UpdateNormalizedValue(double value) { value_.store(value, std::memory_order_relaxed); }

    virtual std::string GetText(double value, std::size_t maxLength = std::string::npos) const = 0;  // in bytes
    virtual double ValueFromText(const std::string& text) const = 0;

    std::atomic<bool> packetWaits{false};  // for the parameters object
    std::atomic<bool> updateWaits{false};  // for the view

private:
    std::atomic<double> value_;
};

// T is float, 0..1 as it is, or bool, true above 0.5.
template <typename T>
class AAX_CParameter final : public Parameter {
public:
    AAX_CParameter(std::string id, std::string name, T value, std::unique_ptr<AAX_IDisplayDelegate<T>> display,
                   bool automatable)
        : Parameter(std::move(id), std::move(name), value, automatable), display_(std::move(display)) {}
    std::string GetText(double value, std::size_t maxLength) const override {
        return display_->ValueToString(real(value), maxLength);
    }
    double ValueFromText(const std::string& text) const override { return display_->StringToValue(text); }

private:
    static T real(double value) {
        if constexpr (std::is_same_v<T, bool>)
            return value > 0.5;
        else
            return static_cast<T>(value);
    }
    std::unique_ptr<AAX_IDisplayDelegate<T>> display_;
};

class AAX_CEffectParameters {
public:
    virtual ~AAX_CEffectParameters() = default;

    // The host attaches its controller once, before anything else.
    Result Initialize(Controller* controller) {
        controller_ = controller;
        return EffectInit();
    }

    virtual Result NotificationReceived(std::uint32_t, const void*, std::uint32_t) { return Success; }
    // A session stores the chunks in the order of their indices and restores them so. The size is asked before the
    // data.
    virtual Result GetNumberOfChunks(std::int32_t& count);
    virtual Result GetChunkIDFromIndex(std::int32_t index, std::uint32_t& id);
    virtual Result GetChunkSize(std::uint32_t id, std::uint32_t& size);
    virtual Result GetChunk(std::uint32_t id, ChunkRecord* chunk);
    virtual Result SetChunk(std::uint32_t, const ChunkRecord*) { return Success; }
    virtual Result CompareActiveChunk(const ChunkRecord*, bool& equal);

    Parameter* GetParameter(const std::string& id) const;  // null for an unknown id
    Result GetParameterNormalizedValue(const std::string& id, double& value) const;
    const std::vector<std::unique_ptr<Parameter>>& parameters() const { return parameters_; }  // in the order published

    // Tells the plug-in of the values that were set. At the start of each render call; while none runs, on the
    // user-interface thread.
    void DispatchPackets();

protected:
    virtual Result EffectInit() { return Success; }

    Parameter* AddParameter(std::unique_ptr<Parameter> parameter);
    // The handler is called with the port after the parameter was set.
    void RegisterPacket(Parameter* parameter, int port, std::function<void(int port)> handler);

    // Edits by the plug-in, which the host records; user-interface thread. Unknown ids are refused.
    Result TouchParameter(const std::string& id);
    Result SetParameterNormalizedValue(const std::string& id, double value);
    Result ReleaseParameter(const std::string& id);
    Result UpdateParameterNormalizedValue(const std::string& id, double value);  // makes the host compare its session

    Controller* controller_ = nullptr;

private:
    struct Packet {
        Parameter* parameter;
        int port;
        std::function<void(int)> handler;
    };
    Result Record(const std::string& id, Controller::Gesture gesture, double value);

    std::vector<std::unique_ptr<Parameter>> parameters_;
    std::unordered_map<std::string, Parameter*> byId_;
    std::vector<Packet> packets_;
};

class AAX_CInstrumentParameters : public AAX_CEffectParameters {
public:
    virtual void RenderAudio(RenderContext* context) = 0;
};

// The view, made anew for each opening; user-interface thread. The host attaches both objects, then calls
// CreateViewContents() and CreateViewContainer().
class AAX_CEffectGUI {
public:
    virtual ~AAX_CEffectGUI() = default;
    void Attach(AAX_CEffectParameters* parameters, ViewContainer* container) {
        parameters_ = parameters;
        container_ = container;
    }
    ViewContainer* GetViewContainer() const { return container_; }

    virtual Result GetViewSize(Point&) { return Success; }
    virtual Result TimerWakeup() { return Success; }
    virtual Result ParameterUpdated(const std::string&) { return Success; }
    virtual Result SetControlHighlightInfo(const std::string&, bool, std::int32_t) { return Success; }
    virtual void CreateViewContents() = 0;
    virtual void CreateViewContainer() = 0;
    virtual void DeleteViewContainer() = 0;

protected:
    AAX_CEffectParameters* parameters_ = nullptr;
    ViewContainer* container_ = nullptr;
};

}  // namespace aax
