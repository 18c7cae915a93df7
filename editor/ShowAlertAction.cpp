#include "editor/ShowAlertAction.h"

#include <QtCore/QPointer>
#include <QtGui/QScreen>
#include <QtWidgets/QMessageBox>
#include <vector>

#include "editor/prompts.h"

namespace {
std::vector<QPointer<QMessageBox>> boxes;
}

bool ShowAlertAction::trigger() {
    emit triggerStart();
    auto* box = new QMessageBox(QMessageBox::Warning, title_, text_, QMessageBox::NoButton, nullptr,
                                Qt::Dialog | Qt::MSWindowsFixedSizeDialogHint | Qt::WindowStaysOnTopHint);
    boxes.emplace_back(box);
    Prompts::darken(*box);
    box->setAttribute(Qt::WA_DeleteOnClose);
    box->setModal(false);
    box->move(box->screen()->availableGeometry().center() - QPoint(150, 50));
    box->show();
    emit triggerEnd();
    return true;
}

void ShowAlertAction::closeAll() {
    for (const auto& box : boxes) delete box;
    boxes.clear();
}
