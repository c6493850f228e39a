#pragma once

#include "drivers/opc/invalid_data.h"
#include "toolkit/dialogs/x_dialog.h"

/// Edits the numbers that stand for missing values. GUI thread.
class DialogOPCDataDefinition : public XDialog {
public:
    enum : int {
        IdOverflowEnabled = 4085,
        IdOverflowValue = 4088,
        IdUnderflowEnabled = 4091,
        IdUnderflowValue = 2777,
        IdErrorEnabled = 4086,
        IdErrorValue = 4087,
        IdOutputOnOverflow = 4089,
        IdOutputOnUnderflow = 2778,
        IdOutputOnError = 4090,
        IdOutputOnNoValue = 4092,
        IdSkipInvalidOutputs = 4093,
    };

    explicit DialogOPCDataDefinition(OPCInvalidDataInfo& definitions);
};
