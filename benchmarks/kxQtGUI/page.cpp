// A page as large as the editor's largest: 170 controls on a picture.
#include <memory>

#include "benchmarks/bench.h"
#include "kxQtGUI/kxApplication.h"
#include "kxQtGUI/kxFader.h"
#include "kxQtGUI/kxPixmapCache.h"
#include "kxQtGUI/kxPoti.h"
#include "resources/Resources.h"
#include "tests/kxQtGUI/skins.h"

namespace {

std::unique_ptr<kxFrame> makePage() {
    auto page = std::make_unique<kxFrame>();
    page->resize(1175, 534);
    applySkin(*page, {{"renderData", "pixmapAnimation[QString]=png/MainPage.png;"}});
    for (int i = 0; i < 170; ++i) {
        const QPoint place(i % 17 * 65, i / 17 * 50);
        if (i % 2) {
            auto* knob = new kxPoti(page.get());
            knob->setGeometry(QRect(place, QSize(43, 41)));
            applySkin(*knob, i % 4 == 1 ? softDial : smallDial);
        } else {
            auto* control = new kxFader(page.get());
            control->setGeometry(QRect(place, QSize(49, 15)));
            control->setFaderMode(kxMeter::AnimatedFader);
            applySkin(*control, i % 4 ? fader : panFader);
        }
    }
    page->show();
    return page;
}

const Benchmark benchmark("widgets", [] {
    qputenv("QT_QPA_PLATFORM", "offscreen");
    int count = 1;
    char name[] = "bench";
    char* arguments[] = {name, nullptr};
    kxApplication application(count, arguments);
    registerResources();
    loadFonts();

    const double first = secondsPerCall([] {
        kxPixmapCache::instance().clear();
        makePage()->grab();
    });
    show("page opens for the first time", first * 1000, "ms", atMost(100));
    show("page opens again", secondsPerCall([] { makePage()->grab(); }) * 1000, "ms", atMost(100));

    const auto page = makePage();
    kxApplication::processEvents();
    const double whole = secondsPerCall([&] {
        for (auto* control : page->findChildren<kxFrame*>()) control->redraw();
        page->grab();
    });
    show("page is drawn anew", whole * 1000, "ms", atMost(16));
    auto* knob = page->findChild<kxPoti*>();
    double value = 0;
    const double one = secondsPerCall([&] {
        knob->setValue(value = value < 1 ? value + 0.01 : 0);
        knob->repaint();
    });
    show("one knob moves", one * 1000, "ms", atMost(0.2));
});

}  // namespace
