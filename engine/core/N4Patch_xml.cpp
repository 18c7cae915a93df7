// Patches as XML.
#include <algorithm>
#include <cmath>

#include "engine/core/N4Patch.h"
#include "engine/core/N4Voice.h"
#include "engine/core/parameterXml.h"
#include "engine/core/patchParameters.h"
#include "framework/log.h"
#include "framework/text.h"

namespace Zov::N4 {
namespace {

int integerAttribute(const XmlElement& element, const char* key) {
    const auto number = parseNumber(element.attribute(key).value_or("0"));
    return number ? static_cast<int>(std::clamp(*number, 0.0, 1e6)) : 0;
}

}  // namespace

std::shared_ptr<PartRecord> N4Patch::createPart(const XmlElement& element, std::string* message) {
    const auto record = std::make_shared<PartRecord>();
    record->element = element;
    tellOfOtherAttributes(element, {"Type", "id", "Name", "Mute", "Solo", "Children"}, message);
    record->muted = integerAttribute(element, "Mute") != 0;
    record->soloed = integerAttribute(element, "Solo") != 0;

    const std::string typeName = element.attribute("Type").value_or("");
    const ModuleType* const type = findModuleType(typeName);
    try {
        if (type) record->module = type->create(this, stream_);
    } catch (const std::exception& failure) {
        addMessage(message, failure.what());
    }
    if (!record->module) {
        addMessage(message, "There is no part of type \"" + typeName + "\"; its settings are kept");
        return record;
    }

    debugPrint(DebugMask::Objects, "%s made", typeName.c_str());

    kxDSP& module = *record->module;
    record->type = type;
    record->element.children.clear();
    record->voices = dynamic_cast<N4VoiceOwner*>(&module);
    module.setNodeName(element.attribute("id").value_or(element.attribute("Name").value_or("")));
    module.patchStateChanged(context_.state);
    for (const XmlElement& parameter : element.children) readParameter(module, parameter, message);
    if (stream_) module.prepare(stream_);
    greet(module);
    return record;
}

bool N4Patch::read(const XmlElement& patch, std::string* message) {
    if (!patch.is("N4Patch")) {
        addMessage(message, "<" + patch.name + "> isn't a patch");
        return false;
    }
    const std::lock_guard lock(edit_);
    tellOfOtherAttributes(patch, {"id"}, message);
    if (const auto id = patch.attribute("id")) setNodeName(*id);
    title_.clear();
    system_ = {};
    for (int i = 0; i < PatchParameter::Count; ++i) {
        if (patchParameters[i].isDataSlot())
            setData(i, "", 0);
        else
            setParameter(i, patchParameters[i].defaultValue);
    }

    auto tree = std::make_unique<Tree>();
    std::vector<int> below;
    for (const XmlElement& element : patch.children) {
        if (element.is("N4Part")) {
            tree->records.push_back(createPart(element, message));
            below.push_back(integerAttribute(element, "Children"));
        } else if (element.is("Name")) {
            title_ = element.text;
        } else if (element.is("N4System")) {
            system_ = element;
            if (const XmlElement* debug = element.child("Debug"))
                setDebugLevel(static_cast<int>(std::clamp(parseNumber(debug->text).value_or(0), 0.0, 65535.0)));
        } else if (!element.is("N4Assign")) {
            readParameter(*this, element, message);
        }
    }

    // Each group ends at the latest where the group around it does.
    std::vector<int> ends{static_cast<int>(below.size())};
    for (int i = 0; i < static_cast<int>(below.size()); ++i) {
        while (ends.back() <= i) ends.pop_back();
        ends.push_back(std::min(i + 1 + below[i], ends.back()));
        tree->entries.push_back({tree->records[i].get(), ends.back() - i - 1});
    }
    for (const XmlElement& element : patch.children)
        if (element.is("N4Assign")) readAssignment(*tree, element, message);
    publish(std::move(tree));
    return true;
}

void N4Patch::readAssignment(Tree& tree, const XmlElement& element, std::string* message) {
    const auto number = [&](const char* key, double otherwise) {
        const auto value = parseNumber(element.attribute(key).value_or(""));
        return value && std::isfinite(*value) ? static_cast<float>(*value) : static_cast<float>(otherwise);
    };
    tellOfOtherAttributes(element, {"Source", "Dest", "Name", "Mode", "Min", "Max", "Active", "SourceValue"}, message);
    auto assignment = std::make_shared<Assignment>();
    assignment->sourceNumber = integerAttribute(element, "Source");
    assignment->destination = element.attribute("Dest").value_or("");
    assignment->name = element.attribute("Name").value_or("");
    assignment->mode = integerAttribute(element, "Mode");
    assignment->minimum = std::clamp(number("Min", 0), 0.0f, 1.0f);
    assignment->maximum = std::clamp(number("Max", 1), 0.0f, 1.0f);
    assignment->active = number("Active", 1) != 0;
    assignment->sourceValue = std::clamp(number("SourceValue", 0.5), 0.0f, 1.0f);

    const std::string_view destination = assignment->destination;
    const auto slash = destination.rfind('/');
    kxDSP* node = slash == destination.npos ? this : nullptr;
    for (const PartEntry& entry : tree.entries)
        if (!node && entry.record->module && entry.record->module->nodeName() == destination.substr(0, slash)) {
            assignment->record = entry.record;
            node = entry.record->module;
        }
    const auto key = destination.substr(slash == destination.npos ? 0 : slash + 1);
    if (const auto* parameter = node ? dynamic_cast<kxParameter*>(node->getAttribute(key)) : nullptr)
        assignment->parameter = parameter->index;
    else if (assignment->record && (key == "mute" || key == "solo"))
        assignment->parameter = key == "mute" ? muteIndex : soloIndex;
    else
        addMessage(message, "There is no parameter \"" + assignment->destination + "\" to assign a controller to");
    tree.assignments.push_back(std::move(assignment));
}

XmlElement N4Patch::write() const {
    auto& self = const_cast<N4Patch&>(*this);  // nodes are asked for data through calls that aren't const
    const TreeReader tree(tree_);
    const auto valuesOf = [&](const PartRecord* record) {
        return [&tree, record, this](int index) { return valueAsSet(*tree, record, index); };
    };
    XmlElement patch{.name = "N4Patch"};
    patch.setAttribute("id", nodeName());
    if (!title_.empty()) patch.addChild("Name", title_);
    if (!system_.name.empty()) patch.children.push_back(system_);
    writeParameters(self, patch, valuesOf(nullptr));
    for (const PartEntry& entry : tree->entries) {
        const PartRecord& record = *entry.record;
        XmlElement& part = patch.children.emplace_back(record.element);
        part.setAttribute("Mute", valueAsSet(*tree, &record, muteIndex) >= 0.5f ? "1" : "0");
        part.setAttribute("Solo", valueAsSet(*tree, &record, soloIndex) >= 0.5f ? "1" : "0");
        part.setAttribute("Children", std::to_string(entry.below));
        if (record.module) writeParameters(*record.module, part, valuesOf(&record));
    }
    for (const auto& assignment : tree->assignments) {
        XmlElement& element = patch.addChild("N4Assign");
        element.setAttribute("Source", std::to_string(assignment->sourceNumber));
        element.setAttribute("Dest", assignment->destination);
        element.setAttribute("Name", assignment->name);
        element.setAttribute("Mode", std::to_string(assignment->mode));
        element.setAttribute("Min", formatNumber("%.8f", assignment->minimum));
        element.setAttribute("Max", formatNumber("%.8f", assignment->maximum));
        element.setAttribute("Active", std::to_string(assignment->active));
        element.setAttribute("SourceValue", formatNumber("%.8f", assignment->sourceValue));
    }
    return patch;
}

}  // namespace Zov::N4
