// The editor inside the host's window, used with the mouse.
#include <set>

#include "host/View.h"
#include "tests/zovAAXWrapper/library/product.h"

// Last, because it defines words such as None and Success.
#include <X11/Xlib.h>

namespace {

// Sends its events straight to the editor's window: other windows may lie above it.
class Mouse {
public:
    explicit Mouse(const View& view) {
        Window root, parent, *children = nullptr;
        unsigned count = 0;
        XQueryTree(display_, view.window(), &root, &parent, &children, &count);
        if (count > 0) editor_ = children[0];
        if (children) XFree(children);
    }
    ~Mouse() { XCloseDisplay(display_); }
    bool hasEditor() const { return editor_ != 0; }

    void press(int x, int y) { send(ButtonPress, x, y, 0); }
    void move(int x, int y) { send(MotionNotify, x, y, Button1Mask); }
    void release(int x, int y) { send(ButtonRelease, x, y, Button1Mask); }

private:
    void send(int type, int x, int y, unsigned state) {
        XEvent event{};
        event.xbutton.type = type;
        event.xbutton.window = editor_;
        event.xbutton.root = DefaultRootWindow(display_);
        event.xbutton.time = time_ += 20;
        event.xbutton.x = event.xbutton.x_root = x;
        event.xbutton.y = event.xbutton.y_root = y;
        event.xbutton.state = state;
        event.xbutton.same_screen = True;
        if (type == MotionNotify)
            event.xmotion.is_hint = NotifyNormal;
        else
            event.xbutton.button = Button1;
        XSendEvent(display_, editor_, False, 0, &event);
        XFlush(display_);
    }

    Display* display_ = XOpenDisplay(nullptr);
    Window editor_ = 0;
    Time time_ = 1000;
};

class ProductView : public Product {
protected:
    void SetUp() override {
        if (!std::getenv("DISPLAY")) GTEST_SKIP() << "needs a display";
        setenv("QT_QPA_PLATFORM", "xcb", 1);
        instance = start();
    }
    void wait(View& view) {
        for (int i = 0; i < 5; ++i) {
            module.handleEvents(50);
            view.idle();
            instance->idle();
        }
    }
    void click(View& view, int x, int y) {
        Mouse mouse(view);
        mouse.press(x, y);
        mouse.release(x, y);
        wait(view);
    }
    // Under the windows of other tests on this screen too.
    static void keepPicture(const View& view) {
        Display* const display = XOpenDisplay(nullptr);
        XSetWindowAttributes attributes{};
        attributes.backing_store = WhenMapped;
        XChangeWindowAttributes(display, view.window(), CWBackingStore, &attributes);
        XCloseDisplay(display);
    }
    std::unique_ptr<Instance> instance;
};

constexpr int knobX = 1041, knobY = 110;  // "Master Vol" of the page that opens first
constexpr int wavePageX = 73, wavePageY = 17, morphPageX = 25;

TEST_F(ProductView, KnobIsAutomation) {
    std::string gestures;
    instance->onGesture = [&](const std::string& id, aax::Controller::Gesture gesture, double) {
        const char letter = "tsru"[static_cast<int>(gesture)];
        if (gestures.empty() || gestures.back() != letter) gestures += (gestures.empty() ? id + " " : "") + letter;
    };
    View view(*instance);
    wait(view);
    const aax::Parameter* volume = instance->parameters().GetParameter("MasterVolume");
    const double before = volume->GetNormalizedValue();
    Mouse mouse(view);
    ASSERT_TRUE(mouse.hasEditor());
    mouse.press(knobX, knobY);
    wait(view);
    for (int i = 1; i <= 10; ++i) mouse.move(knobX, knobY - 4 * i);
    wait(view);
    mouse.release(knobX, knobY - 40);
    wait(view);
    EXPECT_FALSE(view.isClosed());
    EXPECT_EQ(gestures, "MasterVolume tsr");
    EXPECT_GT(volume->GetNormalizedValue(), before + 0.05);
}

TEST_F(ProductView, OutlivesAWindowThatIsDestroyedAtOnce) {
    for (int i = 0; i < 3; ++i) {
        View view(*instance);
        wait(view);
        EXPECT_TRUE(Mouse(view).hasEditor()) << i;
    }
}

TEST_F(ProductView, PagesResizeTheWindowAndReturnWithTheSession) {
    std::vector<Chunk> session;
    {
        View view(*instance);
        wait(view);
        EXPECT_EQ(view.width(), 1175);
        EXPECT_EQ(view.height(), 585);
        keepPicture(view);
        std::set<int> colours;
        for (int tries = 0; colours.size() <= 200 && tries < 20; ++tries) {
            wait(view);
            const View::Picture picture = view.picture();
            for (std::size_t i = 0; i < picture.rgb.size(); i += 3)
                colours.insert(picture.rgb[i] << 16 | picture.rgb[i + 1] << 8 | picture.rgb[i + 2]);
        }
        EXPECT_GT(colours.size(), 200u);
        click(view, wavePageX, wavePageY);
        EXPECT_EQ(view.height(), 403);
        session = instance->save();
        click(view, morphPageX, wavePageY);
        EXPECT_EQ(view.height(), 585);
    }
    instance = start();
    instance->restore(session);
    View view(*instance);
    wait(view);
    EXPECT_EQ(view.height(), 403);
}

}  // namespace
