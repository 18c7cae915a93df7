// Diagnostics: log streams by four-character code, and the engine's debug lines.
#pragma once

#include <cstddef>
#include <map>
#include <memory>
#include <string>

namespace zov {

class OutputStream {
public:
    virtual ~OutputStream() = default;
    virtual void write(const std::string& text) = 0;
};

// Writes "[prefix] text" to the debugger output and, unless muted, to standard error.
class ConsoleOutputStream : public OutputStream {
public:
    explicit ConsoleOutputStream(std::string prefix) : prefix_(std::move(prefix)) {}
    void write(const std::string& text) override;
    void setMuted(bool muted) { muted_ = muted; }

private:
    std::string prefix_;
    bool muted_ = false;
};

// One registry is installed at a time: a new one takes over the old one's streams and deletes it.
class LoggerRegistry {
public:
    LoggerRegistry();
    virtual ~LoggerRegistry();
    LoggerRegistry(const LoggerRegistry&) = delete;
    LoggerRegistry& operator=(const LoggerRegistry&) = delete;

    static LoggerRegistry* installed();
    OutputStream* stream(int code);  // made on first use; null when nobody listens
    void renewStreams();             // makes every stream known so far anew, in the way of this registry

protected:
    virtual std::unique_ptr<OutputStream> createStream(int) { return nullptr; }

private:
    std::map<int, std::unique_ptr<OutputStream>> streams_;
};

}  // namespace zov

// Streams that the user has switched on: the setting "log/" + code holds their prefix.
class CFenwrightLoggerRegistry : public zov::LoggerRegistry {
protected:
    std::unique_ptr<zov::OutputStream> createStream(int code) override;
};

namespace DebugMask {
enum : int { Always = 0, Objects = 1, PatchState = 4, Content = 32, Sequencers = 128 };
}
void setDebugLevel(int mask);

// Prints "[N4] text" when the mask is 0 or shares a bit with the level. Inside a RenderScope the line waits until
// flushDebugPrints() is called on another thread; when too many wait, it is dropped.
void debugPrint(int mask, const char* format, ...) __attribute__((format(printf, 2, 3)));
void flushDebugPrints();
