#pragma once

#include <QByteArray>

#include <functional>

// Whether a channel's formula makes sense in its project. These change nothing, so an editor may call them too.

class CProject;
struct Channel;

enum class FormulaError {
    None = 0,
    WrongArgumentCount = 3,
    InvalidConstant = -1,
    InvalidConsecutiveNumber = -2,
    InvalidPolynomialNumber = -3,
    InvalidFunctionNumber = -4,
    NoPolynomialFile = -5,
    NoFunctionFile = -6,
    OwnValueInMathChannel = -7,
    StoredValueOfMathChannel = -8,
    FunctionFileNotFound = -10,
    PolynomialFileNotFound = -11,
    InvalidIdentifier = -12,
    Syntax = -13,
    InvalidString = -16,
    InvalidRegister = -17,
    InvalidUserCurve = -18,
    InvalidChannelNumber = -19,
};

struct CompiledFormula {
    QByteArray tokens; ///< empty after an error
    FormulaError error = FormulaError::None;
};

/// Compiles the channel's formula text with the project's aliases, and checks all but the argument counts.
CompiledFormula CompileFormula(const CProject& project, const Channel& channel);

/// Whether the formula compiles to something else than it says: it has characters that are skipped, or a name whose end
/// is not read, as in X1X2 and IN1D. Projects hold such formulas and are computed with them, so refuse only new ones.
bool IsMisread(const CProject& project, const Channel& channel);

/// Checks the names of a compiled formula and, given the argument count of each formula function, the calls.
FormulaError CheckFormula(const CProject& project, const Channel& channel, const QByteArray& tokens,
                          const std::function<int(int functionNumber)>& argumentsOfFunction = {});

/// The error, with the channel when there is one.
QString FormatFormulaError(FormulaError error, const Channel* channel);
/// Shows that.
void ReportFormulaError(FormulaError error, const Channel* channel);
