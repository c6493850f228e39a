#include "drivers/opc/item_values.h"

#include "common/numbers/number_scanner.h"
#include "common/numbers/number_text.h"
#include "common/numbers/numeric.h"
#include "engine/hooks/script_kinds.h"
#include "engine/project/queues/command_queue.h"

#include <algorithm>

QString OPCItemValues::TextOf(int item) const
{
    const std::scoped_lock lock(m_mutex);
    if (item < 0 || item >= std::ssize(m_latest) || !m_latest[item].isKnown)
        return {};
    const Update::Latest& latest = m_latest[item];
    return latest.text.isNull() ? FloatToString(latest.value) : latest.text;
}

std::optional<float> NumberOfText(const QString& text)
{
    const QByteArray bytes = text.toLatin1();
    NumberScanner scanner(bytes);
    const double number = scanner.ReadDouble().value_or(0);
    if (std::abs(number) <= LargestFloat)
        return static_cast<float>(number);
    // "Infeed" and "Nancy" only begin like it.
    return !scanner.AtEnd() && QChar(scanner.Rest().front()).isLetter() ? std::optional(0.0f) : std::nullopt;
}

bool IsItemText(const QString& text)
{
    return NumberOfText(text) || std::ranges::any_of(text, [](QChar letter) { return letter.isDigit(); });
}

void StartTriggerScript(const QString& script, const std::vector<int>& channels)
{
    if (script.isEmpty() || channels.empty())
        return;
    QString numbers;
    for (const int channel : channels)
        numbers += QString::number(channel) + '\n';
    PostCommand({.code = MF_CMD_START_SCRIPT,
                 .text1 = script,
                 .text2 = numbers,
                 .value = static_cast<int>(DriverScript),
                 .askedBy = AskedBy::Program});
}
