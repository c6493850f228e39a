#include "drivers/w750/setup/setup_check.h"

#include "common/format.h"
#include "common/formula/skipped_characters.h"
#include "common/log/service_message.h"
#include "common/numbers/number_scanner.h"
#include "drivers/kit/ui/texts.h"
#include "drivers/w750/setup/texts.h"
#include "engine/project/math/texts.h"

#include <cmath>

namespace {

struct FormulaFunction {
    static constexpr int SD = 1000;
    static constexpr int BCD = 1001;
};

struct FormulaFault {
    static constexpr int NoNumber = -1;
    static constexpr int OutOfRange = -2;
    static constexpr int UnknownName = -12;
};

constexpr UpnOperandCheck Value{};

/// The highest number behind a letter; 0 for a letter that names nothing.
int HighestNumber(char letter)
{
    switch (letter) {
    case 'A':
        return 100; // math channels
    case 'M':
        return 500; // markers
    case 'X':
        return 256; // input channels
    default:
        return 0;
    }
}

bool IsDigit(char character)
{
    return character >= '0' && character <= '9';
}

UpnOperandCheck CheckNumber(std::string_view text)
{
    NumberScanner scanner(QByteArrayView(text.data(), static_cast<qsizetype>(text.size())));
    const std::optional<double> number = scanner.ReadDouble();
    const bool isNumber = number && scanner.AtEnd() && std::isfinite(*number);
    return isNumber ? Value : UpnOperandCheck{FormulaFault::NoNumber};
}

UpnOperandCheck CheckNumberedName(std::string_view digits, int highest)
{
    const bool isNumber = !digits.empty() && std::ranges::all_of(digits, IsDigit);
    const int number = isNumber ? LeadingInt(QByteArrayView(digits.data(), static_cast<qsizetype>(digits.size()))) : 0;
    return number >= 1 && number <= highest ? Value : UpnOperandCheck{FormulaFault::OutOfRange};
}

/// False when the controller could not compute it, or has no room for it.
bool PrepareFormula(W750SetupMath& channel)
{
    const QString formula = channel.Formula().toUpper();
    const std::optional<QByteArray> prepared = PrepareUpnFormula(formula);
    if (!prepared || HasSkippedCharacters(formula) ||
        ExecuteUpnTokens(*prepared, ClassifyW750FormulaName, CheckW750FormulaFunction).code != UpnCheckResult::Passed)
        return false;
    const QByteArray text = ToCodePage(formula);
    const QByteArray formulas = text + '\n' + *prepared;
    if (text.size() > W750SetupMath::FormulaLength || formulas.size() >= W750SetupMath::FormulaFieldSize)
        return false;
    channel.formulas = formulas;
    channel.on = static_cast<std::uint8_t>(text.size() + 1);
    return true;
}

} // namespace

UpnOperandCheck ClassifyW750FormulaName(std::string_view name)
{
    if (name.starts_with("SD"))
        return {FormulaFunction::SD, true};
    if (name.starts_with("BCD"))
        return {FormulaFunction::BCD, true};
    if (name.empty())
        return {FormulaFault::UnknownName};
    if (const int highest = HighestNumber(name.front()); highest > 0)
        return CheckNumberedName(name.substr(1), highest);
    return IsDigit(name.front()) || name.front() == '.' ? CheckNumber(name)
                                                        : UpnOperandCheck{FormulaFault::UnknownName};
}

UpnArity CheckW750FormulaFunction(int functionId, int argumentCount)
{
    if (functionId == FormulaFunction::SD)
        return argumentCount == 6 ? UpnArity::Accept : UpnArity::Reject;
    if (functionId == FormulaFunction::BCD)
        return argumentCount == 1 ? UpnArity::Accept : UpnArity::Reject;
    return UpnArity::BuiltInRule;
}

bool CheckW750Setup(W750SetupImage& setup)
{
    for (std::size_t i = 0; i < setup.channels.size(); ++i) {
        const W750SetupChannel& channel = setup.channels[i];
        if (channel.scaled && channel.spanMin == channel.spanMax) {
            ServiceMessageText(Format(text::InputErrorInLine, i + 1));
            return false;
        }
    }
    for (std::size_t i = 0; i < setup.mathChannels.size(); ++i) {
        W750SetupMath& channel = setup.mathChannels[i];
        if (channel.on != 0 && !PrepareFormula(channel)) {
            ServiceMessageText(Format("%d: %s %s", i + 1, text::MathFormulaError, channel.Formula().toUpper()));
            return false;
        }
    }
    return true;
}
