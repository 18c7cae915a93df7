// The whole editor: how fast it opens, and what it costs while a chord sounds and everything moves.
#include <time.h>

#include <QtCore/QElapsedTimer>
#include <QtCore/QEventLoop>
#include <QtCore/QTimer>
#include <QtWidgets/QPushButton>
#include <atomic>
#include <thread>

#include "benchmarks/bench.h"
#include "editor/ZelkGUI.h"
#include "editor/registerEditor.h"
#include "framework/MidiEvent.h"
#include "plugin/ZelkInitObject.h"
#include "plugin/ZelkPlugin.h"
#include "synth/Morph.h"
#include "synth/dataKeys.h"
#include "tests/plugin/StandIn.h"

namespace {

using namespace Zov::Spectral;

// A sound of ten modules, and a chord that another thread plays in real time.
class Chord {
public:
    explicit Chord(Router& router) : router_(router) {
        const char* const modules[] = {"Odd/Even", "Moving Filter", "Phaser", "Blur",           "Gain",
                                       "Clip",     "Enhancer",      "Tail",   "Lowpass Filter", "Stereo"};
        for (int slot = 0; slot < slotCount; ++slot)
            router.setData(ZelkRootData::SetShaper + slot, modules[slot], int(std::strlen(modules[slot]) + 1));
        for (const MorphPoint point : {MorphPoint{0.1f, 0.1f}, {0.4f, 0.9f}, {0.9f, 0.2f}})
            router.setData(ZelkRootData::AppendPoint, &point, sizeof point);
        router.root()->setParameter(AutoMorphOn, 1);
        player_ = std::thread([this] { play(); });
    }
    ~Chord() {
        stops_ = true;
        player_.join();
    }

private:
    void play() {
        for (const int note : {48, 55, 60, 64, 67}) {
            MidiEvent event;
            event.status = 0x90;
            event.data1 = static_cast<std::uint8_t>(note);
            event.data2 = 100;
            router_.midiIn(event);
        }
        std::vector<float> left(441), right(441);
        float* const channels[] = {left.data(), right.data()};
        auto next = std::chrono::steady_clock::now();
        while (!stops_) {
            int flags = 0;
            router_.process(channels, channels, 441, flags, 0);
            std::this_thread::sleep_until(next += std::chrono::milliseconds(10));
        }
    }

    Router& router_;
    std::atomic<bool> stops_ = false;
    std::thread player_;
};

double cpuSeconds() {  // of this thread
    timespec time;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return double(time.tv_sec) + 1e-9 * double(time.tv_nsec);
}

const Benchmark benchmark("editor", [] {
    qputenv("QT_QPA_PLATFORM", "offscreen");
    registerPlugin();
    registerEditor();
    const std::unique_ptr<zovPlugin::CInitObject> init(
        zovPlugin::InitObjectFactory::instance().create("ZOVInitObject"));
    standIn::Host host;
    const std::unique_ptr<zovPlugin::CPlugin> plugin(
        zovPlugin::PluginFactory::instance().create("ZOVPluginInstance", &host));
    plugin->queryInterface(zov::InterfaceId::DspRoot);  // made when first asked for
    Router& router = *dynamic_cast<CFenwrightPlugin&>(*plugin).router();
    router.setStreamInfo(dynamic_cast<kxStreamInfo*>(plugin->queryInterface(zov::InterfaceId::StreamInfo)));

    double start = cpuSeconds();
    auto& editor = dynamic_cast<ZelkGUI&>(*plugin->queryInterface(zov::InterfaceId::Editor));
    editor.reparent(nullptr, 0, 0);
    editor.show();
    editor.grab();
    show("editor opens for the first time", (cpuSeconds() - start) * 1000, "ms", atMost(300));

    const Chord chord(router);
    for (const char* page : {"MainPageButton", "WavePageButton", "EasyPageButton"}) {
        start = cpuSeconds();
        editor.findChild<QPushButton*>(page)->click();
        editor.grab();
        const std::string name = std::string(page, std::strlen(page) - 6);
        show(name + " opens", (cpuSeconds() - start) * 1000, "ms", atMost(100));

        QElapsedTimer clock;
        clock.start();
        start = cpuSeconds();
        for (int tick = 0; tick < 80; ++tick) {
            plugin->idle();
            editor.idle();
            QEventLoop loop;
            const auto rest = std::max<qint64>(50 * (tick + 1) - clock.elapsed(), 0);
            QTimer::singleShot(static_cast<int>(rest), Qt::PreciseTimer, &loop, &QEventLoop::quit);
            loop.exec();
            host.log.take();
        }
        show(name + " while a chord sounds", (cpuSeconds() - start) / (double(clock.elapsed()) / 1000) * 100,
             "% of a core", atMost(5));
    }
});

}  // namespace
