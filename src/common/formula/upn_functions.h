#pragma once

// The arithmetic of the evaluator, shared by the files of this folder.

#include "common/formula/upn.h"

inline constexpr UpnValue UpnFormulaError{0, UpnStatus::FormulaError};

/// Both report a floating-point fault in the status.
UpnValue ApplyUpnOperator(char operation, UpnValue left, UpnValue right);
/// There is at least one argument.
UpnValue CallUpnFunction(int id, std::span<const UpnValue> arguments, UpnResolver& resolver);
