// A host and a DSP root that write down what reaches them.
#pragma once

#include <QString>
#include <cstdarg>
#include <cstring>
#include <map>

#include "framework/kxDSP.h"
#include "plugin/CFenwrightPlugin.h"

namespace standIn {

class Log {
public:
    void write(const char* format, ...) __attribute__((format(printf, 2, 3))) {
        va_list arguments;
        va_start(arguments, format);
        text_ += (text_.empty() ? "" : ", ") + QString::vasprintf(format, arguments).toStdString();
        va_end(arguments);
    }
    std::string take() { return std::exchange(text_, {}); }

private:
    std::string text_;
};

class Host final : public zovPlugin::CExternalInterfaceAdapter,
                   public kxDSP_Parent,
                   public zovPlugin::IAutomationInterface {
public:
    bool setData(int key, const void* bytes, int length) override {
        std::int32_t size[2];
        if (key != fourCharCode("resz") || length != sizeof size) return false;
        std::memcpy(size, bytes, sizeof size);
        log.write("size %d %d", size[0], size[1]);
        return true;
    }
    void setChildParameter(zovPlugin::IDSPInterface*, int index, float value) override {
        log.write("value %d %g", index, value);
    }
    void childNotification(zovPlugin::IDSPInterface*, int index) override { log.write("read %d", index); }
    void touch(int index) override { log.write("touch %d", index); }
    void setValue(int index, float value) override { log.write("edit %d %g", index, value); }
    void release(int index) override { log.write("release %d", index); }
    bool parameterClicked(int) override { return true; }

    Log log;
};

// Has a child "part" with three parameters that the host doesn't know.
class Root final : public kxDSP, public zov::CInterfaceComponent {
public:
    Root(kxStreamInfo* stream, int parameterCount) : kxDSP(nullptr, stream) {
        static const kxParameterTypeInt notes(0, 127);
        static const std::vector<ParameterRecord> table = [] {
            std::vector<ParameterRecord> rows;
            for (int i = 0; i < 400; ++i) rows.push_back({i, "Any", 0, 0, "Any", &notes});
            return rows;
        }();
        setParameterTable(table.data(), parameterCount, parameterCount);
        part.setParameterTable(table.data(), 3, 3);
        part.setNodeName("part");
    }
    bool setData(int key, const void* bytes, int length) override {
        received[key].assign(static_cast<const char*>(bytes), length);
        sent.write("%d%s%s", key, length ? "=" : "", text(received[key]).c_str());
        return accepts;
    }
    const void* getData(int key, int& length) override {
        length = static_cast<int>(data[key].size());
        return length ? data[key].data() : nullptr;
    }
    int chunkIdAt(int position) override { return position == 0 ? fourCharCode("prst") : 0; }
    bool prepare(kxStreamInfo*) override {
        if (whenPrepared) whenPrepared();
        return true;
    }
    bool midiInFromPort(MidiEvent& event, int port, int) override {
        if (port > 0) log.write("port %d", port);
        return midiIn(event);
    }
    bool midiIn(MidiEvent& event) override {
        if (!quiet) log.write("midi %02x %d %d", event.status, event.data1, event.data2);
        return true;
    }

    Log log, sent;  // notes and controllers; data items
    std::map<int, std::string> data, received;
    bool accepts = true, quiet = false;
    std::function<void()> whenPrepared;
    kxDSP part{this, nullptr};

private:
    // One or four bytes are a number, others a text.
    static std::string text(const std::string& bytes) {
        std::int32_t number = 0;
        if (bytes.size() != 1 && bytes.size() != sizeof number) return bytes.c_str();
        std::memcpy(&number, bytes.data(), bytes.size());
        return std::to_string(number);
    }
};

class Plugin final : public CFenwrightPlugin {
public:
    explicit Plugin(zovPlugin::CExternalInterfaceAdapter* host, int parameterCount = 10)
        : CFenwrightPlugin(host), parameterCount_(parameterCount) {
        queryInterface(zov::InterfaceId::DspRoot);
    }
    Root* root = nullptr;

protected:
    kxDSP* createRoot(zovPlugin::IDSPParentInterface*, kxStreamInfo* stream) override {
        return root = new Root(stream, parameterCount_);
    }
    void addDefaultAssignments(zovPlugin::IAssignmentTable& table) override { table.append(7, root, 4); }

private:
    const int parameterCount_;
};

}  // namespace standIn
