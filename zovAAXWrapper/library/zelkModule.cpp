// What the plug-in library exports.
#include "editor/registerEditor.h"
#include "platform/os/desktop.h"
#include "plugin/ZelkPlugin.h"
#include "zovAAXWrapper/describe.h"

namespace {

// While the library is loaded, before any call of the host.
[[maybe_unused]] const bool registered = [] {
    registerPlugin();
    registerEditor();
    return true;
}();

void fireTimers(int times) {
    Os::setTimersByHand(true);
    Os::fireTimers(times);
}

}  // namespace

extern "C" __attribute__((visibility("default")))
const aax::Module zelkModule{&describeEffects, &Os::pumpEvents, &fireTimers};
