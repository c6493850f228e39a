#include "features/alarms/sms/sms_transfer.h"

#include "common/log/log.h"
#include "common/strings/characters.h"
#include "common/time/clock.h"
#include "engine/project/model/settings/alarm_action.h"
#include "platform/code_page.h"

void SmsTransfer::RestartStepTime()
{
    m_stepStart = GetPerformanceSeconds();
}

double SmsTransfer::SecondsInStep() const
{
    return GetPerformanceSeconds() - m_stepStart;
}

bool SmsTransfer::IsTryDue() const
{
    return GetPerformanceSeconds() >= m_nextTry;
}

std::optional<SmsOutcome> SmsTransfer::FailTry(SmsOutcome failure)
{
    if (++m_failedTries >= m_settings.retries) {
        WriteTrace("SMS failed");
        return failure;
    }
    WriteTrace("SMS Next try");
    m_nextTry = GetPerformanceSeconds() + m_settings.waitSeconds;
    return std::nullopt;
}

QByteArray SmsEntryNumber(const QString& entry)
{
    return ToCodePage(BlankControlChars(entry.section(';', 0, 0)).remove('"').remove('/').trimmed());
}

std::optional<int> FindNextSmsNumber(const AlarmActionInfo& action, int index)
{
    while (++index < SmsNumberCount) {
        if (!action.smsNumbers.at(index).isEmpty())
            return index;
    }
    return std::nullopt;
}
