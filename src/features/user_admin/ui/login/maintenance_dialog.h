#pragma once

#include "engine/settings/program/base_config_info.h"
#include "toolkit/dialogs/x_dialog.h"

/// Lets an administrator see and change the ways in for service staff. OK saves and audits what changed.
/// User-interface thread only.
class MaintenanceDialog : public XDialog {
public:
    enum Id {
        IdName = 101,
        IdCode,
        IdPrefix,
        IdAccessCode,
        IdReveal,
    };

    MaintenanceDialog();

protected:
    bool OnValidate() override;

private:
    MaintenanceSettings m_settings;
};
