// Any bytes as stored assignments: what is accepted must be written and read again alike, what isn't changes nothing.
#include <cstdlib>

#include "tests/plugin/StandIn.h"

extern "C" int LLVMFuzzerTestOneInput(const unsigned char* data, std::size_t size) {
    static standIn::Plugin plugin(nullptr);
    InstanceAssignments& table = *plugin.assignments();
    const QByteArray before = table.saveAssignments();
    const bool accepted = table.loadAssignments({reinterpret_cast<const char*>(data), static_cast<int>(size)});
    const QByteArray after = table.saveAssignments();
    if (!accepted && after != before) std::abort();
    if (!table.loadAssignments(after) || table.saveAssignments() != after) std::abort();
    for (int controller = 0; controller < 128; ++controller) {
        MidiEvent event = midiMessage(0xB0, controller, 100);
        table.midiIn(event);
    }
    plugin.root->log.take();
    return 0;
}
