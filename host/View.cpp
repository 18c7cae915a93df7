#include "host/View.h"

#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <png.h>

#include <stdexcept>

#include "host/NewFile.h"
#undef Success  // X11's; ours is the same number

namespace {

constexpr std::uint32_t controlKey = 8, altKey = 2;  // in the modifiers word

}  // namespace

View::View(Instance& instance) : instance_(instance), display_(XOpenDisplay(nullptr)) {
    if (!display_) throw std::runtime_error("There is no display to show the editor on.");
    window_ = XCreateSimpleWindow(display_, DefaultRootWindow(display_), 0, 0, width_, height_, 0, 0, 0);
    XStoreName(display_, window_, instance.module().names.empty() ? "" : instance.module().names[0].c_str());
    Atom closing = XInternAtom(display_, "WM_DELETE_WINDOW", False);
    XSetWMProtocols(display_, window_, &closing, 1);
    SetViewSize({static_cast<float>(height_), static_cast<float>(width_)});
    XMapWindow(display_, window_);
    XSync(display_, False);  // the plug-in looks for the window over a connection of its own

    content_.reset(instance.module().createView());
    content_->Attach(&instance.parameters(), this);
    content_->CreateViewContents();
    content_->CreateViewContainer();
    instance.module().handleEvents(50);
    if (aax::Point size; content_->GetViewSize(size) == aax::Success) SetViewSize(size);
}

View::~View() {
    content_->DeleteViewContainer();
    content_.reset();
    XDestroyWindow(display_, window_);
    XCloseDisplay(display_);
}

void View::idle() {
    readEvents();
    for (const auto& parameter : instance_.parameters().parameters())
        if (parameter->updateWaits.exchange(false)) content_->ParameterUpdated(parameter->id);
    content_->TimerWakeup();
}

void View::readEvents() {
    while (XPending(display_) > 0) {
        XEvent event;
        XNextEvent(display_, &event);
        // The editor's window sends messages too, at every click.
        closed_ |=
            event.type == ClientMessage && event.xclient.message_type == XInternAtom(display_, "WM_PROTOCOLS", False);
    }
}

void* View::GetPtr() {
    return reinterpret_cast<void*>(window_);
}

aax::Result View::SetViewSize(aax::Point size) {
    width_ = static_cast<int>(size.horizontal);
    height_ = static_cast<int>(size.vertical);
    XSizeHints hints{};
    hints.flags = PMinSize | PMaxSize;
    hints.min_width = hints.max_width = width_;
    hints.min_height = hints.max_height = height_;
    XSetWMNormalHints(display_, window_, &hints);
    XResizeWindow(display_, window_, width_, height_);
    XFlush(display_);
    return aax::Success;
}

aax::Result View::GetModifiers(std::uint32_t& modifiers) {
    ::Window root, child;
    int x, y;
    unsigned mask = 0;
    XQueryPointer(display_, window_, &root, &child, &x, &y, &x, &y, &mask);
    modifiers = (mask & ControlMask ? controlKey : 0) | (mask & Mod1Mask ? altKey : 0);
    return aax::Success;
}

aax::Result View::HandleParameterMouseDown(const std::string& id, std::uint32_t modifiers) {
    if (modifiers == (controlKey | altKey)) automationMenu = id;
    return aax::Success;
}

aax::Result View::HandleParameterMouseUp(const std::string&, std::uint32_t) {
    return aax::Success;
}

void View::setTitle(const std::string& title) {
    XStoreName(display_, window_, title.c_str());
    XFlush(display_);
}

View::Picture View::picture() {
    XSync(display_, False);
    Picture picture{width_, height_, {}};
    XImage* image = XGetImage(display_, window_, 0, 0, width_, height_, AllPlanes, ZPixmap);
    if (!image) throw std::runtime_error("The editor's window can't be read.");
    picture.rgb.reserve(3 * width_ * height_);
    for (int y = 0; y < height_; ++y)
        for (int x = 0; x < width_; ++x) {
            const unsigned long pixel = XGetPixel(image, x, y);
            for (int shift = 16; shift >= 0; shift -= 8)
                picture.rgb.push_back(static_cast<std::uint8_t>(pixel >> shift));
        }
    XDestroyImage(image);
    return picture;
}

void View::writePicture(const std::filesystem::path& path) {
    const Picture content = picture();
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    image.width = content.width;
    image.height = content.height;
    image.format = PNG_FORMAT_RGB;
    std::vector<char> png(PNG_IMAGE_PNG_SIZE_MAX(image));
    std::size_t length = png.size();
    if (!png_image_write_to_memory(&image, png.data(), &length, 0, content.rgb.data(), 0, nullptr))
        throw std::runtime_error("The editor's picture can't be made.");
    NewFile file(path, pictureBeginning);
    file.write(png.data(), length);
    file.keep();
}
