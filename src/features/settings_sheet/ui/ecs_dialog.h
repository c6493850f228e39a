#pragma once

#include "toolkit/dialogs/x_dialog.h"

struct EcsSettings;

/// The settings of the external control server; OK writes into `settings`.
class DialogECS : public XDialog {
public:
    explicit DialogECS(EcsSettings& settings, QWidget* parent = nullptr);
};
