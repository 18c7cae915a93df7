#include "plugin/InstanceAssignments.h"

#include <QtWidgets/QApplication>
#include <algorithm>
#include <cmath>

#include "plugin/QDataStreamQt43.h"
#include "plugin/Router.h"

namespace {

constexpr int maxStoredCount = 4096;
// How long controllers leave a new preset as it is: half a second.
constexpr int ticksAfterProgramChange = 10;

// The others switch notes and sound off.
bool canBeLearned(int controller) {
    return controller < 120 || controller == 122;
}

bool liftsPedal(const MidiEvent& event) {
    return isController(event, MidiController::Sustain) && event.data2 < 64;
}

}  // namespace

InstanceAssignments::InstanceAssignments(Router& router, zovPlugin::IDSPParentInterface* host)
    : router_(router), host_(host) {
    setId(zov::InterfaceId::MidiInput);
}

bool InstanceAssignments::midiInFromPort(MidiEvent& event, int port, int flag) {
    const int type = event.status & 0xF0;
    if (type == MidiEvent::ProgramChange || (flag && type == MidiEvent::Controller)) return midiIn(event);
    return (flag && handleKeyLearn(event)) || router_.midiInFromPort(event, port, flag);
}

bool InstanceAssignments::midiIn(MidiEvent& event) {
    const int type = event.status & 0xF0;
    if (type == MidiEvent::ProgramChange) {
        pendingProgram_ = event.data1;
        return true;
    }
    // What a pedal held before it came to drive a parameter has to end, too.
    return (type == MidiEvent::Controller && handleControlChange(event) && !liftsPedal(event)) ||
           handleKeyLearn(event) || router_.midiIn(event);
}

const void* InstanceAssignments::pendingData(int& length) {
    return router_.root()->pendingData(length);
}

bool InstanceAssignments::handleControlChange(const MidiEvent& event) {
    const int controller = event.data1 & 127;
    const bool pedalComesUp =
        controller == MidiController::Sustain && event.data2 <= std::exchange(pedal_, event.data2);
    if (controller == MidiController::ModWheel || controller == MidiController::Expression)
        return false;  // always the synth's own
    const RtPublished<const Table>::Reader table(table_);
    const auto& assignments = (*table)[controller];
    if (blockedTicks_ > 0) return !assignments.empty();

    const float share = static_cast<float>(event.data2) / 127;
    const RtPublished<Learn>::Reader learn(learn_);
    const CFenwrightAssignment* learned = nullptr;
    // A pedal that comes up may have held a chord while the menu was used.
    if (learn && !learn->fromKey && canBeLearned(controller) && !(pedalComesUp && learn->source < 0)) {
        int source = -1;
        if (learn->source.compare_exchange_strong(source, controller) || source == controller)
            learned = &learn->assignment;
    }
    if (learned) applyAssignment(*learned, share);
    for (const CFenwrightAssignment& assignment : assignments)
        if (!learned || !assignment.drives(learned->node, learned->parameterIndex)) applyAssignment(assignment, share);
    return learned || !assignments.empty();
}

bool InstanceAssignments::handleKeyLearn(const MidiEvent& event) {
    if ((event.status & 0xF0) != MidiEvent::NoteOn || event.data2 == 0) return false;
    const RtPublished<Learn>::Reader learn(learn_);
    int source = -1;
    if (!learn || !learn->fromKey || !learn->source.compare_exchange_strong(source, event.data1)) return false;
    const CFenwrightAssignment& target = learn->assignment;
    const ParameterRecord* record = target.node->getParameterInfo(target.parameterIndex);
    if (record && record->type) applyAssignment(target, record->type->valueFromNote(event.data1));
    return true;
}

void InstanceAssignments::applyAssignment(const CFenwrightAssignment& assignment, float share) {
    const float value = assignment.minimum + (assignment.maximum - assignment.minimum) * share;
    if (!std::isfinite(value)) return;
    const float normalised = std::clamp(value, 0.0f, 1.0f);
    if (host_ && assignment.hostIndex >= 0 && assignment.hostIndex < router_.getParameterCount(false))
        host_->setChildParameter(&router_, assignment.hostIndex, normalised);
    else
        assignment.node->setParameter(assignment.parameterIndex, normalised);
    applied_.push({assignment.node, assignment.parameterIndex});
}

void InstanceAssignments::pollObserver() {
    bindLearned();
    while (applied_.pop(lastApplied_)) {
    }
    table_.reclaim();
    learn_.reclaim();
    if (blockedTicks_ > 0) blockedTicks_ = blockedTicks_ - 1;
    // While a dialog is open, a new preset would replace the sound that is about to be saved.
    if (pendingProgram_ < 0 || QApplication::activeModalWidget()) return;
    blockedTicks_ = ticksAfterProgramChange;
    emit programChange(pendingProgram_.exchange(-1));
}

