#include "features/alarms/sms/sms_control.h"

#include "common/log/guarded.h"
#include "common/system/program_state.h"
#include "common/time/clock.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/hooks/notification_status.h"
#include "engine/settings/program/settings.h"
#include "features/alarms/sms/gsm_transfer.h"
#include "features/alarms/sms/line_transfer.h"

namespace {

constexpr double ReadingIntervalSeconds = 60;
/// The `sendState` of the one action that has the modem.
constexpr int HoldsModem = 1;

bool UsesGsmModem(const SmsSettings& settings)
{
    return settings.connectionType != SmsConnectionType::ServiceCentre;
}

std::optional<int> FindModemLine(const std::vector<TAPILineInfo>& lines, const QString& name)
{
    for (const TAPILineInfo& line : lines) {
        if (line.name == name)
            return line.deviceId;
    }
    return std::nullopt;
}

} // namespace

bool SMSControl::Init(bool showErrors)
{
    return UsesGsmModem(Settings()->sms) || TapiInitialize(showErrors);
}

void SMSControl::Shutdown()
{
    if (TheEngine().GetProjectCount() == 0)
        TheNotificationStatus().sms = SmsState::Idle;
}

std::optional<SmsOutcome> SMSControl::HandleAlarmAction(AlarmActionInfo& action, int)
{
    if (action.sendState != HoldsModem) {
        if (m_chains.IsOver(action))
            return SmsOutcome{.isNeeded = false};
        // A reply may make the SMS that wait needless.
        if (m_transfer || m_reading || (ReceivesReplies() && IsReadingDue()))
            return std::nullopt;
    }
    const std::optional<SmsOutcome> outcome = Guarded(
        "SMSControl::HandleAlarmAction", [&] { return Advance(action); }, SmsOutcome{});
    if (!outcome)
        return std::nullopt;
    m_transfer.reset();
    const bool failed = outcome->result != ActionLogStatus::Sent;
    TheNotificationStatus().sms = failed ? SmsState::Failed : SmsState::Sent;
    m_chains.QueueNextNumber(action, failed);
    return outcome;
}

std::optional<SmsOutcome> SMSControl::Advance(AlarmActionInfo& action)
{
    if (!m_transfer) {
        m_transfer = BeginTransfer(action);
        action.sendState = HoldsModem;
    }
    m_chains.DropEndedCode(action);
    return m_transfer ? m_transfer->Advance(action) : SmsOutcome{};
}

std::unique_ptr<SmsTransfer> SMSControl::BeginTransfer(AlarmActionInfo& action)
{
    const SmsSettings settings = Settings()->sms;
    if (UsesGsmModem(settings)) {
        m_chains.Begin(action);
        return std::make_unique<GsmTransfer>(settings);
    }
    // One on USB may have come since the project started.
    const auto lines = TapiInitialize(false);
    return lines ? std::make_unique<LineTransfer>(settings, FindModemLine(*lines, settings.modem)) : nullptr;
}

/// A service reads the replies to its own chains. Its companion would take them away from it.
bool SMSControl::ReceivesReplies()
{
    const auto settings = Settings();
    return IsNormalMode() && settings->sms.active && UsesGsmModem(settings->sms);
}

bool SMSControl::IsReadingDue() const
{
    return !m_lastReading || GetPerformanceSeconds() - *m_lastReading > ReadingIntervalSeconds;
}

bool SMSControl::Poll()
{
    m_chains.ReleaseSteps(GetPerformanceSeconds());
    const bool receives = ReceivesReplies();
    bool ended = false;
    if (m_reading) {
        ended = m_reading->Advance(m_chains);
    } else if (receives && !m_transfer && IsReadingDue()) {
        ended = !m_reading.emplace().Begin(Settings()->sms);
    }
    if (ended) {
        m_reading.reset();
        m_lastReading = GetPerformanceSeconds();
    }
    return receives || m_reading || m_chains.HasPendingSteps();
}
