// Makes the files that come with the product, presets and morph paths: sets up a real instance for each and saves it.
//
//     make_presets presets.txt
//
// writes into the product's own folder, which the environment variable ZELK_ROOT can move.
#include <QtCore/QDir>
#include <cmath>
#include <fstream>
#include <iostream>
#include <numbers>
#include <sstream>

#include "editor/ZelkController.h"
#include "editor/prompts.h"
#include "editor/registerEditor.h"
#include "framework/text.h"
#include "plugin/ZelkInitObject.h"
#include "plugin/ZelkPlugin.h"
#include "synth/ZelkDSP.h"
#include "synth/dataKeys.h"

using namespace Zov::Spectral;

namespace {

QString fileToSave;

class Author {
public:
    Author() {
        plugin_.queryInterface(zov::InterfaceId::DspRoot);
        if (!plugin_.router() || !plugin_.router()->root())
            throw std::runtime_error(
                "the patch in PluginConfig.xml makes no instrument; is an id used twice, or a tag left open?");
        plugin_.idle();
    }

protected:
    kxDSP& root() { return *plugin_.router()->root(); }
    Zelk& synth() { return static_cast<ZelkDSP&>(root()).synth(); }

    template <typename T>
    void send(int key, const T& value) {
        if (!root().setData(key, &value, sizeof value)) throw std::runtime_error("item " + std::to_string(key));
    }

    // The path is relative to the folder of all presets.
    void save(const std::string& path, void (ZelkController::*save)()) {
        auto& controller = dynamic_cast<ZelkController&>(*plugin_.controller());
        fileToSave = QDir::cleanPath(controller.presetBrowser().presetFolder() + QString::fromStdString(path));
        QDir().mkpath(QFileInfo(fileToSave).path());
        (controller.*save)();
        if (!QFileInfo::exists(fileToSave)) throw std::runtime_error(path + " can't be written");
    }

private:
    ZelkPlugin plugin_{nullptr};
};

class Preset : public Author {
public:
    explicit Preset(std::string path) : path_(std::move(path)) {}

    void read(const std::string& line) {
        std::istringstream entries(line);
        for (std::string entry; std::getline(entries >> std::ws, entry, ',');) obey(entry);
    }

    void save() {
        startCorner(cornerCount);
        for (const int corner : {0, 1, 2, 3, 0}) send(ZelkRootData::AppendPoint, cornerPlaces[corner]);
        Author::save(path_ + ".tfx", &ZelkController::savePatch);
    }

private:
    void obey(const std::string& entry) {
        if (entry.starts_with("Assign "))
            assign(parameterOf(entry.substr(7)));
        else if (entry.starts_with("PreGain = "))
            synth().engine().setPreGain(
                std::pow(10.0f, static_cast<float>(parseNumber(entry.substr(10)).value()) / 20));
        else if (const auto equals = entry.find(" = "); equals != entry.npos)
            set(parameterOf(entry.substr(0, equals)), entry.substr(equals + 3));
        else if (entry.starts_with("Corner "))
            startCorner(entry.back() - 'A');
        else
            addShaper(entry);
    }

    // A control of the slot that was filled last, by its label or the end of its key; or any parameter by its key.
    int parameterOf(const std::string& name) {
        for (int i = 0; slot_ >= 0 && i < 5; ++i)
            if (name == root().getParameterInfo(slotParameter(slot_, i))->label) return slotParameter(slot_, i);
        for (const std::string& key : {"Shaper" + std::to_string(slot_ + 1) + name, name})
            if (auto* found = dynamic_cast<kxDSP::kxParameter*>(root().getAttribute(key))) return found->index;
        throw std::runtime_error("there is no parameter \"" + name + "\"");
    }

    // A shaper's knobs and faders are written in percent of their way, whatever unit they show.
    const kxParameterType& typeOf(int parameter) {
        const kxParameterType& shown = *root().getParameterInfo(parameter)->type;
        const int inSlots = parameter - Shaper1Main;
        if (inSlots < 0 || parameter >= Shaper1On || inSlots % slotStride >= ModSrc1) return shown;
        const Shaper* shaper = synth().shaper(inSlots / slotStride);
        const kxParameterType* own = shaper ? shaper->controls[inSlots % slotStride].type : nullptr;
        if (!own || own->getStepCount() > 0) return shown;
        if (dynamic_cast<const kxParameterTypeBiPercent*>(own)) return bipolarControl;
        return percentControl;
    }

    void set(int parameter, const std::string& text) {
        const kxParameterType& type = typeOf(parameter);
        const float value = type.valueFromText(text, 0);
        if (value != type.valueFromText(text, 1)) throw std::runtime_error("can't read the value \"" + text + "\"");
        root().setParameter(parameter, value);
    }

    // To the macro that is the player's to choose: the next parameter that is set.
    void assign(int parameter) {
        root().setData(ZelkRootData::ToggleAssigning, nullptr, 0);
        root().setParameter(parameter, root().getParameter(parameter));
        if (synth().assigning()) throw std::runtime_error("this can't be assigned");
    }

    void addShaper(const std::string& name) {
        if (!root().setData(ZelkRootData::SetShaper + ++slot_, name.c_str(), static_cast<int>(name.size()) + 1))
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
    int slot_ = -1;
    std::int32_t corner_ = 0;
    std::array<float, morphValueCount> designed_{};
};

// A closed way through the morph field.
class MorphPath : public Author {
public:
    MorphPath(const std::string& name, int points, MorphPoint (*place)(double part)) {
        for (int i = 0; i < points; ++i) send(ZelkRootData::AppendPoint, place(i / (points - 1.0)));
        save("../Morph/" + name + ".mrph", &ZelkController::saveMorphPoints);
    }
};

float wave(double turns) {
    return static_cast<float>(0.5 + 0.5 * std::sin(2 * std::numbers::pi * turns));
}

void makeMorphPaths() {
    MorphPath("Line", 3, [](double part) { return part == 0.5 ? MorphPoint{1, 1} : MorphPoint{0, 0}; });
    MorphPath("Square", 5, [](double part) { return cornerPlaces[static_cast<int>(4 * part) % 4]; });
    MorphPath("Circle", 13, [](double part) { return MorphPoint{wave(part - 0.25), wave(part)}; });
    MorphPath("Figure Eight", 16, [](double part) { return MorphPoint{wave(part), wave(2 * part)}; });
}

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
                preset->read(line);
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
    makeMorphPaths();
    return 0;
} catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    return 1;
}
