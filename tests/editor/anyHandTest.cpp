// Somebody who does anything, anywhere, while the engine plays.
#include <QtGui/QContextMenuEvent>
#include <QtGui/QWheelEvent>
#include <algorithm>
#include <atomic>
#include <map>
#include <random>
#include <sstream>
#include <thread>

#include "synth/dataKeys.h"
#include "synth/shapers/Shaper.h"
#include "tests/editor/EditorFixture.h"
#include "tests/editor/User.h"

using namespace Zov::Spectral;

namespace {

class AnyHand {
public:
    int any(std::size_t count) { return static_cast<int>(random_() % std::max<std::size_t>(count, 1)); }

    void act(QWidget* editor) {
        constexpr Qt::KeyboardModifier keys[] = {Qt::NoModifier, Qt::NoModifier, Qt::ShiftModifier, Qt::ControlModifier,
                                                 Qt::AltModifier};
        user.held = keys[any(std::size(keys))];
        QWidget* popup = QApplication::activePopupWidget();
        if (popup && any(4) == 0) popup->close();
        if (held_ == Qt::NoButton || !widget_) choose(popup ? popup : editor);
        const QPoint place(any(widget_->width()), any(widget_->height()));
        switch (any(9)) {
            case 0:
            case 1:
            case 2:
                held_ = any(6) ? Qt::LeftButton : Qt::RightButton;
                mouse(QEvent::MouseButtonPress, place, held_);
                if (held_ == Qt::RightButton && widget_) {
                    QContextMenuEvent menu(QContextMenuEvent::Mouse, place, widget_->mapToGlobal(place), user.held);
                    QApplication::sendEvent(widget_, &menu);
                }
                break;
            case 3:
            case 4: mouse(QEvent::MouseMove, place, Qt::NoButton); break;
            case 5: {
                QWheelEvent wheel(place, widget_->mapToGlobal(place), {}, {0, any(2) ? 120 : -120}, held_, user.held,
                                  Qt::NoScrollPhase, false);
                QApplication::sendEvent(widget_, &wheel);
                break;
            }
            case 6: mouse(QEvent::MouseButtonDblClick, place, held_ = Qt::LeftButton); break;
            default: letGo();
        }
    }

    void letGo() {
        const Qt::MouseButton button = std::exchange(held_, Qt::NoButton);
        if (button != Qt::NoButton && widget_) mouse(QEvent::MouseButtonRelease, {1, 1}, button);
    }

private:
    void choose(QWidget* window) {
        std::vector<QWidget*> visible{window};
        for (QWidget* widget : window->findChildren<QWidget*>())
            if (widget->isVisible()) visible.push_back(widget);
        widget_ = visible[any(visible.size())];
    }
    void mouse(QEvent::Type type, QPoint place, Qt::MouseButton button) {
        QMouseEvent event(type, place, widget_->mapToGlobal(place), button, held_, user.held);
        QApplication::sendEvent(widget_, &event);
    }

    std::mt19937 random_{1};
    QPointer<QWidget> widget_;
    Qt::MouseButton held_ = Qt::NoButton;
};

}  // namespace

TEST_F(EditorTest, SurvivesAnyHandAndEndsWhatItBegan) {
    seatUser();
    std::atomic<bool> stop = false;
    std::thread audio([&] {
        std::vector<float> left(441), right(441);
        float* const channels[] = {left.data(), right.data()};
        for (int i = 0; !stop; ++i) {
            MidiEvent note = midiMessage(i % 20 < 10 ? MidiEvent::NoteOn : MidiEvent::NoteOff, 48 + i % 10, 100);
            dynamic_cast<zovPlugin::IMIDIInterface*>(root)->midiIn(note);
            int flags = 0;
            root->process(channels, channels, 441, flags, 0);
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
    });

    AnyHand hand;
    std::vector<char> session;
    for (int i = 0; i < 2500; ++i) {
        hand.act(editor);
        if (i % 10 == 0) tick();
        if (i % 50 == 0) QApplication::processEvents();
        if (i % 70 == 0) {
            const std::string name = allShapers()[hand.any(allShapers().size())]->name;
            root->setData(ZelkRootData::SetShaper + hand.any(ZelkGUI::moduleCount), name.c_str(),
                          static_cast<int>(name.size()) + 1);
        }
        if (i % 200 == 0)
            press(std::array{"EasyPageButton", "MainPageButton", "WavePageButton", "SetupPageButton"}[hand.any(4)]);
        if (i % 500 == 100) session = plugin->getChunk(fourCharCode("chnk"));
        if (i % 500 == 400) plugin->setChunk(fourCharCode("chnk"), session.data(), static_cast<int>(session.size()));
    }
    hand.letGo();
    while (QWidget* popup = QApplication::activePopupWidget()) popup->close();
    press("EasyPageButton");  // what a page has begun ends with it
    press("MainPageButton");
    stop = true;
    audio.join();

    std::map<int, int> open;  // touches by parameter
    std::istringstream log(host.log.take());
    for (std::string word; log >> word;)
        if (int index; (word == "touch" || word == "release") && log >> index) open[index] += word == "touch" ? 1 : -1;
    EXPECT_GT(open.size(), 10u);
    for (const auto& [index, count] : open) EXPECT_EQ(count, 0) << index;
}
