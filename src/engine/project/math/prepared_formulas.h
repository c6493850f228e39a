#pragma once

#include "common/formula/upn.h"
#include "engine/project/math/formula_operand.h"
#include "engine/project/math/library_functions.h"
#include "engine/project/model/tables/formula_tables.h"

#include <optional>
#include <vector>

/// A formula with its names decoded.
struct PreparedFormula {
    UpnProgram program;
    std::vector<FormulaOperand> operands; ///< one for each of `program.Names()`
    bool storesRegister = false;
};

struct PreparedFunction {
    PreparedFormula formula;
    int argumentCount = 0;
};

inline constexpr int MaxRegisters = 1000;

/// All that the formulas of a project need besides their state. Never changed once made, so any thread may use it.
struct PreparedFormulas {
    std::vector<PreparedFormula> channels; ///< by position; an empty program for none
    // By number minus one; only those that are called.
    std::vector<std::optional<PreparedFunction>> functions;
    std::vector<std::optional<std::vector<float>>> polynomials;
    LibraryFunctions libraries;
    bool usesAlarmStates = false; ///< those of the scan before
};
