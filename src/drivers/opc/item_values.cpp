#include "drivers/opc/item_values.h"

#include "common/numbers/number_text.h"
#include "engine/hooks/script_kinds.h"
#include "engine/project/queues/command_queue.h"

QString OPCItemValues::TextOf(int item) const
{
    const std::scoped_lock lock(m_mutex);
    if (item < 0 || item >= std::ssize(m_latest) || !m_latest[item].isKnown)
        return {};
    const Update::Latest& latest = m_latest[item];
    return latest.text.isNull() ? FloatToString(latest.value) : latest.text;
}

void StartTriggerScript(const QString& script, const std::vector<int>& channels)
{
    if (script.isEmpty() || channels.empty())
        return;
    QString numbers;
    for (const int channel : channels)
        numbers += QString::number(channel) + '\n';
    PostCommand(
        {.code = MF_CMD_START_SCRIPT, .text1 = script, .text2 = numbers, .value = static_cast<int>(DriverScript)});
}
