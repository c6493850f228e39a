#include "common/log/message_log.h"

#include "common/log/service_message.h"
#include "common/system/program_state.h"

#include <mutex>

namespace {

constexpr QChar NumberMark = u'\x01';
constexpr QChar TextMark = u'\x02';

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

void CollectMessage(const QString& text)
{
    // Only remote requests empty them, and a service may never get one.
    constexpr qsizetype MostCollected = 100'000;
    if (IsUserInterfaceThread() && CollectedMessages().size() < MostCollected)
        CollectedMessages() += text;
}

void AddMessageLogEntry(const QString& text, int number)
{
    if (number != 0)
        AddMessageLogText(NumberMark + QString::number(number) + TextMark + text + '\n');
}

NumberedText SplitNumberedText(const QString& entry)
{
    const qsizetype separator = entry.indexOf(TextMark);
    if (!entry.startsWith(NumberMark) || separator < 0)
        return {entry};
    return {entry.mid(separator + 1), entry.mid(1, separator - 1).toInt()};
}
