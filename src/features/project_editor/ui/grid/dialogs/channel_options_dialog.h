#pragma once

#include "features/project_editor/block_operations.h"
#include "toolkit/dialogs/x_dialog.h"

/// The settings of a channel that have no column. OK writes into `options`.
class DialogChannelOptions : public XDialog {
public:
    static constexpr int IdStandard = 4372;
    static constexpr int IdIntegrator = 4231;
    static constexpr int IdMaximum = 4211;
    static constexpr int IdExponent = 3532;
    static constexpr int IdColumnName = 2759;

    explicit DialogChannelOptions(ChannelOptions& options);
};
