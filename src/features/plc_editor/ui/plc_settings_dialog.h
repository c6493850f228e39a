#pragma once

#include "toolkit/dialogs/x_dialog.h"

/// The grid of a program, and the name and the steps of a module.
class DialogPLCESettings : public XDialog {
public:
    DialogPLCESettings(int gridX, int gridY, const QString& moduleName, const QString& moduleSteps);

    int gridX;
    int gridY;
    QString moduleName;
    QString moduleSteps;
};
