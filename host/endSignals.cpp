#include "host/endSignals.h"

#include <atomic>
#include <csignal>

namespace {

std::atomic<bool> asked = false;

}  // namespace

void catchEndSignals() {
    struct sigaction action {};
    action.sa_handler = [](int) { asked = true; };
    action.sa_flags = SA_RESETHAND | SA_RESTART;
    for (const int signal : {SIGINT, SIGTERM}) sigaction(signal, &action, nullptr);
}

bool askedToEnd() {
    return asked;
}
