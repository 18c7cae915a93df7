// A user at the whole instrument: a host that plays and records, the editor in its window, a mouse.
#pragma once

#include <gtest/gtest.h>

#include <QtTest/QTest>
#include <QtWidgets/QApplication>
#include <QtWidgets/QMenu>
#include <QtWidgets/QPushButton>

#include "editor/CFenwrightController.h"
#include "editor/ZelkGUI.h"
#include "host/Instance.h"
#include "host/render.h"
#include "zovAAXWrapper/ZOVAAX_Parameters.h"

extern "C" const aax::Module zelkModule;

struct Sound {
    std::vector<float> left, right;
};

class Desk final : private aax::ViewContainer {
    const Module module_{zelkModule};

public:
    explicit Desk(const std::vector<Chunk>& session = {})
        : instance(module_, *module_.variant("Zelk"), 44100), view_(module_.createView()) {
        instance.restore(session);
        instance.idle();
        view_->Attach(&instance.parameters(), this);
        view_->CreateViewContents();
        view_->CreateViewContainer();
        aax::Point size;
        view_->GetViewSize(size);
        SetViewSize(size);
        editor = dynamic_cast<ZelkGUI*>(dynamic_cast<ZOVAAX_Parameters&>(instance.parameters()).openEditor());
        wait();
    }
    ~Desk() { view_->DeleteViewContainer(); }

    Instance instance;
    ZelkGUI* editor = nullptr;
    int width = 0, height = 0;  // as the host was last told

    Router& root() { return editor->router(); }
    QString page() { return editor->controller().pageName(); }

    // One idle tick of the host.
    void tick() {
        module_.fireTimers(1);
        instance.idle();
        for (const auto& parameter : instance.parameters().parameters())
            if (parameter->updateWaits.exchange(false)) view_->ParameterUpdated(parameter->id);
        view_->TimerWakeup();
        QCoreApplication::processEvents();
    }
    void wait() {
        for (int i = 0; i < 5; ++i) tick();
    }

    Sound play(const std::vector<TimedMidi>& events, double seconds) {
        Song song;
        song.events = events;
        song.tempos = {{0, 120, 4, 4}};
        Sound sound;
        RenderOptions options;
        options.seconds = seconds;
        options.block = 441;
        options.write = [&](const float* const* channels, int frames) {
            sound.left.insert(sound.left.end(), channels[0], channels[0] + frames);
            sound.right.insert(sound.right.end(), channels[1], channels[1] + frames);
            if (sound.left.size() / 2205 > (sound.left.size() - frames) / 2205) view_->TimerWakeup();
        };
        renderSong(instance, song, options);
        return sound;
    }

    // The mouse.
    template <typename Widget = QWidget>
    Widget* find(const QString& name) {
        auto* found = editor->findChild<Widget*>(name);
        if (!found) throw std::runtime_error("no widget " + name.toStdString());
        return found;
    }
    void click(QWidget* widget) {
        QTest::mouseClick(widget, Qt::LeftButton);
        wait();
    }
    void click(const QString& name) { click(find(name)); }
    void act(const std::string& action) {  // of the synth's controller, by a button on any page
        QPushButton button;
        editor->dispatcher().connectTarget(&button, "./ZelkController/" + action, nullptr, nullptr);
        button.click();
        wait();
    }
    static void rightClick(QWidget* widget) {
        const QPoint place = widget->rect().center();
        QContextMenuEvent event(QContextMenuEvent::Mouse, place, widget->mapToGlobal(place));
        QCoreApplication::sendEvent(widget, &event);
    }
    static void move(QWidget* widget, QPoint place) {
        QMouseEvent event(QEvent::MouseMove, place, Qt::NoButton, Qt::LeftButton, {});  // QTest's holds no button
        QCoreApplication::sendEvent(widget, &event);
    }
    // The open menu's entries, and what is below them after a slash.
    static std::map<QString, QAction*> menu() {
        std::map<QString, QAction*> entries;
        if (auto* open = qobject_cast<QMenu*>(QApplication::activePopupWidget())) collect(*open, "", entries);
        return entries;
    }
    void choose(const QString& entry) {
        const auto entries = menu();
        const auto found = entries.find(entry);
        if (found == entries.end()) throw std::runtime_error("no entry " + entry.toStdString());
        found->second->trigger();
        if (QWidget* open = QApplication::activePopupWidget()) open->close();
        wait();
    }

private:
    static void collect(const QMenu& menu, const QString& path, std::map<QString, QAction*>& entries) {
        for (QAction* action : menu.actions()) {
            entries[path + action->text()] = action;
            if (action->menu()) collect(*action->menu(), path + action->text() + "/", entries);
        }
    }

    std::int32_t GetType() override { return NativeWindow; }
    void* GetPtr() override { return nullptr; }
    aax::Result SetViewSize(aax::Point size) override {
        width = static_cast<int>(size.horizontal);
        height = static_cast<int>(size.vertical);
        return aax::Success;
    }
    aax::Result GetModifiers(std::uint32_t& modifiers) override {
        modifiers = 0;
        return aax::Success;
    }
    aax::Result HandleParameterMouseDown(const std::string&, std::uint32_t) override { return aax::Success; }
    aax::Result HandleParameterMouseUp(const std::string&, std::uint32_t) override { return aax::Success; }

    std::unique_ptr<aax::AAX_CEffectGUI> view_;
};
