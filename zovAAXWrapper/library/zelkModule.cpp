// What the plug-in library exports.
#include "editor/registerEditor.h"
#include "platform/os/desktop.h"
#include "plugin/ZelkPlugin.h"
#include "zovAAXWrapper/describe.h"

namespace {

// The host's first call.
aax::Result describe(aax::Collection& collection) {
    registerPlugin();
    registerEditor();
    return describeEffects(collection);
}

void fireTimers(int times) {
    Os::setTimersByHand(true);
    Os::fireTimers(times);
}

}  // namespace

extern "C" __attribute__((visibility("default"))) const aax::Module zelkModule{&describe, &Os::pumpEvents, &fireTimers};
