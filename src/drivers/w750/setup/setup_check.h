#pragma once

#include "common/formula/upn.h"
#include "drivers/w750/setup/setup_image.h"

/// What a name in a formula of the controller is, for `ExecuteUpnTokens`.
UpnOperandCheck ClassifyW750FormulaName(std::string_view name);
UpnArity CheckW750FormulaFunction(int functionId, int argumentCount);

/// Prepares the formulas for the controller. False, after telling the user, when the setup cannot be saved as it is.
/// GUI thread.
bool CheckW750Setup(W750SetupImage& setup);
