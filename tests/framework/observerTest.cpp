#include "framework/observer.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <thread>
#include <tuple>
#include <vector>

#include "framework/kxDSP.h"
#include "tests/support/RealTimeGuard.h"

namespace {

const kxParameterTypePercent percent;
const ParameterRecord table[] = {{0, "A", 0, 0, "A", &percent}, {1, "B", 0, 0, "B", &percent}};

struct Module : kxDSP {
    Module() : kxDSP(nullptr, nullptr) { setParameterTable(table, 2, 2); }
};

struct Listener : kxObserver {
    void notify(kxDSP*, int kind, int index, float value, const void*, int) override {
        heard.emplace_back(kind, index, value);
    }
    std::vector<std::tuple<int, int, float>> heard;
};
using Heard = decltype(Listener::heard);

TEST(Observer, ForeignParameterReportsWaitForThePoll) {
    Module module;
    Listener listener;
    kxDSPProxy proxy(&module, &listener);
    proxy.attach();

    module.setParameter(0, 0.5f);
    EXPECT_EQ(listener.heard, (Heard{{1, 0, 0.5f}}));
    listener.heard.clear();

    std::thread([&] {
        RealTimeGuard guard;
        module.setParameter(1, 0.25f);
        module.setParameter(1, 0.75f);
        module.report(kxObserver::ParameterChanged, 0);
        module.report(kxObserver::ParameterSet, kxDSP::muteIndex, 1);
    }).join();
    EXPECT_TRUE(listener.heard.empty());
    module.pollObserver();
    EXPECT_EQ(listener.heard, (Heard{{2, 0, 0}, {1, 1, 0.75f}, {1, kxDSP::muteIndex, 1}}));
    module.pollObserver();
    EXPECT_EQ(listener.heard.size(), 3u);

    std::thread([&] { module.report(kxObserver::DataChanged, 287); }).join();
    EXPECT_EQ(listener.heard.back(), std::make_tuple(5, 287, 0.0f));
}

// As when a preset is loaded while the sound still moves by itself.
TEST(Observer, AValueSetBeforeThePollIsTheOneThatIsTold) {
    Module module;
    Listener listener;
    kxDSPProxy proxy(&module, &listener);
    proxy.attach();
    std::thread([&] { module.setParameter(0, 0.25f); }).join();
    module.setParameter(0, 0.75f);
    module.pollObserver();
    EXPECT_EQ(listener.heard.back(), std::make_tuple(1, 0, 0.75f));
}

TEST(Observer, AnObserverMayTakeValuesAtOnce) {
    struct Immediate : Listener {
        bool takesValuesOffThread() const override { return true; }
    };
    Module module;
    Immediate listener;
    kxDSPProxy proxy(&module, &listener);
    proxy.attach();
    std::thread([&] { module.setParameter(1, 0.25f); }).join();
    module.pollObserver();
    EXPECT_EQ(listener.heard, (Heard{{1, 1, 0.25f}}));
}

TEST(Observer, ProxiesAndNodesMayGoInAnyOrder) {
    auto* module = new Module;
    Listener listener;
    kxDSPProxy released(module, &listener), deleted;
    released.attach();
    module->release();
    EXPECT_EQ(listener.heard, (Heard{{0, -1, 0}}));
    EXPECT_EQ(released.target(), nullptr);
    {
        Module scoped;
        deleted.setTarget(&scoped);
        deleted.attach();
        EXPECT_EQ(deleted.getParameterInfo(1), &table[1]);
        EXPECT_EQ(deleted.getParameterInfo(kxDSP::soloIndex)->label, std::string("Solo"));
    }
    EXPECT_EQ(deleted.target(), nullptr);
    EXPECT_EQ(deleted.getParameterInfo(1), nullptr);
}

TEST(Observer, AListenerMayDetachInsideAReport) {
    struct Once : Listener {
        void notify(kxDSP* node, int kind, int index, float value, const void* data, int extra) override {
            Listener::notify(node, kind, index, value, data, extra);
            proxy.detach();
        }
        kxDSPProxy proxy;
    };
    Module module;
    Once once;
    once.proxy.setTarget(&module);
    once.proxy.setListener(&once);
    once.proxy.attach();
    module.setParameter(0, 1);
    module.setParameter(0, 0);
    EXPECT_EQ(once.heard.size(), 1u);
}

// Two threads set parameters and report data while observers come and go.
TEST(ObserverThreads, AttachingWhileOthersReport) {
    struct Counter : kxObserver {
        void notify(kxDSP*, int, int, float, const void*, int) override { ++count; }
        std::atomic<int> count{0};
    };
    Module module;
    Counter lasting;
    kxDSPProxy proxy(&module, &lasting);
    proxy.attach();
    std::atomic<bool> stop{false};
    const auto work = [&](int index) {
        for (int i = 0; !stop; ++i) {
            module.setParameter(index, static_cast<float>(i % 100) / 100);
            if (i % 16 == 0) module.report(kxObserver::DataChanged, index);
        }
    };
    std::thread first(work, 0), second(work, 1);
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(500);
    while (std::chrono::steady_clock::now() < end) {
        auto passing = std::make_unique<Counter>();
        kxDSPProxy visitor(&module, passing.get());
        visitor.attach();
        module.pollObserver();
        visitor.detach();
        passing.reset();
    }
    stop = true;
    first.join();
    second.join();
    EXPECT_GT(lasting.count, 0);
    module.setParameter(0, 0.5f);
    EXPECT_EQ(module.getParameter(0), 0.5f);
}

}  // namespace
