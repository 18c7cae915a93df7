// What the editor shows below its header, one page at a time.
#pragma once

#include <QtCore/QDataStream>
#include <QtCore/QTimeLine>
#include <QtGui/QImage>
#include <initializer_list>

#include "framework/factory.h"
#include "framework/interfaces.h"
#include "kxQtGUI/kxFrame.h"

class CFenwrightController;
class ZelkGUI;

// Lives from one switch to the next. The order: constructor, with its form; restoreState(); enter(); setRootDSP().
class Page : public kxFrame {
    Q_OBJECT
public:
    static constexpr int fullHeight = 585;

    using kxFrame::kxFrame;

    // What the page itself keeps in the session, while it isn't shown too.
    virtual void restoreState(QDataStream&) {}
    virtual void saveState(QDataStream&) {}

    // The page is shown: the window hands over what it lends and has already switched its page buttons.
    virtual void enter(ZelkGUI&) {}
    virtual int windowHeight(int /*current*/) const { return fullHeight; }

    // For controls that stand for several of the host's parameters, such as envelopes. The Dispatcher knows the others.
    virtual void highlightControl(int /*index*/, int /*colour*/) {}
    virtual int controlIndexAt(QPoint) { return -1; }  // in the page's own coordinates; -1 for none
};

class PageWithRootDSP : public Page {
    Q_OBJECT
public:
    using Page::Page;
    virtual void setRootDSP(zovPlugin::IDSPInterface* dsp) { root_ = dsp; }

protected:
    zovPlugin::IDSPInterface* root_ = nullptr;
};

// Covers the page area; the page that was there stays visible behind it, out of focus.
class FullScreenPage : public Page {
    Q_OBJECT
public:
    explicit FullScreenPage(QWidget* parent);
    int windowHeight(int current) const override { return current; }

public slots:
    void setUnalteredBackground(QImage picture);  // at once
    void setBackground(QImage picture);           // a moment later, blurred

private:
    QTimeLine fading_{1000};  // from the sharp picture to the blurred one; milliseconds
};

// Implemented by pages that switch to another one.
class SetControllerInterface {
public:
    virtual ~SetControllerInterface() = default;
    virtual void setController(CFenwrightController& controller) = 0;
};

using PageFactory = zov::CFactory1<Page, QWidget*>;  // by type name

template <typename PageClass>
void registerPage(const char* name) {
    PageFactory::instance().add(name, [](QWidget* parent) -> Page* { return new PageClass(parent); });
}

// The first widget's font, in another width or weight, for all of them; 0 keeps what it has.
void setFonts(std::initializer_list<QWidget*> widgets, int stretch, int weight = 0);
