#include "features/alarms/sms/sms_chains.h"

#include "common/numbers/number_scanner.h"
#include "common/time/clock.h"
#include "engine/acquisition/alarms/alarm_action_queue.h"
#include "features/alarms/sms/sms_transfer.h"

#include <algorithm>

namespace {

constexpr int CodeStep = 9;
constexpr double DefaultWaitSeconds = 1800;
constexpr int LongestCountryCode = 3;
constexpr int ShortestNationalNumber = 6;
/// Keeps a chain's steps apart from the entries of alarms in the queue.
constexpr int NoChannel = -1;

double WaitSeconds(const QString& entry)
{
    const QString minutes = entry.section(';', 1, 1).trimmed();
    return minutes.isEmpty() ? DefaultWaitSeconds : SecondsPerMinute * LeadingDouble(QStringView(minutes));
}

QString SignificantDigits(const QString& number)
{
    QString digits;
    for (const QChar character : number) {
        if (character.isDigit() && (character != '0' || !digits.isEmpty()))
            digits += character;
    }
    return digits;
}

/// The network reports a sender with the country code, which the entry may lack.
bool IsSameNumber(const QString& entry, const QString& sender)
{
    const auto [shorter, longer] = std::minmax({SignificantDigits(entry.section(';', 0, 0)), SignificantDigits(sender)},
                                               [](const QString& a, const QString& b) { return a.size() < b.size(); });
    const int prefix = shorter.size() >= ShortestNationalNumber ? LongestCountryCode : 0;
    return !shorter.isEmpty() && longer.endsWith(shorter) && longer.size() - shorter.size() <= prefix;
}

} // namespace

void SmsChains::Begin(AlarmActionInfo& action)
{
    if (action.outputIndex != 0)
        return;
    action.option = 0;
    if (!FindNextSmsNumber(action, 0))
        return;
    action.option = std::max<int>(m_smsCodeCounter, 1);
    m_smsCodeCounter += CodeStep;
    m_numbersByCode[action.option] = action.smsNumbers;
}

void SmsChains::DropEndedCode(AlarmActionInfo& action) const
{
    if (!m_numbersByCode.contains(action.option))
        action.option = 0;
}

bool SmsChains::IsOver(const AlarmActionInfo& action) const
{
    return action.outputIndex > 0 && !m_numbersByCode.contains(action.option);
}

void SmsChains::QueueNextNumber(AlarmActionInfo action, bool failed)
{
    const std::optional<int> next = FindNextSmsNumber(action, action.outputIndex);
    if (action.option == 0 || !next) {
        m_numbersByCode.erase(action.option);
        return;
    }
    action.outputIndex = *next;
    action.sendState = 0;
    action.workValue |= failed;
    const double wait = action.workValue != 0 ? 0 : WaitSeconds(action.smsNumbers.at(*next));
    m_smsPendingChains.push_back({std::move(action), GetPerformanceSeconds() + wait});
}

void SmsChains::ReleaseSteps(double time)
{
    const auto isDue = [time](const PendingStep& step) { return time >= step.dueTime; };
    for (const PendingStep& step : m_smsPendingChains) {
        if (isDue(step))
            TheAlarmActionQueue().Add(step.action, {NoChannel, step.action.outputIndex, step.action.option});
    }
    std::erase_if(m_smsPendingChains, isDue);
}

std::vector<SmsFollowUp> SmsChains::PendingSteps() const
{
    std::vector<SmsFollowUp> steps;
    for (const PendingStep& step : m_smsPendingChains)
        steps.push_back({step.action, std::max(step.dueTime - GetPerformanceSeconds(), 0.0)});
    return steps;
}

void SmsChains::Resume(const std::vector<SmsFollowUp>& steps)
{
    m_smsPendingChains.clear();
    m_numbersByCode.clear();
    for (const auto& [action, wait] : steps) {
        m_numbersByCode[action.option] = action.smsNumbers;
        m_smsCodeCounter = std::max<int>(m_smsCodeCounter, action.option + CodeStep);
        m_smsPendingChains.push_back({action, GetPerformanceSeconds() + wait});
    }
}

void SmsChains::Acknowledge(const QString& sender, const QString& text)
{
    const int code = LeadingInt(QStringView(text));
    const auto chain = m_numbersByCode.find(code);
    const auto isSender = [&](const QString& entry) { return IsSameNumber(entry, sender); };
    if (chain == m_numbersByCode.end() || std::ranges::none_of(chain->second, isSender))
        return;
    m_numbersByCode.erase(chain);
    std::erase_if(m_smsPendingChains, [code](const PendingStep& step) { return step.action.option == code; });
}
