#include "engine/project/math/formula_operand.h"

#include "common/formula/upn_tokens.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/characters.h"
#include "common/time/time_value.h"

#include <algorithm>

namespace {

using enum OperandKind;

/// What may follow the letters of a name.
enum class Suffix {
    None,
    Any,
    NoLetter,
    Digit,
    DigitOrNone
};

struct NameRule {
    std::string_view letters;
    OperandKind kind;
    Suffix suffix;
};

constexpr NameRule NameRules[] = {
    {"SR", ScanInterval, Suffix::None},
    {"SC", ScanCount, Suffix::None},
    {"SS", FirstScan, Suffix::None},
    {"DS", TriggeredStart, Suffix::None},
    {"SOURCE", Source, Suffix::None},
    {"SM", SlidingMean, Suffix::Any},
    {"IN", Integral, Suffix::NoLetter},
    {"SUM", Sum, Suffix::Any},
    {"UCV", UserColumn, Suffix::Any},
    {"RS", StoreRegister, Suffix::Any},
    {"ID", IntervalDifference, Suffix::Any},
    {"SD", WindowStatistics, Suffix::Any},
    {"DLL", LibraryFunction, Suffix::Any},
    {"TC", Timer, Suffix::Any},
    {"FV", Lethality, Suffix::Any},
    {"FT", TimeAbove, Suffix::Any},
    {"RXMAX", RangeMaximum, Suffix::None},
    {"RMMAX", RangeMaximum, Suffix::None},
    {"RXMEAN", RangeMean, Suffix::None},
    {"RMMEAN", RangeMean, Suffix::None},
    {"RXMIN", RangeMinimum, Suffix::None},
    {"RMMIN", RangeMinimum, Suffix::None},
    {"PID", Controller, Suffix::Any},
    {"TR", Totalizer, Suffix::Any},
    {"A", AlarmState, Suffix::None},
    {"F", FormulaFunction, Suffix::Digit},
    {"P", Polynomial, Suffix::Digit},
    {"R", Register, Suffix::Digit},
    {"U", UserCurve, Suffix::Digit},
    {"X", StoredValue, Suffix::DigitOrNone},
    {"Y", PreviousStoredValue, Suffix::DigitOrNone},
    {"M", Value, Suffix::DigitOrNone},
    {"N", PreviousValue, Suffix::DigitOrNone},
    {"ZX", ZeroValue, Suffix::DigitOrNone},
    {"ZM", MathZeroValue, Suffix::DigitOrNone},
    {"Z", ZeroValue, Suffix::DigitOrNone},
};

bool StartsWithDigit(std::string_view text)
{
    return !text.empty() && IsAsciiDigit(text.front());
}

bool Allows(Suffix rule, std::string_view suffix)
{
    switch (rule) {
    case Suffix::None:
        return suffix.empty();
    case Suffix::NoLetter:
        return suffix.empty() || !IsAsciiLetter(suffix.front());
    case Suffix::Digit:
        return StartsWithDigit(suffix);
    case Suffix::DigitOrNone:
        return suffix.empty() || StartsWithDigit(suffix);
    case Suffix::Any:
        break;
    }
    return true;
}

} // namespace

FormulaToken ClassifyFormulaToken(std::string_view name)
{
    if (name.starts_with(UpnChar::Quote))
        return {{QuotedText}};
    for (const NameRule& rule : NameRules) {
        if (!name.starts_with(rule.letters) || !Allows(rule.suffix, name.substr(rule.letters.size())))
            continue;
        FormulaToken token{{.kind = rule.kind, .ofStoredValues = name.starts_with("RX")},
                           name.substr(rule.letters.size())};
        if (StartsWithDigit(token.suffix))
            token.operand.number = LeadingInt(QByteArrayView(token.suffix));
        token.plainNumber = std::ranges::all_of(token.suffix, [](char character) { return IsAsciiDigit(character); });
        return token;
    }
    return {};
}

FormulaToken ClassifyFunctionToken(std::string_view name)
{
    switch (const FormulaToken token = ClassifyFormulaToken(name); token.operand.kind) {
    case QuotedText:
    case ScanInterval:
    case ScanCount:
    case FirstScan:
    case TriggeredStart:
    case Source:
    case LibraryFunction:
    case FormulaFunction:
        return token;
    default:
        return {{Argument, name.front() - 'A'}};
    }
}

bool CheckArgumentCount(OperandKind function, int count)
{
    const auto between = [count](int least, int most) { return count >= least && count <= most; };
    switch (function) {
    case Integral:
    case UserColumn:
        return between(1, 2);
    case Sum:
    case IntervalDifference:
    case AlarmState:
        return between(1, 3);
    case WindowStatistics:
        return between(2, 3);
    case LibraryFunction:
        return count >= 2;
    case Timer:
        return count == 3;
    case Lethality:
    case TimeAbove:
        return between(3, 4) || count == 7;
    case RangeMaximum:
    case RangeMean:
    case RangeMinimum:
        return count == 2;
    case Controller:
        return between(5, 10);
    default:
        return count == 1;
    }
}

double ParseFunctionInterval(std::string_view suffix, double scanInterval)
{
    constexpr double DefaultSeconds = 1800;
    constexpr double MillisecondsPerSecond = 1000;
    if (suffix.empty())
        return DefaultSeconds;
    NumberScanner scanner{QByteArrayView(suffix)};
    const auto amount = static_cast<double>(scanner.ReadInteger().value_or(0));
    if (scanner.Skip("MS"))
        return amount / MillisecondsPerSecond;
    if (scanner.Skip("SR"))
        return amount * scanInterval;
    if (scanner.Skip('M'))
        return amount * SecondsPerMinute;
    return scanner.Skip('H') ? amount * SecondsPerHour : amount;
}
