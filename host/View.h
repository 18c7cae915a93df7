// A window with an instance's editor in it.
#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "host/Instance.h"

struct _XDisplay;  // of Xlib, whose header defines too many words

// Lives on the user-interface thread and ends before the instance does.
class View final : private aax::ViewContainer {
public:
    explicit View(Instance& instance);  // throws a std::runtime_error when there is no display
    ~View() override;

    void idle();                               // every 50 ms
    bool isClosed() const { return closed_; }  // by the user
    int width() const { return width_; }
    int height() const { return height_; }
    unsigned long window() const { return window_; }
    void setTitle(const std::string& title);  // in ASCII

    struct Picture {
        int width, height;
        std::vector<std::uint8_t> rgb;
    };
    Picture picture();
    static constexpr std::string_view pictureBeginning = "\x89PNG";
    void writePicture(const std::filesystem::path& png);  // throws a std::runtime_error

    // The parameter for which the editor last asked for the host's automation menu. This host has none to show.
    std::string automationMenu;

private:
    std::int32_t GetType() override { return NativeWindow; }
    void* GetPtr() override;
    aax::Result SetViewSize(aax::Point size) override;
    aax::Result GetModifiers(std::uint32_t& modifiers) override;
    aax::Result HandleParameterMouseDown(const std::string& id, std::uint32_t modifiers) override;
    aax::Result HandleParameterMouseUp(const std::string& id, std::uint32_t modifiers) override;
    void readEvents();

    Instance& instance_;
    _XDisplay* display_;
    unsigned long window_ = 0;
    int width_ = 1175, height_ = 585;
    bool closed_ = false;
    std::unique_ptr<aax::AAX_CEffectGUI> content_;
};
