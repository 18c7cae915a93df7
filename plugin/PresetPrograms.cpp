#include "plugin/PresetPrograms.h"

#include <QtCore/QThread>
#include <cstring>

#include "plugin/PresetBrowser.h"

namespace {

bool copyText(const QString& text, char* buffer, int& length) {
    const QByteArray bytes = text.toUtf8();
    if (bytes.isEmpty() || length < 1) {
        length = 0;
        return false;
    }
    const int count = std::min(bytes.size(), length - 1);
    std::memcpy(buffer, bytes.constData(), count);
    buffer[count] = 0;
    if (count == bytes.size()) length = count;
    return true;
}

}  // namespace

void PresetPrograms::setProgram(int index) {
    PresetBrowser& browser = presetBrowser();
    const bool here = QThread::currentThread() == browser.thread();
    QMetaObject::invokeMethod(
        &browser, [&] { browser.loadPatchByIndex(static_cast<unsigned>(index)); },
        here ? Qt::DirectConnection : Qt::BlockingQueuedConnection);
}

int PresetPrograms::getProgram() {
    return presetBrowser().currentIndex();
}

int PresetPrograms::getProgramCount() {
    return presetBrowser().itemCount();
}

bool PresetPrograms::getProgramName(int index, char* buffer, int& length) {
    return copyText(presetBrowser().itemName(index), buffer, length);
}

bool PresetPrograms::getProgramPath(int index, char* buffer, int& length) {
    return copyText(presetBrowser().itemPath(index), buffer, length);
}
