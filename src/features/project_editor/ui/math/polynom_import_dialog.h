#pragma once

#include "engine/project/model/tables/polynomial_import.h"
#include "toolkit/dialogs/x_dialog.h"

class DialogPolynomImport : public XDialog {
public:
    enum : int {
        IdLinesToSkip = 3689,
        IdCharactersToSkip = 3913,
        IdEndOfLine = 3692,
        IdDecimal = 3694,
        IdDelimiter = 2812,
        IdFrom = 3914,
        IdTo = 3648,
        IdFirstColumn = 3902,
    };

    /// Changes `settings` on OK.
    explicit DialogPolynomImport(PolynomialImportSettings& settings);
};
