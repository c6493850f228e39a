#include "common/log/message_log.h"

#include <mutex>

namespace {

struct MessageLogState {
    std::mutex mutex;
    bool on = false;
    QStringList entries;
};

MessageLogState& State()
{
    static MessageLogState state;
    return state;
}

} // namespace

void SetMessageLogging(bool on)
{
    const std::scoped_lock lock(State().mutex);
    State().on = on;
}

void ClearMessageLog()
{
    const std::scoped_lock lock(State().mutex);
    State().entries.clear();
}

QStringList GetMessageLog()
{
    const std::scoped_lock lock(State().mutex);
    return State().entries;
}

void AddMessageLogText(const QString& text)
{
    const std::scoped_lock lock(State().mutex);
    if (State().on)
        State().entries.append(text);
}

void AddMessageLogEntry(const QString& text, int number)
{
    if (number != 0)
        AddMessageLogText('\x01' + QString::number(number) + '\x02' + text + '\n');
}
