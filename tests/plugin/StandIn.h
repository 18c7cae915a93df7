// A host and a DSP root that write down what reaches them.
#pragma once

#include <cstdarg>
#include <map>

#include "framework/kxDSP.h"
#include "plugin/CFenwrightPlugin.h"

namespace standIn {

class Log {
public:
    void write(const char* format, ...) __attribute__((format(printf, 2, 3))) {
        char line[100];
        va_list arguments;
        va_start(arguments, format);
        std::vsnprintf(line, sizeof line, format, arguments);
        va_end(arguments);
        text_ += (text_.empty() ? "" : ", ") + std::string(line);
    }
    std::string take() { return std::exchange(text_, {}); }

private:
    std::string text_;
};

class Host final : public zovPlugin::CExternalInterfaceAdapter,
                   public kxDSP_Parent,
                   public zovPlugin::IAutomationInterface {
public:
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

// Ten parameters, and a child "part" with three that the host doesn't know.
class Root final : public kxDSP, public zov::CInterfaceComponent {
public:
    explicit Root(kxStreamInfo* stream) : kxDSP(nullptr, stream) {
        static const std::vector<ParameterRecord> table = [] {
            static const kxParameterTypeInt notes(0, 127);
            std::vector<ParameterRecord> rows;
            for (const char* key : {"A", "B", "C", "D", "E", "F", "G", "H", "I", "J"})
                rows.push_back({static_cast<int>(rows.size()), key, 0, 0, key, &notes});
            return rows;
        }();
        setParameterTable(table.data(), 10, 10);
        part.setParameterTable(table.data(), 3, 3);
        part.setNodeName("part");
    }
    bool setData(int key, const void* bytes, int length) override {
        received[key].assign(static_cast<const char*>(bytes), length);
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
    bool midiIn(MidiEvent& event) override {
        if (!quiet) log.write("midi %02x %d %d", event.status, event.data1, event.data2);
        return true;
    }

    Log log;
    std::map<int, std::string> data, received;
    bool accepts = true, quiet = false;
    std::function<void()> whenPrepared;
    kxDSP part{this, nullptr};
};

class Plugin final : public CFenwrightPlugin {
public:
    explicit Plugin(zovPlugin::CExternalInterfaceAdapter* host) : CFenwrightPlugin(host) {
        queryInterface(zov::InterfaceId::DspRoot);
    }
    Root* root = nullptr;

protected:
    kxDSP* createRoot(zovPlugin::IDSPParentInterface*, kxStreamInfo* stream) override {
        return root = new Root(stream);
    }
    void addDefaultAssignments(zovPlugin::IAssignmentTable& table) override { table.append(7, root, 4); }
};

}  // namespace standIn
