#include "editor/learnMenu.h"

#include <QtWidgets/QMenu>

#include "plugin/InstanceAssignments.h"

bool fillLearnMenu(QMenu& menu, InstanceAssignments& assignments, zovPlugin::IDSPInterface* dsp, int parameterIndex) {
    const ParameterRecord* record = dsp->getParameterInfo(parameterIndex);
    if (!record || !record->label || record->style == 1 || record->style == 3) return false;
    menu.addAction(record->label)->setEnabled(false);
    menu.addSeparator();

    const auto found = assignments.find(dsp, parameterIndex);
    const auto add = [&](const QString& text, auto work) {
        QAction* entry = menu.addAction(text);
        QObject::connect(entry, &QAction::triggered, &assignments, work);
        return entry;
    };
    // The range that it has by then, changed by the function.
    const auto addRange = [&](const QString& text, auto change) {
        add(text, [=, &assignments] {
            if (const auto now = assignments.find(dsp, parameterIndex)) {
                const auto [minimum, maximum] = change(now->assignment.minimum, now->assignment.maximum);
                assignments.setRange(dsp, parameterIndex, minimum, maximum);
            }
        })->setEnabled(found.has_value());
    };
    const auto value = [=] { return dsp->getParameter(parameterIndex); };

    add("Learn MIDI CC", [=, &assignments] { assignments.learn(dsp, parameterIndex); });
    add("Forget MIDI CC" + (found ? " " + QString::number(found->controller) : QString()), [=, &assignments] {
        assignments.forget(dsp, parameterIndex);
    })->setEnabled(found.has_value());
    addRange("Set Min", [=](float, float maximum) { return std::pair(value(), maximum); });
    addRange("Set Max", [=](float minimum, float) { return std::pair(minimum, value()); });
    addRange("Invert Range", [](float minimum, float maximum) { return std::pair(maximum, minimum); });
    return true;
}
