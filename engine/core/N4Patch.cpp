#include "engine/core/N4Patch.h"

#include <algorithm>
#include <cmath>

#include "engine/core/FileRecord.h"
#include "engine/core/ModMatrix.h"
#include "engine/core/N4Instance.h"
#include "engine/core/N4Voice.h"
#include "engine/core/OutputBuses.h"
#include "engine/core/parameterXml.h"
#include "engine/core/patchParameters.h"
#include "framework/log.h"
#include "framework/text.h"

namespace Zov::N4 {
namespace {

using namespace zovPlugin;

constexpr int contextKey = fourCharCode("N4pc"), stateKey = fourCharCode("N4ps"), patchKey = fourCharCode("N4pp");
constexpr int disabledKey = fourCharCode("N4zz"), soloKey = 136;

int channelWidth(int flags) {
    if (flags & ProcessFlags::ExtraSides) return 8;
    if (flags & ProcessFlags::LowFrequency) return 6;
    if (flags & ProcessFlags::Centre) return 5;
    return flags & ProcessFlags::SurroundSides ? 4 : 2;
}

constexpr int widthBits =
    ProcessFlags::SurroundSides | ProcessFlags::Centre | ProcessFlags::LowFrequency | ProcessFlags::ExtraSides;

int widthFlags(int channels) {
    if (channels <= 2) return 0;
    if (channels <= 4) return ProcessFlags::SurroundSides;
    if (channels == 5) return ProcessFlags::SurroundSides | ProcessFlags::Centre;
    return channels == 6 ? widthBits & ~ProcessFlags::ExtraSides : widthBits;
}

bool startsNote(const MidiEvent& event) {
    if (event.status == MidiEvent::Hit) return event.data2 >= (event.releaseHeld ? 2 : 1);
    return (event.status == MidiEvent::NoteStart || (event.status & 0xF0) == MidiEvent::NoteOn) && event.data2 > 0;
}

bool endsNote(const MidiEvent& event) {
    return !startsNote(event) && (event.status == MidiEvent::NoteStart || event.status == MidiEvent::Hit ||
                                  (event.status & 0xE0) == MidiEvent::NoteOff);
}

int integerAttribute(const XmlElement& element, const char* key) {
    const auto number = parseNumber(element.attribute(key).value_or("0"));
    return number ? static_cast<int>(std::clamp(*number, 0.0, 1e6)) : 0;
}

}  // namespace

PartRecord::~PartRecord() {
    if (module) module->release();
}

N4PatchContext* patchContext(kxDSP* owner) {
    if (!owner) return nullptr;
    int length = 0;
    if (const void* context = owner->getData(patchKey, length))
        return static_cast<N4PatchContext*>(const_cast<void*>(context));
    N4Patch* const patch = owner->patch();
    return patch ? &patch->context() : nullptr;
}

N4Patch::N4Patch(N4Instance& owner, kxStreamInfo* stream) : kxDSP(&owner, stream), tree_(std::make_unique<Tree>()) {
    const N4PatchContext& shared = owner.context();
    context_.content = shared.content;
    context_.voices = shared.voices;
    context_.outputs = shared.outputs;
    context_.hostInput = shared.hostInput;
    context_.instance = &owner;
    context_.patch = this;
    setParameterTable(patchParameters, PatchParameter::Count, PatchParameter::Count);
    for (int i = 0; i < PatchParameter::Count; ++i) setParameter(i, getParameter(i));
    if (stream) prepare(stream);
}

N4Patch::~N4Patch() = default;

// Parts.

int N4Patch::partCount() const {
    return static_cast<int>(TreeReader(tree_)->entries.size());
}

kxDSP* N4Patch::part(int index) const {
    const TreeReader tree(tree_);
    return index >= 0 && index < static_cast<int>(tree->entries.size()) ? tree->entries[index].record->module : nullptr;
}

int N4Patch::partIndex(const kxDSP* part) const {
    const TreeReader tree(tree_);
    for (int i = 0; part && i < static_cast<int>(tree->entries.size()); ++i)
        if (tree->entries[i].record->module == part) return i;
    return -1;
}

const void* N4Patch::askParentPart(const kxDSP* part, int key, int& length) const {
    const TreeReader tree(tree_);
    const int index = partIndex(part);
    for (int i = index - 1; i >= 0; --i) {
        const PartEntry& entry = tree->entries[i];
        if (i + entry.below < index || !entry.record->module) continue;
        if (const void* answer = entry.record->module->getData(key, length)) return answer;
    }
    length = 0;
    return nullptr;
}

std::shared_ptr<PartRecord> N4Patch::createPart(const XmlElement& element, std::string* message) {
    const auto record = std::make_shared<PartRecord>();
    const std::string typeName = element.attribute("Type").value_or("");
    record->type = findModuleType(typeName);
    if (record->type) try {
            record->module = record->type->create(this, stream_);
        } catch (const std::exception& failure) {
            addMessage(message, typeName + ": " + failure.what());
        }
    else
        addMessage(message, "\"" + typeName + "\" isn't a known type of part; its settings are kept");

    record->element = element;
    record->muted = integerAttribute(element, "Mute") != 0;
    record->soloed = integerAttribute(element, "Solo") != 0;
    record->muteGain = record->muted ? 1.0f : 0.0f;
    if (!record->module) {
        record->type = nullptr;
        return record;
    }
    kxDSP& module = *record->module;
    record->element.children.clear();
    record->voices = dynamic_cast<N4VoiceOwner*>(&module);
    module.setNodeName(element.attribute("id").value_or(element.attribute("Name").value_or("")));
    module.setData(stateKey, &context_.state, sizeof context_.state);
    for (const XmlElement& parameter : element.children) readParameter(module, parameter, message);
    if (stream_) module.prepare(stream_);
    greet(module);
    return record;
}

std::unique_ptr<N4Patch::Tree> N4Patch::copyTree() const {
    const Tree& old = *tree_.current();
    auto tree = std::make_unique<Tree>();
    tree->records = old.records;
    tree->entries = old.entries;
    tree->assignments = old.assignments;
    return tree;
}

int N4Patch::insertPart(int index, const XmlElement& element, std::string* message) {
    if (!element.is("N4Part")) return -1;
    const std::lock_guard lock(edit_);
    const auto record = createPart(element, message);
    auto tree = copyTree();
    index = std::clamp(index, 0, static_cast<int>(tree->entries.size()));
    for (int i = 0; i < index; ++i)
        if (i + tree->entries[i].below >= index) ++tree->entries[i].below;
    tree->records.insert(tree->records.begin() + index, record);
    tree->entries.insert(tree->entries.begin() + index, PartEntry{record.get(), 0});
    publish(std::move(tree));
    return index;
}

bool N4Patch::removePart(int index) {
    const std::lock_guard lock(edit_);
    auto tree = copyTree();
    if (index < 0 || index >= static_cast<int>(tree->entries.size())) return false;
    const int count = tree->entries[index].below + 1;
    for (int i = 0; i < index; ++i)
        if (i + tree->entries[i].below >= index) tree->entries[i].below -= count;
    tree->records.erase(tree->records.begin() + index, tree->records.begin() + index + count);
    tree->entries.erase(tree->entries.begin() + index, tree->entries.begin() + index + count);
    publish(std::move(tree));
    return true;
}

void N4Patch::publish(std::unique_ptr<Tree> tree) {
    const auto isIn = [](const Tree& other, const PartRecord* record) {
        return !record || std::any_of(other.entries.begin(), other.entries.end(),
                                      [record](const PartEntry& entry) { return entry.record == record; });
    };
    collectGarbage();
    for (const auto& record : tree_.current()->records)
        if (!isIn(*tree, record.get())) {
            if (record->module) record->module->setNodeName("");  // no path leads there any more
            if (record->voices) leaving_.push_back(record);
        }
    for (const auto& record : leaving_) tree->leaving.push_back(record.get());
    std::erase_if(tree->assignments, [&](const auto& assignment) { return !isIn(*tree, assignment->record); });
    makeRoomForFades(*tree);
    updateSolo(*tree);
    for (const PartEntry& entry : tree->entries)
        if (entry.record->runsChildren()) entry.record->module->setData(contextKey, &entry, sizeof entry);
    tree_.publish(std::move(tree));
}

void N4Patch::collectGarbage() {
    if (tree_.current()->entered) leaving_.clear();
    tree_.reclaim();
}

void N4Patch::makeRoomForFades(Tree& tree) const {
    int levels = 1;
    std::vector<std::size_t> ends;  // of the groups that an entry stands in
    for (std::size_t i = 0; i < tree.entries.size(); ++i) {
        while (!ends.empty() && ends.back() <= i) ends.pop_back();
        ends.push_back(i + tree.entries[i].below + 1);
        levels = std::max(levels, static_cast<int>(ends.size()));
    }
    tree.savedInputs.resize(static_cast<std::size_t>(levels) * channelCount * maxBlockSize_);
}

// Parameters of parts.

N4Patch::Assignment* N4Patch::findDriven(const Tree& tree, const PartRecord* record, int parameter) const {
    for (const auto& assignment : tree.assignments)
        if (assignment->driven && assignment->record == record && assignment->parameter == parameter)
            return assignment.get();
    return nullptr;
}

void N4Patch::setValue(PartRecord* record, int parameter, float value) {
    if (!record) {
        setParameter(parameter, value);
    } else if (parameter == muteIndex || parameter == soloIndex) {
        (parameter == muteIndex ? record->muted : record->soloed) = value >= 0.5f;
        soloChanged_ = true;
        if (record->module) record->module->report(kxObserver::ParameterSet, parameter, value);
    } else if (record->module) {
        record->module->setParameter(parameter, value);
    }
}

float N4Patch::partParameterValue(int part, int index) const {
    const TreeReader tree(tree_);
    if (part < 0 || part >= static_cast<int>(tree->entries.size())) return 0;
    const PartRecord& record = *tree->entries[part].record;
    if (index == muteIndex) return record.muted ? 1 : 0;
    if (index == soloIndex) return record.soloed ? 1 : 0;
    if (const Assignment* driven = findDriven(*tree, &record, index)) return driven->setValue;
    return record.module ? record.module->getParameter(index) : 0;
}

void N4Patch::setPartParameter(int part, int index, float value) {
    const TreeReader tree(tree_);
    if (part < 0 || part >= static_cast<int>(tree->entries.size()) || !std::isfinite(value)) return;
    PartRecord* const record = tree->entries[part].record;
    if (Assignment* driven = findDriven(*tree, record, index))
        driven->setValue = value;
    else
        setValue(record, index, value);
}

void N4Patch::setChildParameter(IDSPInterface* child, int index, float value) {
    const TreeReader tree(tree_);
    for (int i = 0; i < static_cast<int>(tree->entries.size()); ++i)
        if (static_cast<IDSPInterface*>(tree->entries[i].record->module) == child && child)
            return setPartParameter(i, index, value);
    kxDSP::setChildParameter(child, index, value);
}

void N4Patch::applyAssignments(int source, float value) {
    const TreeReader tree(tree_);
    for (const auto& assignment : tree->assignments) {
        if (assignment->source != source || !assignment->active || assignment->parameter == -1) continue;
        assignment->sourceValue = value;
        setValue(assignment->record, assignment->parameter, assignment->target(value));
    }
}

void N4Patch::driveAssignments(int source, bool driven) {
    const TreeReader tree(tree_);
    for (const auto& assignment : tree->assignments) {
        if (assignment->source != source || assignment->parameter == -1 || assignment->driven == driven) continue;
        PartRecord* const record = assignment->record;
        if (driven) {
            assignment->setValue = record && record->module ? record->module->getParameter(assignment->parameter)
                                                            : getParameter(assignment->parameter);
            assignment->driven = true;
        } else {
            assignment->driven = false;
            setValue(record, assignment->parameter, assignment->setValue);
        }
    }
}

// XML.

bool N4Patch::read(const XmlElement& patch, std::string* message) {
    if (!patch.is("N4Patch")) {
        addMessage(message, "<" + patch.name + "> isn't a patch");
        return false;
    }
    const std::lock_guard lock(edit_);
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
    auto assignment = std::make_shared<Assignment>();
    assignment->source = integerAttribute(element, "Source");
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
    const auto valueOf = [&](kxDSP& node, const PartRecord* record) {
        return [&node, record, &tree, this](int index) {
            const Assignment* driven = findDriven(*tree, record, index);
            return driven ? static_cast<float>(driven->setValue) : node.getParameter(index);
        };
    };
    XmlElement patch{.name = "N4Patch"};
    patch.setAttribute("id", nodeName());
    if (!title_.empty()) patch.addChild("Name", title_);
    if (!system_.name.empty()) patch.children.push_back(system_);
    writeParameters(self, patch, valueOf(self, nullptr));
    for (const PartEntry& entry : tree->entries) {
        const PartRecord& record = *entry.record;
        XmlElement& part = patch.children.emplace_back(record.element);
        part.setAttribute("Mute", record.muted ? "1" : "0");
        part.setAttribute("Solo", record.soloed ? "1" : "0");
        part.setAttribute("Children", std::to_string(entry.below));
        if (record.module) writeParameters(*record.module, part, valueOf(*record.module, &record));
    }
    for (const auto& assignment : tree->assignments) {
        XmlElement& element = patch.addChild("N4Assign");
        element.setAttribute("Source", std::to_string(assignment->source));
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

// Data.

bool N4Patch::setData(int key, const void* bytes, int length) {
    if (key >= PatchParameter::FirstText && key < PatchParameter::FirstText + static_cast<int>(std::size(texts_))) {
        if (key == PatchParameter::Mod1Data) return context_.lfo[0].setStepData(bytes, length);
        if (key == PatchParameter::Mod2Data) return context_.lfo[1].setStepData(bytes, length);
        texts_[key - PatchParameter::FirstText].assign(static_cast<const char*>(bytes), std::max(length, 0));
        return true;
    }
    if (key != fourCharCode("N4sr") && key != fourCharCode("N4sd") && key != fourCharCode("nwgr")) return false;
    const TreeReader tree(tree_);
    bool taken = false;
    for (const PartEntry& entry : tree->entries)
        if (entry.record->module) taken |= entry.record->module->setData(key, bytes, length);
    return taken;
}

const void* N4Patch::getData(int key, int& length) {
    const TreeReader tree(tree_);
    const auto answer = [&length](const void* data, std::size_t size) {
        length = static_cast<int>(size);
        return size ? data : nullptr;
    };
    if (key == patchKey) return answer(&context_, sizeof(void*));
    if (key == soloKey) return answer(&anySolo_, 1);
    if (key == PatchParameter::Mod1Data) return context_.lfo[0].stepData(length);
    if (key == PatchParameter::Mod2Data) return context_.lfo[1].stepData(length);
    if (key >= PatchParameter::FirstText && key < PatchParameter::FirstText + static_cast<int>(std::size(texts_))) {
        const std::string& text = texts_[key - PatchParameter::FirstText];
        return answer(text.data(), text.size());
    }
    if (key == fourCharCode("N4ls") || key == fourCharCode("N4ms")) {
        FileRecord* first = nullptr;
        FileRecord** last = &first;
        for (const PartEntry& entry : tree->entries)
            if (entry.record->module) last = appendFileRecords(last, *entry.record->module, key);
        return answer(first, first ? sizeof(FileRecord) : 0);
    }
    if (key == fourCharCode("ltcy")) {
        latency_ = 0;
        for (const PartEntry& entry : tree->entries) {
            int partLength = 0;
            const void* frames = entry.record->module ? entry.record->module->getData(key, partLength) : nullptr;
            if (frames && partLength == sizeof latency_) latency_ += *static_cast<const std::int32_t*>(frames);
        }
        return answer(&latency_, sizeof latency_);
    }
    if (key == fourCharCode("mgrv"))  // the first master groove part keeps it under key 10
        for (const PartEntry& entry : tree->entries)
            if (entry.record->module && entry.record->type->name == "KillerMasterGroove")
                return entry.record->module->getData(10, length);
    length = 0;
    return nullptr;
}

// Stream.

bool N4Patch::prepare(kxStreamInfo* stream) {
    kxDSP::prepare(stream);
    const std::lock_guard lock(edit_);
    if (stream) {
        maxBlockSize_ = stream->maxBlockSize();
        fadeStep_ = std::min(32 / stream->sampleRate(), 1.0f / static_cast<float>(maxBlockSize_));
        for (ModulatorParams& lfo : context_.lfo) lfo.prepare(stream, stream->sampleRate() / 32);
        makeRoomForFades(*tree_.current());
    }
    for (const PartEntry& entry : tree_.current()->entries)
        if (kxDSP* const module = entry.record->module) {
            module->prepare(stream);
            greet(*module);
        }
    return true;
}

template <typename Visit>
void N4Patch::forEachRunningPart(const Tree& tree, Visit visit) {
    for (const PartEntry& entry : tree.entries)
        if (entry.record->module && entry.record->bypassState.load(std::memory_order_acquire) == PartRecord::Running)
            visit(*entry.record->module);
}

void N4Patch::tempoChanged(int flags, double jump) {
    const TreeReader tree(tree_);
    for (ModulatorParams& lfo : context_.lfo) lfo.tempoChanged();
    forEachRunningPart(*tree, [&](kxDSP& part) { part.tempoChanged(flags, jump); });
}

MidiEvent N4Patch::pitchEvent() {
    const auto step = [this](int index) { return patchParameters[index].type->realValue(getParameter(index)); };
    MidiEvent event;
    event.status = MidiEvent::PitchState;
    event.data1 = static_cast<std::uint8_t>(step(PatchParameter::BendRangeUp));
    event.data2 = static_cast<std::uint8_t>(step(PatchParameter::BendRangeDown));
    event.pitch = bend_;
    event.finePitch =
        12 * step(PatchParameter::Octave) + step(PatchParameter::Semitones) + 0.01f * step(PatchParameter::Cents);
    return event;
}

void N4Patch::greet(kxDSP& part) {
    part.setData(stateKey, &context_.state, sizeof context_.state);
    if (stream_)
        part.tempoChanged(
            Transport::Jumped | Transport::Tempo | Transport::Meter | (stream_->playing() ? Transport::Started : 0), 0);
    MidiEvent event = pitchEvent();
    part.midiIn(event);
}

// Rendering.

void N4Patch::updateState(const Tree& tree) {
    const auto value = [this](int index) { return getParameter(index); };
    const auto step = [this](int index) { return patchParameters[index].type->stepOf(getParameter(index)); };
    PatchState& state = context_.state;
    for (int i = 0; i < 6; ++i) {
        if (state.knobs[i] == value(PatchParameter::Knob1 + i)) continue;
        state.knobs[i] = value(PatchParameter::Knob1 + i);
        state.knobStamp = state.knobStamp + 1;
    }
    state.keyswitch = step(PatchParameter::Keyswitch) - 1;
    state.sendsOn = value(PatchParameter::SendsOn);
    state.outputOn = value(PatchParameter::OutputOn);
    state.mainGain = value(PatchParameter::Level) * value(PatchParameter::Level);
    state.panOffset = value(PatchParameter::Pan) - 0.5f;
    state.monoOverride = step(PatchParameter::Mono);
    state.glideOverride = step(PatchParameter::GlideMode);
    state.glideTimeScale = 2 * value(PatchParameter::GlideTime);
    for (int i = 0; i < 2 * ModMatrix::fieldCount; ++i)
        ModMatrix::setField(state.rows[i / ModMatrix::fieldCount], i % ModMatrix::fieldCount,
                            value(PatchParameter::ModSource1 + i), step(PatchParameter::ModSource1 + i));

    MidiEvent pitch = pitchEvent();
    forEachRunningPart(tree, [&](kxDSP& part) {
        part.setData(stateKey, &state, sizeof state);
        part.midiIn(pitch);
    });
}

// Solo silences the players that neither are soloed nor contain or stand in something that is.
void N4Patch::updateSolo(const Tree& tree) {
    const auto& entries = tree.entries;
    const auto soloed = [](const PartEntry& entry) { return static_cast<bool>(entry.record->soloed); };
    const bool any = std::any_of(entries.begin(), entries.end(), soloed);
    std::size_t soloEnd = 0;
    for (std::size_t i = 0; i < entries.size(); ++i) {
        const auto first = entries.begin() + static_cast<std::ptrdiff_t>(i);
        if (soloed(*first)) soloEnd = std::max(soloEnd, i + first->below + 1);
        const int kind = first->record->kind();
        first->record->silencedBySolo = any && kind >= MidiModule && kind <= MidiEffectModule && i >= soloEnd &&
                                        std::none_of(first, first + first->below + 1, soloed);
    }
    anySolo_ = any ? 1 : 0;
}

void N4Patch::process(float* const*, float* const* out, int frames, int& flags, int offset) {
    const TreeReader tree(tree_);
    rendering_ = tree.get();
    if (!tree->entered) {
        for (PartRecord* record : tree->leaving)
            if (record->voices) record->voices->freeAllVoices();
        tree->entered = true;
    }
    if (stateChanged_.exchange(false)) updateState(*tree);
    if (soloChanged_.exchange(false)) updateSolo(*tree);
    if (disabledNow_.exchange(false))
        forEachRunningPart(*tree, [](kxDSP& part) { part.setData(disabledKey, nullptr, 0); });
    for (ModulatorParams& lfo : context_.lfo) lfo.advance(frames);

    flags = (flags & ~widthBits) | widthFlags(stream_ ? stream_->outputChannelCount() : 2);
    forEachTopEntry(tree->entries.data(), static_cast<int>(tree->entries.size()),
                    [&](const PartEntry& entry) { renderPart(out, frames, flags, offset, entry); });
    if (context_.outputs) context_.outputs->select(0, channelWidth(flags));
    rendering_ = nullptr;
}

void N4Patch::renderPart(float* const* channels, int frames, int& flags, int offset, const PartEntry& entry) {
    PartRecord& record = *entry.record;
    if (record.bypassState.load(std::memory_order_acquire) == PartRecord::Reset && !record.bypassed) {
        if (record.module) greet(*record.module);
        record.bypassState.store(PartRecord::Running, std::memory_order_relaxed);
    }
    if (record.bypassState.load(std::memory_order_relaxed) != PartRecord::Running) return;

    const auto run = [&] {
        if (record.module) {
            if (flags & ProcessFlags::InputSilent)
                flags |= ProcessFlags::OutputSilent;
            else
                flags &= ~ProcessFlags::OutputSilent;
            record.module->process(channels, channels, frames, flags, offset);
            if (!(flags & ProcessFlags::OutputSilent)) flags &= ~ProcessFlags::InputSilent;
        }
        if (!record.runsChildren())
            forEachChild(entry, [&](const PartEntry& child) { renderPart(channels, frames, flags, offset, child); });
    };

    // How much of the input stands in for the output, at the start and at the end of the block.
    const float move = fadeStep_ * static_cast<float>(frames);
    const auto kept = [&record] { return 1 - (1 - record.bypassGain) * (1 - record.muteGain); };
    const auto approach = [move](float& gain, bool up) {
        gain = up ? std::min(1.0f, gain + move) : std::max(0.0f, gain - move);
    };
    const float from = kept();
    approach(record.bypassGain, record.bypassed);
    approach(record.muteGain, record.muted || record.silencedBySolo);
    const float to = kept();
    const std::size_t level = static_cast<std::size_t>(channelCount) * maxBlockSize_, saveAt = fadeDepth_ * level;
    // A group that has just become deeper than the tree this block began with goes without its fade.
    if ((from == 0 && to == 0) || saveAt + level > rendering_->savedInputs.size()) return run();

    const int flagsBefore = flags;
    const int count = std::max(channelWidth(flags), std::min(stream_->outputChannelCount(), channelCount));
    float* const saved = &rendering_->savedInputs[saveAt];
    for (int channel = 0; channel < count; ++channel)
        std::copy_n(channels[channel] + offset, frames, saved + channel * maxBlockSize_);
    ++fadeDepth_;
    run();
    --fadeDepth_;
    const float slope = (to - from) / static_cast<float>(frames);
    for (int channel = 0; channel < count; ++channel) {
        float* const output = channels[channel] + offset;
        const float* const input = saved + channel * maxBlockSize_;
        if (from == 1 && to == 1)
            std::copy_n(input, frames, output);
        else
            for (int i = 0; i < frames; ++i)
                output[i] += (input[i] - output[i]) * (from + slope * static_cast<float>(i + 1));
    }
    if (from == 1 && to == 1) flags = flagsBefore;
    if (record.bypassGain == 1) {
        if (record.voices) record.voices->freeAllVoices();
        record.bypassState.store(PartRecord::FadedOut, std::memory_order_release);
    }
}

float* const* N4Patch::selectOutputBuffers(int bus, int channels) {
    return context_.outputs->select(bus, channels);
}

void N4Patch::freeAllVoices() {
    const TreeReader tree(tree_);
    for (const PartEntry& entry : tree->entries)
        if (entry.record->voices) entry.record->voices->freeAllVoices();
}

// MIDI.

void N4Patch::sendMidi(const PartEntry& entry, MidiEvent& event) {
    const PartRecord& record = *entry.record;
    const bool running = record.bypassState.load(std::memory_order_acquire) == PartRecord::Running;
    // What ends a note goes through even where solo keeps new ones out, or it would sound for ever afterwards.
    if (record.module && record.takesMidi() && running && !(record.silencedBySolo && startsNote(event)))
        record.module->midiIn(event);
    if (!record.runsChildren()) forEachChild(entry, [&](const PartEntry& child) { sendMidi(child, event); });
}

bool N4Patch::midiIn(MidiEvent& event) {
    const TreeReader tree(tree_);
    const int type = event.status & 0xF0, note = event.data1 & 127, value = event.data2;
    const bool starts = startsNote(event);
    if (starts)
        heldNotes_.add(note);
    else if (endsNote(event))
        heldNotes_.remove(note);
    else if (type == MidiEvent::Controller && (note == 120 || note == 123))
        heldNotes_.clear();

    MidiEvent routed = event;
    if (starts && type == MidiEvent::NoteOn) {
        routed = {};
        routed.status = MidiEvent::NoteStart;
        routed.data1 = event.data1;
        routed.data2 = event.data2;
        routed.gain = 1;
    }
    if (type == MidiEvent::Controller) applyAssignments(note, static_cast<float>(value & 127) / 127);
    if (type == MidiEvent::PitchBend) {
        const int position = (value & 127) << 7 | note;  // 0..16383, centre 8192
        bend_ = static_cast<float>(position - 8192) / (position < 8192 ? 8192.0f : 8191.0f);
        MidiEvent pitch = pitchEvent();
        forEachRunningPart(*tree, [&](kxDSP& part) { part.midiIn(pitch); });
    } else if (!(starts && getParameter(PatchParameter::Disabled) >= 0.5f)) {
        forEachTopEntry(tree->entries.data(), static_cast<int>(tree->entries.size()),
                        [&](const PartEntry& entry) { sendMidi(entry, routed); });
    }
    // Effects that listen to MIDI know only the plain messages.
    for (const PartEntry& entry : tree->entries) {
        const PartRecord& record = *entry.record;
        if (record.kind() == EffectModule && record.bypassState.load(std::memory_order_acquire) == PartRecord::Running)
            record.module->midiIn(event);
    }
    return true;
}

void N4Patch::setParameter(int index, float value) {
    if (!std::isfinite(value)) return;
    if (index == PatchParameter::Disabled && value >= 0.5f && getParameter(index) < 0.5f) disabledNow_ = true;
    kxDSP::setParameter(index, value);
    for (int lfo = 0; lfo < 2; ++lfo) {
        const int field = index - (lfo == 0 ? PatchParameter::Mod1On : PatchParameter::Mod2On);
        if (field >= 0 && field < ModulatorParams::parameterCount) context_.lfo[lfo].setParameter(field, value);
    }
    stateChanged_ = true;
}

void N4Patch::pollObserver() {
    {
        const TreeReader tree(tree_);
        for (const PartEntry& entry : tree->entries) {
            PartRecord& record = *entry.record;
            if (record.bypassState.load(std::memory_order_acquire) == PartRecord::FadedOut) {
                if (record.module) record.module->prepare(nullptr);
                record.bypassState.store(PartRecord::Reset, std::memory_order_release);
            }
            if (!record.module) continue;
            record.module->pollObserver();
            record.module->kxDSP::pollObserver();  // for modules that only do their own work
        }
    }
    kxDSP::pollObserver();
    const std::lock_guard lock(edit_);
    collectGarbage();
}

}  // namespace Zov::N4
