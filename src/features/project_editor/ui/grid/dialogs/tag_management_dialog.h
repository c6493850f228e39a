#pragma once

#include "engine/project/model/settings/grid_columns.h"
#include "toolkit/dialogs/x_dialog.h"

/// "Get device settings". Every ending but Cancel writes into `settings`.
class DialogTagManagement : public XDialog {
public:
    static constexpr int IdTarget = 4108;
    static constexpr int IdUpdateAutomatically = 4196;
    static constexpr int IdUseLockedSetups = 4378;
    static constexpr int IdReceiveAll = 3632;
    static constexpr int IdSetAll = 3638;
    static constexpr int IdReceiveSelected = 3797;
    static constexpr int IdSetSelected = 3639;

    /// What DoModal returns for the four actions.
    enum Action {
        ReceiveAll = 100,
        SetAll,
        ReceiveSelected,
        SetSelected
    };

    explicit DialogTagManagement(TagManagement& settings);
};