void InstanceAssignments::bindLearned() {
    const Learn* learn = learn_.current();
    if (!learn || learn->source < 0) return;
    if (!learn->fromKey) {
        const CFenwrightAssignment& learned = learn->assignment;
        auto table = std::make_unique<Table>(*table_.current());
        for (auto& assignments : *table)
            std::erase_if(assignments,
                          [&](const auto& other) { return other.drives(learned.node, learned.parameterIndex); });
        auto& assignments = (*table)[learn->source];
        assignments.insert(assignments.begin(), learned);
        table_.publish(std::move(table));
        setChanged();
    }
    learn_.publish(nullptr);
}

CFenwrightAssignment InstanceAssignments::newAssignment(zovPlugin::IDSPInterface* node, int parameter) const {
    CFenwrightAssignment assignment;
    assignment.node = node;
    assignment.parameterIndex = parameter;
    assignment.hostIndex = router_.indexOf(node, parameter);
    return assignment;
}

void InstanceAssignments::append(int controller, zovPlugin::IDSPInterface* node, int parameter) {
    auto table = std::make_unique<Table>(*table_.current());
    table->at(controller).push_back(newAssignment(node, parameter));
    table_.publish(std::move(table));
}

void InstanceAssignments::learn(zovPlugin::IDSPInterface* node, int parameter) {
    beginLearning(node, parameter, false);
}

void InstanceAssignments::learnKey(zovPlugin::IDSPInterface* node, int parameter) {
    beginLearning(node, parameter, true);
}

void InstanceAssignments::beginLearning(zovPlugin::IDSPInterface* node, int parameter, bool fromKey) {
    auto learn = std::make_unique<Learn>();
    learn->assignment = newAssignment(node, parameter);
    learn->fromKey = fromKey;
    learn_.publish(std::move(learn));
}

std::optional<InstanceAssignments::Found> InstanceAssignments::find(const zovPlugin::IDSPInterface* node,
                                                                    int parameter) const {
    const Table& table = *table_.current();
    for (std::size_t controller = 0; controller < table.size(); ++controller)
        for (const CFenwrightAssignment& assignment : table[controller])
            if (assignment.drives(node, parameter)) return Found{static_cast<int>(controller), assignment};
    return {};
}

// Calls change(assignments, position).
template <typename Change>
void InstanceAssignments::changeFirst(const zovPlugin::IDSPInterface* node, int parameter, Change change) {
    const auto found = find(node, parameter);
    if (!found) return;
    auto table = std::make_unique<Table>(*table_.current());
    auto& assignments = (*table)[found->controller];
    change(assignments,
           std::ranges::find_if(assignments, [&](const auto& each) { return each.drives(node, parameter); }));
    table_.publish(std::move(table));
    setChanged();
}

void InstanceAssignments::forget(const zovPlugin::IDSPInterface* node, int parameter) {
    changeFirst(node, parameter, [](auto& assignments, auto position) { assignments.erase(position); });
}

void InstanceAssignments::setRange(const zovPlugin::IDSPInterface* node, int parameter, float minimum, float maximum) {
    changeFirst(node, parameter, [=](auto&, auto position) {
        position->minimum = minimum;
        position->maximum = maximum;
    });
}

void InstanceAssignments::setChanged() {
    changed_ = true;
    router_.activateCompareLight();
}

QByteArray InstanceAssignments::saveAssignments() const {
    const Table& table = *table_.current();
    int count = 0;
    for (const auto& assignments : table) count += static_cast<int>(assignments.size());
    QByteArray bytes;
    QDataStreamQt43 stream(&bytes, QIODevice::WriteOnly);
    stream << count;
    for (std::size_t controller = 0; controller < table.size(); ++controller)
        for (const CFenwrightAssignment& each : table[controller])
            stream << static_cast<int>(controller)
                   << QString::fromStdString(zov::nodePath(router_.root(), dynamic_cast<const zov::Node*>(each.node)))
                   << each.parameterIndex << each.mode << each.minimum << each.maximum << each.hostIndex;
    return bytes;
}

bool InstanceAssignments::loadAssignments(const QByteArray& bytes) {
    QDataStreamQt43 stream(bytes);
    int count = -1;
    stream >> count;
    if (stream.status() != QDataStream::Ok || count < 0 || count > maxStoredCount) return false;
    auto table = std::make_unique<Table>();
    for (; count > 0; --count) {
        int controller = -1;
        QString path;
        CFenwrightAssignment each;
        stream >> controller >> path >> each.parameterIndex >> each.mode >> each.minimum >> each.maximum >>
            each.hostIndex;
        each.node = dynamic_cast<zovPlugin::IDSPInterface*>(zov::findNode(router_.root(), path.toStdString()));
        if (stream.status() != QDataStream::Ok || !each.node || controller < 0 ||
            controller >= static_cast<int>(table->size()))
            return false;
        (*table)[controller].push_back(each);
    }
    table_.publish(std::move(table));
    return true;
}
