#include "host/endSignals.h"

#include <atomic>
#include <csignal>
#include <initializer_list>

namespace {

std::atomic<bool> asked = false;

}  // namespace

void catchEndSignals() {
    struct sigaction action {};
    action.sa_handler = [](int) { asked = true; };
    action.sa_flags = SA_RESETHAND | SA_RESTART;
    for (const int signal : {SIGINT, SIGTERM}) sigaction(signal, &action, nullptr);

    // A terminal that closes may send its own twice, and nohup has it ignored.
    struct sigaction before {};
    sigaction(SIGHUP, nullptr, &before);
    action.sa_flags = SA_RESTART;
    if (before.sa_handler != SIG_IGN) sigaction(SIGHUP, &action, nullptr);
}

bool askedToEnd() {
    return asked;
}
