#pragma once

#include <optional>
#include <string_view>

/// What a name in a formula stands for.
enum class OperandKind {
    Unknown,
    QuotedText,
    Argument, ///< A, B, C ... inside a formula function

    ScanInterval,   ///< SR
    ScanCount,      ///< SC
    FirstScan,      ///< SS
    TriggeredStart, ///< DS
    Source,         ///< SOURCE
    Register,       ///< R
    UserCurve,      ///< U
    Totalizer,      ///< TR

    StoredValue,         ///< X
    PreviousStoredValue, ///< Y
    Value,               ///< M
    PreviousValue,       ///< N
    ZeroValue,           ///< Z, ZX
    MathZeroValue,       ///< ZM

    // Functions from here on.
    SlidingMean, ///< SM
    Integral,    ///< IN
    Sum,
    IntervalDifference, ///< ID
    WindowStatistics,   ///< SD
    Timer,              ///< TC
    Lethality,          ///< FV
    TimeAbove,          ///< FT
    Controller,         ///< PID
    RangeMaximum,       ///< RXMAX, RMMAX
    RangeMean,
    RangeMinimum,
    AlarmState,      ///< A
    UserColumn,      ///< UCV
    LibraryFunction, ///< DLL
    FormulaFunction, ///< F
    Polynomial,      ///< P
    StoreRegister,   ///< RS
};

constexpr bool IsFunction(OperandKind kind)
{
    return kind >= OperandKind::SlidingMean;
}

/// A name, decoded once.
struct FormulaOperand {
    OperandKind kind = OperandKind::Unknown;
    /// The number in the name. For an argument its index, for a quoted text its index among the formula texts.
    std::optional<int> number = {};
    bool ofStoredValues = false; ///< a range of X values, not of M values
    int record = -1;             ///< of a stateful function: its index in the state set
};

struct FormulaToken {
    FormulaOperand operand;
    std::string_view suffix = {}; ///< what follows the letters that give the kind, such as "10M" of "SM10M"
    bool plainNumber = false;     ///< the suffix is empty or all digits
};

/// For the formula of a channel.
FormulaToken ClassifyFormulaToken(std::string_view name);
/// For the text of a formula function, which knows its arguments and no channels.
FormulaToken ClassifyFunctionToken(std::string_view name);

/// Not for F, whose count its record gives.
bool CheckArgumentCount(OperandKind function, int count);

/// The seconds that the suffix of SM, IN, ID or SD stands for: "10M", "500MS", "5SR". "SR" alone gives 0.
double ParseFunctionInterval(std::string_view suffix, double scanInterval);
