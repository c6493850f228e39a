#include "features/plc_editor/operand_syntax.h"

#include "common/numbers/number_scanner.h"
#include "common/numbers/number_text.h"

#include <algorithm>
#include <span>

namespace {

constexpr int HighestStep = 255;

struct NumberedOperand {
    const char* prefix;
    int highest;
};

constexpr NumberedOperand Sources[] = {{"M", 256}, {"U", 256},  {"I", 256}, {"P", 256},
                                       {"E", 256}, {"AI", 256}, {"DI", 256}};
constexpr NumberedOperand Destinations[] = {{"MBO", 100}, {"M", 500}, {"DO", 256}, {"AO", 256}};
constexpr NumberedOperand FurtherSources[] = {{"ERR", 256}, {"RP", 256}, {"AP", 256},
                                              {"F", 256},   {"CP", 256}, {"SA", 256}};

/// What begins with a prefix is never a constant. Text behind the number does not count.
bool IsOperand(QStringView text, std::span<const NumberedOperand> operands)
{
    for (const auto& [prefix, highest] : operands) {
        if (!text.startsWith(QLatin1String(prefix)))
            continue;
        const QByteArray number = text.sliced(static_cast<qsizetype>(qstrlen(prefix))).toLatin1();
        const std::int64_t value = NumberScanner(number).ReadInteger().value_or(0);
        return value >= 1 && value <= highest;
    }
    bool isNumber = false;
    ParseFloatValue(text, &isNumber);
    return isNumber;
}

} // namespace

bool IsSourceOperand(QStringView text)
{
    return text == u"ERR" || text == u"SA" || text == u"STEP" || IsOperand(text, Sources);
}

bool IsDestinationOperand(QStringView text)
{
    return text == u"STEP" || IsOperand(text, Destinations);
}

bool IsChangedSource(QStringView text)
{
    return IsSourceOperand(text) || IsOperand(text, FurtherSources);
}

bool IsChangedDestination(QStringView text)
{
    return IsDestinationOperand(text) || text.startsWith('V');
}

bool IsStepList(QStringView text)
{
    const auto isRange = [](QStringView entry) {
        const qsizetype hyphen = entry.indexOf('-');
        const QStringView first = hyphen < 0 ? entry : entry.first(hyphen);
        const QStringView last = entry.sliced(hyphen + 1);
        return !first.isEmpty() && !last.isEmpty() && IsNumberInRange(first, 0, HighestStep) &&
               IsNumberInRange(last, first.toInt(), HighestStep);
    };
    const QString list = text.toString().remove(' ');
    return list.isEmpty() || std::ranges::all_of(list.split(','), isRange);
}
