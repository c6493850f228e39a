#include "engine/project/math/formula_check.h"

#include "common/format.h"
#include "common/formula/skipped_characters.h"
#include "common/formula/upn_tokens.h"
#include "common/numbers/number_scanner.h"
#include "common/prompts.h"
#include "common/strings/characters.h"
#include "common/texts.h"
#include "engine/project/math/prepared_formulas.h"
#include "engine/project/math/texts.h"
#include "engine/project/model/project.h"

#include <QRegularExpression>

#include <algorithm>
#include <cmath>
#include <vector>

namespace {

using enum OperandKind;

FormulaError Unless(bool accepted, FormulaError error)
{
    return accepted ? FormulaError::None : error;
}

bool IsWithin(std::optional<int> number, std::ptrdiff_t highest)
{
    return number && *number >= 1 && *number <= highest;
}

bool IsFiniteNumber(std::string_view name)
{
    NumberScanner scanner{QByteArrayView(name)};
    const std::optional<double> value = scanner.ReadDouble();
    return value && std::isfinite(*value) && scanner.AtEnd();
}

FormulaError CheckChannelVariable(const ChannelList& channels, const Channel& own, const FormulaOperand& operand)
{
    const bool isZero = operand.kind == ZeroValue || operand.kind == MathZeroValue;
    if (operand.kind == Value)
        return Unless(IsWithin(operand.number, own.number - 1), FormulaError::InvalidConsecutiveNumber);
    if (!operand.number)
        return Unless(isZero || !own.IsMath(), FormulaError::OwnValueInMathChannel);

    const Channel* named = channels.Find(*operand.number);
    if (!named)
        return FormulaError::InvalidConsecutiveNumber;
    return Unless(isZero || operand.kind == PreviousValue || !named->IsMath(), FormulaError::StoredValueOfMathChannel);
}

FormulaError CheckFormulaIdentifier(const CProject& project, const Channel& own, std::string_view name,
                                    const FormulaToken& token)
{
    const ProjectSettings& settings = project.settings;
    const std::optional<int> number = token.operand.number;
    switch (token.operand.kind) {
    case Unknown:
        if (IsAsciiDigit(name.front()) || name.front() == '.')
            return Unless(IsFiniteNumber(name), FormulaError::InvalidConstant);
        return Unless(name == "PI", FormulaError::InvalidIdentifier);
    case QuotedText:
        return Unless(name.find(UpnChar::Quote, 1) == name.size() - 1, FormulaError::InvalidString);
    case Register:
    case StoreRegister:
        return Unless(token.plainNumber && IsWithin(number, MaxRegisters), FormulaError::InvalidRegister);
    case UserCurve:
        return Unless(token.plainNumber && IsWithin(number, std::ssize(settings.userCurves)),
                      FormulaError::InvalidUserCurve);
    case Totalizer:
        return Unless(IsWithin(number, project.channels.Count()), FormulaError::InvalidConsecutiveNumber);
    case StoredValue:
    case PreviousStoredValue:
    case Value:
    case PreviousValue:
    case ZeroValue:
    case MathZeroValue:
        return CheckChannelVariable(project.channels, own, token.operand);
    case Polynomial:
        return settings.polynomialFile.isEmpty()
                   ? FormulaError::NoPolynomialFile
                   : Unless(IsWithin(number, FormulaTableSize), FormulaError::InvalidPolynomialNumber);
    case FormulaFunction:
        return settings.functionFile.isEmpty()
                   ? FormulaError::NoFunctionFile
                   : Unless(IsWithin(number, FormulaTableSize), FormulaError::InvalidFunctionNumber);
    default:
        return FormulaError::None;
    }
}

/// A range needs two channel numbers as they stand, so that it can be renumbered.
FormulaError CheckRanges(const QByteArray& tokens)
{
    static const QRegularExpression range(
        QStringLiteral("(?:^|[-;+*/^&|$])R[XM][A-Z]+;(?:([0-9]+);([0-9]+);(?=3;\\$))?"));
    for (const QRegularExpressionMatch& match : range.globalMatch(QString::fromLatin1(tokens))) {
        if (!match.hasCaptured(1))
            return FormulaError::Syntax;
        if (LeadingInt(match.capturedView(1)) == 0 || LeadingInt(match.capturedView(2)) == 0)
            return FormulaError::InvalidChannelNumber;
    }
    return FormulaError::None;
}

/// Between the parameters of a call, a comma separates. Elsewhere it can only be meant as a decimal one.
bool HasDecimalComma(const QString& formula)
{
    std::vector<bool> isCall{false};
    for (qsizetype i = 0; i < formula.size(); ++i) {
        const QChar before = i > 0 ? formula[i - 1] : QChar();
        if (formula[i] == u'(')
            isCall.push_back(before.isLetterOrNumber());
        else if (formula[i] == u')' && isCall.size() > 1)
            isCall.pop_back();
        else if (formula[i] == u',' && !isCall.back() && before.isDigit())
            return true;
    }
    return false;
}

/// Whether all that follows the letters of a name counts.
bool IsReadToItsEnd(const FormulaToken& token)
{
    static const QRegularExpression interval(QStringLiteral("^(SR|[0-9]+(MS|SR|[SMH])?)$"));
    static const QRegularExpression period(QStringLiteral("^[0-9]+_[0-9]+[IHDMY]$"));
    if (token.suffix.empty() || token.plainNumber)
        return token.operand.kind != Totalizer;
    const QString suffix = QString::fromLatin1(QByteArrayView(token.suffix));
    switch (token.operand.kind) {
    case SlidingMean:
    case Integral:
    case IntervalDifference:
    case WindowStatistics:
        return interval.match(suffix).hasMatch();
    case Totalizer:
        return period.match(suffix).hasMatch();
    default:
        return false;
    }
}

Text TextOf(FormulaError error)
{
    switch (error) {
    case FormulaError::WrongArgumentCount:
        return text::IncorrectParameterCount;
    case FormulaError::InvalidConstant:
        return text::InvalidConstant;
    case FormulaError::InvalidConsecutiveNumber:
        return text::InvalidConsecutiveNumber;
    case FormulaError::InvalidPolynomialNumber:
        return text::InvalidPolynomialNumber;
    case FormulaError::InvalidFunctionNumber:
        return text::InvalidFunctionNumber;
    case FormulaError::NoPolynomialFile:
        return text::CannotReadPolynomialFile;
    case FormulaError::NoFunctionFile:
        return text::CannotReadFunctionFile;
    case FormulaError::OwnValueInMathChannel:
        return text::OwnValueInMathChannel;
    case FormulaError::StoredValueOfMathChannel:
        return text::StoredValueOfMathChannel;
    case FormulaError::FunctionFileNotFound:
        return text::FunctionFileNotFound;
    case FormulaError::PolynomialFileNotFound:
        return text::PolynomialFileNotFound;
    case FormulaError::InvalidIdentifier:
        return text::InvalidIdentifier;
    case FormulaError::InvalidString:
        return text::InvalidStringDefinition;
    case FormulaError::InvalidRegister:
        return text::InvalidRegister;
    case FormulaError::InvalidUserCurve:
        return text::InvalidUserCurve;
    case FormulaError::InvalidChannelNumber:
        return text::InvalidChannelNumber;
    default:
        return text::SyntaxError;
    }
}

} // namespace

