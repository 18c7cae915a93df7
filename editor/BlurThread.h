// Softens the picture of a page that another one covers, without keeping the editor waiting.
#pragma once

#include <QtCore/QThread>
#include <QtGui/QImage>

enum class BlurOverlay { None, DarkCorners, Vignette };

// Greyed and blurred; the borders fade.
QImage blurred(QImage picture, BlurOverlay overlay);

// Deletes itself when it's done. With a parent that goes earlier the work is waited for.
class BlurThread final : public QThread {
    Q_OBJECT
public:
    BlurThread(QObject* parent, QImage picture);
    ~BlurThread() override { wait(); }

signals:
    void imageGenerated(QImage picture);

protected:
    void run() override;

private:
    const QImage picture_;
};
