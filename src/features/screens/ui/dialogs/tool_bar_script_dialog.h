#pragma once

#include "toolkit/dialogs/x_dialog.h"

struct UserToolbarSettings;

/// The scripts and pictures of the user's toolbar.
class DialogCTScript : public XDialog {
public:
    /// OK writes into `settings`.
    explicit DialogCTScript(UserToolbarSettings& settings);
};