CompiledFormula CompileFormula(const CProject& project, const Channel& channel)
{
    const std::optional<QByteArray> tokens = PrepareUpnFormula(channel.settings.formula, project.settings.aliases);
    FormulaError error = tokens ? CheckFormula(project, channel, *tokens) : FormulaError::Syntax;
    if (error == FormulaError::None)
        error = CheckRanges(*tokens);
    return {error == FormulaError::None ? *tokens : QByteArray(), error};
}

bool IsMisread(const CProject& project, const Channel& channel)
{
    const QString& formula = channel.settings.formula;
    if (HasSkippedCharacters(formula, project.settings.aliases))
        return true;
    const QByteArray tokens = PrepareUpnFormula(formula, project.settings.aliases).value_or(QByteArray());
    for (UpnTokenizer tokenizer(tokens); !tokenizer.AtEnd();) {
        const UpnToken token = tokenizer.Next();
        if (token.operation == 0 && !IsReadToItsEnd(ClassifyFormulaToken(token.WithoutSign())))
            return true;
    }
    return false;
}

FormulaError CheckFormula(const CProject& project, const Channel& channel, const QByteArray& tokens,
                          const std::function<int(int)>& argumentsOfFunction)
{
    std::vector<FormulaOperand> functions;
    std::size_t calls = 0;
    const auto checkOperand = [&](std::string_view name) -> UpnOperandCheck {
        const FormulaToken token = ClassifyFormulaToken(name);
        const FormulaError error = CheckFormulaIdentifier(project, channel, name, token);
        if (error != FormulaError::None || !IsFunction(token.operand.kind))
            return {static_cast<int>(error), false};
        functions.push_back(token.operand);
        return {FirstUpnUserFunction + static_cast<int>(functions.size()) - 1, true};
    };
    const auto checkCall = [&](int id, int count) {
        if (id < FirstUpnUserFunction)
            return argumentsOfFunction ? UpnArity::BuiltInRule : UpnArity::Accept;
        ++calls;
        const FormulaOperand& function = functions[id - FirstUpnUserFunction];
        const bool fits = !argumentsOfFunction || (function.kind == FormulaFunction
                                                       ? count == std::max(argumentsOfFunction(*function.number), 1)
                                                       : CheckArgumentCount(function.kind, count));
        return fits ? UpnArity::Accept : UpnArity::Reject;
    };

    const auto error = static_cast<FormulaError>(ExecuteUpnTokens(tokens, checkOperand, checkCall).code);
    return error != FormulaError::None ? error : Unless(calls == functions.size(), FormulaError::Syntax);
}

QString FormatFormulaError(FormulaError error, const Channel* channel)
{
    const QString place =
        channel ? Format("%s %s %d: ", text::MathFormulaError, text::FormulaLine, channel->number) : QString();
    const bool explained = error == FormulaError::Syntax && channel && HasDecimalComma(channel->settings.formula);
    return place + LoadResourceText(TextOf(error)) +
           (explained ? " Numbers in formulas need a decimal point, as a comma separates parameters." : "");
}

void ReportFormulaError(FormulaError error, const Channel* channel)
{
    ShowMessage(text::ZelkServiceMessage, FormatFormulaError(error, channel));
}
