// Makes the preset files that come with the product: sets up a real instance for each sound and saves it.
//
//     make_presets presets.txt
//
// writes into the product's own folder, which the environment variable ZELK_ROOT can move.
#include <QtCore/QDir>
#include <fstream>
#include <iostream>

#include "editor/ZelkController.h"
#include "editor/prompts.h"
#include "editor/registerEditor.h"
#include "framework/controls.h"
#include "plugin/ZelkInitObject.h"
#include "plugin/ZelkPlugin.h"
#include "synth/ZelkDSP.h"
#include "synth/dataKeys.h"

using namespace Zov::Spectral;

namespace {

QString fileToSave;

class Preset {
public:
    explicit Preset(std::string path) : path_(std::move(path)) {
        plugin_.queryInterface(zov::InterfaceId::DspRoot);
        plugin_.idle();
    }

    void read(const std::string& line) {
        if (line.starts_with("Assign "))
            assign(parameterOf(line.substr(7)));
        else if (const auto equals = line.find(" = "); equals != line.npos)
            set(parameterOf(line.substr(0, equals)), line.substr(equals + 3));
        else if (line.starts_with("Corner "))
            startCorner(line.back() - 'A');
        else
            addModule(line);
    }

    void save() {
        startCorner(cornerCount);
        for (const int corner : {0, 1, 2, 3, 0}) send(ZelkRootData::AppendPoint, cornerPlaces[corner]);
        auto& controller = dynamic_cast<ZelkController&>(*plugin_.controller());
        fileToSave = controller.presetBrowser().presetFolder() + QString::fromStdString(path_);
        QDir().mkpath(QFileInfo(fileToSave).path());
        controller.savePatch();
        if (!QFileInfo::exists(fileToSave + ".tfx")) throw std::runtime_error("can't be written");
    }

private:
    kxDSP& root() { return *plugin_.router()->root(); }

    template <typename T>
    void send(int key, const T& value) {
        if (!root().setData(key, &value, sizeof value)) throw std::runtime_error("item " + std::to_string(key));
    }

    // A control of the slot that was filled last, by its label or the end of its key; or any parameter by its key.
    int parameterOf(const std::string& name) {
        for (int i = 0; slot_ >= 0 && i < 5; ++i)
            if (name == root().getParameterInfo(slotParameter(slot_, i))->label) return slotParameter(slot_, i);
        for (const std::string& key : {"Shaper" + std::to_string(slot_ + 1) + name, name})
            if (auto* found = dynamic_cast<kxDSP::kxParameter*>(root().getAttribute(key))) return found->index;
        throw std::runtime_error("there is no parameter \"" + name + "\"");
    }

    void set(int parameter, const std::string& text) {
        const kxParameterType& type = *root().getParameterInfo(parameter)->type;
        const float value = type.valueFromText(text, 0);
        if (value != type.valueFromText(text, 1)) throw std::runtime_error("can't read the value \"" + text + "\"");
        root().setParameter(parameter, value);
    }

    // To the macro that is the player's to choose: the next parameter that is set.
    void assign(int parameter) {
        root().setData(ZelkRootData::ToggleAssigning, nullptr, 0);
        root().setParameter(parameter, root().getParameter(parameter));
        if (static_cast<ZelkDSP&>(root()).synth().assigning()) throw std::runtime_error("this can't be assigned");
    }

    void addModule(const std::string& name) {
        if (!root().setData(ZelkRootData::SetModule + ++slot_, name.c_str(), static_cast<int>(name.size()) + 1))
            throw std::runtime_error("there is no module \"" + name + "\"");
    }

    // Stores the one before. Each starts from the sound as designed, which is corner A and what the file opens with.
    void startCorner(int corner) {
        slot_ = -1;
        if (corner_ == 0)
            for (int i = 0; i < morphValueCount; ++i) designed_[i] = root().getParameter(morphParameters[i]);
        send(ZelkRootData::StoreCorner, corner_);
        for (int i = 0; i < morphValueCount; ++i) root().setParameter(morphParameters[i], designed_[i]);
        corner_ = corner;
    }

    const std::string path_;
    ZelkPlugin plugin_{nullptr};
    int slot_ = -1;
    std::int32_t corner_ = 0;
    std::array<float, morphValueCount> designed_{};
};

// Lines that aren't indented name presets.
void makePresets(const char* table) {
    std::ifstream file(table);
    if (!file) throw std::runtime_error(std::string(table) + " can't be opened");
    std::unique_ptr<Preset> preset;
    int number = 0;
    try {
        for (std::string line; std::getline(file, line);) {
            ++number;
            const auto start = line.find_first_not_of(' ');
            if (start == line.npos || line[start] == '#') continue;
            if (start > 0) {
                if (!preset) throw std::runtime_error("a preset's name has to come first");
                preset->read(line.substr(start));
                continue;
            }
            if (preset) preset->save();
            preset = std::make_unique<Preset>(line);
        }
        if (preset) preset->save();
    } catch (const std::runtime_error& error) {
        throw std::runtime_error(std::string(table) + ":" + std::to_string(number) + ": " + error.what());
    }
}

}  // namespace

int main(int count, char** arguments) try {
    if (count != 2) throw std::runtime_error("make_presets TABLE");
    registerEditor();
    const ZelkInitObject init;
    Prompts::chooseName = [](QWidget*, const QString&, const QString&, const QString&) { return fileToSave; };
    Prompts::mayOverwrite = [](QWidget*) { return true; };
    makePresets(arguments[1]);
    return 0;
} catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    return 1;
}
