#include "framework/log.h"

#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <iterator>

#include "framework/realtime.h"
#include "platform/os/system.h"

namespace zov {
namespace {
LoggerRegistry* installedRegistry = nullptr;
}

void ConsoleOutputStream::write(const std::string& text) {
    const std::string line = "[" + prefix_ + "] " + text + "\n";
    Os::debugOut(line.c_str());
    if (!muted_) std::fputs(line.c_str(), stderr);
}

LoggerRegistry::LoggerRegistry() {
    if (installedRegistry) streams_.swap(installedRegistry->streams_);
    delete installedRegistry;
    installedRegistry = this;
}

LoggerRegistry::~LoggerRegistry() {
    if (installedRegistry == this) installedRegistry = nullptr;
}

LoggerRegistry* LoggerRegistry::installed() {
    return installedRegistry;
}

OutputStream* LoggerRegistry::stream(int code) {
    const auto [entry, isNew] = streams_.try_emplace(code);
    if (isNew) entry->second = createStream(code);
    return entry->second.get();
}

void LoggerRegistry::renewStreams() {
    for (auto& [code, stream] : streams_) stream = createStream(code);
}

}  // namespace zov

namespace {

// Lines on their way from any number of audio threads to the one that prints them.
struct WaitingLine {
    enum State { Free, Writing, Full };
    std::atomic<int> state{Free};
    char text[1024];
};
WaitingLine waitingLines[32];
std::atomic<unsigned> nextLine{0};
std::atomic<int> debugLevel{0};

void printLine(const char* text) {
    Os::debugOut(("[N4] " + std::string(text) + "\n").c_str());
}

}  // namespace

void setDebugLevel(int mask) {
    debugLevel = mask;
}

void debugPrint(int mask, const char* format, ...) {
    if (mask != DebugMask::Always && !(mask & debugLevel.load(std::memory_order_relaxed))) return;
    char direct[sizeof WaitingLine::text];
    WaitingLine* waiting = nullptr;
    if (RenderScope::active()) {
        waiting = &waitingLines[nextLine.fetch_add(1, std::memory_order_relaxed) % std::size(waitingLines)];
        int expected = WaitingLine::Free;
        if (!waiting->state.compare_exchange_strong(expected, WaitingLine::Writing, std::memory_order_acquire)) return;
    }
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(waiting ? waiting->text : direct, sizeof direct, format, arguments);
    va_end(arguments);
    if (waiting)
        waiting->state.store(WaitingLine::Full, std::memory_order_release);
    else
        printLine(direct);
}

void flushDebugPrints() {
    // The oldest line stands where the next one would go.
    const unsigned first = nextLine.load(std::memory_order_relaxed);
    for (unsigned i = 0; i < std::size(waitingLines); ++i) {
        WaitingLine& line = waitingLines[(first + i) % std::size(waitingLines)];
        if (line.state.load(std::memory_order_acquire) != WaitingLine::Full) continue;
        printLine(line.text);
        line.state.store(WaitingLine::Free, std::memory_order_release);
    }
}
