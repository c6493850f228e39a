#include "drivers/sms_receiver/sms_poll.h"

#include "common/files/file_content.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/hex_text.h"
#include "common/time/clock.h"
#include "drivers/sms_receiver/sms_deliver_pdu.h"
#include "drivers/sms_receiver/sms_modem.h"
#include "engine/project/saving/save_manager.h"
#include "engine/settings/messages/messages.h"
#include "engine/settings/startup/program_paths.h"

namespace {

constexpr int SMSTraceCategory = 130;
/// Room for several thousand messages.
constexpr int LongestList = 1 << 20;
constexpr int LongestAnswer = 1000;
/// In digits. The line before it, which announces it, may have suffered. A report of the modem has a colon.
constexpr int ShortestMessage = 30;
constexpr double RecoveryPause = 5;
constexpr int LongestReport = 80;

/// The line that ends the answer. Behind it the modem may report a new message, its network and more.
std::optional<QByteArrayView> FinalLine(QByteArrayView received)
{
    received.truncate(received.lastIndexOf('\n') + 1);
    while (!received.trimmed().isEmpty()) {
        const QByteArrayView text = received.trimmed();
        const qsizetype start = text.lastIndexOf('\n') + 1;
        const QByteArrayView last = text.sliced(start);
        if (IsFinalSMSLine(last))
            return last;
        if (last.startsWith("+CMGL"))
            break;
        received = text.first(start);
    }
    return std::nullopt;
}

} // namespace

SMSPoll::SMSPoll(const DriverCall& call, const SMSDeviceSettings& settings)
    : SteppedPoll({.timeoutRestarts = true, .recoveryPause = RecoveryPause}), m_settings(settings),
      m_stateFile(JoinPath(GetProgramPath(ProgramPath::DeviceDataFolder), call.device.name + ".bin")),
      m_states(settings.channels.size())
{
    LoadStates();
}

SteppedPoll::Request SMSPoll::MakeRequest(const DriverCall& call, int number)
{
    // The deletion leaves what has come in since the list.
    const Request request =
        number == 0 ? Request{"AT+CMGL=4\r\n", LongestList} : Request{"AT+CMGD=0,3\r\n", LongestAnswer};
    if (IsTraceCategoryOn(SMSTraceCategory))
        TraceCategory(SMSTraceCategory, QString::fromLatin1(request.bytes), call.device.name);
    return request;
}

SteppedPoll::Reply SMSPoll::TakeReply(const DriverCall& call, int number, QByteArrayView received, ScanRecord record)
{
    const std::optional<QByteArrayView> final = FinalLine(received);
    if (!final)
        return Reply::Incomplete;
    if (IsTraceCategoryOn(SMSTraceCategory))
        TraceCategory(SMSTraceCategory, QString::fromLatin1(received), call.device.name);
    if (number == 0 && (*final != "OK" || !TakeMessages(received)))
        return call.device.retryCount < call.device.retries && !m_hasNews ? Reply::Invalid : Deliver(call, record);
    if (number == 0 && !m_taken.isEmpty())
        return Reply::Taken;
    if (number > 0 && *final == "OK") {
        m_taken.clear();
        m_doubted.clear();
    }
    return Deliver(call, record);
}

bool SMSPoll::TakeMessages(QByteArrayView list)
{
    const QByteArrayList lines = list.toByteArray().split('\n');
    bool isSound = true;
    bool isAnnounced = false;
    for (const QByteArray& line : lines) {
        const QByteArray text = line.trimmed();
        const bool isMessage = isAnnounced || (text.size() >= ShortestMessage && !text.contains(':'));
        isAnnounced = text.contains("CMGL:");
        if (isMessage && !isAnnounced)
            isSound = TakeMessage(text) && isSound;
    }
    return isSound;
}

bool SMSPoll::TakeMessage(const QByteArray& digits)
{
    if (m_taken.contains(digits))
        return true;
    const std::optional<SMSDeliverPdu> message = SMSDeliverPdu::Decode(digits);
    const bool isDoubtful = !message || digits.size() % 2 != 0;
    if (isDoubtful && !m_doubted.contains(digits)) {
        m_doubted.insert(digits);
        return false;
    }
    m_taken.insert(digits);
    if (!message) {
        WriteTrace(QString::fromLatin1(digits), "SMS unreadable");
        return true;
    }
    // A clock that runs ahead would shut out the messages after this one.
    const double ahead = std::max(message->time - GetLocalTimeSeconds(), 0.0);
    for (std::size_t i = 0; i < m_states.size(); ++i) {
        const SMSDRVChannelInfo& channel = m_settings.channels[i];
        const std::optional<float> rawValue = channel.FindValue(message->sender, message->text);
        ChannelState& state = m_states[i];
        const bool isOutdated =
            state.hasRawValue ? state.lastUtcTime > message->utcTime : state.lastTime > message->time;
        if (!rawValue || isOutdated)
            continue;
        TakeValue(channel, state,
                  {.lastTime = message->time - ahead,
                   .lastUtcTime = message->utcTime - ahead,
                   .rawValue = *rawValue,
                   .hasRawValue = true,
                   .value = {}});
        m_silentSenders.removeAll(channel.senderId);
        m_statesChanged = true;
    }
    return true;
}

void SMSPoll::TakeValue(const SMSDRVChannelInfo& channel, ChannelState& state, const ChannelState& message)
{
    const ChannelState before = std::exchange(state, message);
    float value = message.rawValue;
    if (channel.differenceMode != SMSDifferenceMode::Off) {
        const double elapsed = message.lastUtcTime - before.lastUtcTime;
        if (!before.hasRawValue)
            return;
        // The network may deliver a message twice.
        if (elapsed <= 0) {
            state = before;
            return;
        }
        const double span = channel.differenceMode == SMSDifferenceMode::PerHour ? SecondsPerHour : SecondsPerDay;
        value = static_cast<float>((message.rawValue - before.rawValue) * span / elapsed);
    }
    if (channel.x1 != channel.x2)
        value = (value - channel.x1) * (channel.y2 - channel.y1) / (channel.x2 - channel.x1) + channel.y1;
    state.value = {ValueStatus::Valid, value};
    m_hasNews = true;
}

SteppedPoll::Reply SMSPoll::Deliver(const DriverCall& call, ScanRecord record)
{
    for (int channel = 0; channel < std::ssize(m_states); ++channel)
        SetScanValue(record, channel, m_states[channel].value.status, m_states[channel].value.value);
    call.own.discardScan = !m_hasNews;
    return Reply::TakenLast;
}

void SMSPoll::ScanDone(const DriverCall& call)
{
    m_hasNews = false;
    for (ChannelState& state : m_states) {
        if (!m_settings.holdValues)
            state.value = {};
    }
    ReportSilentSenders(call);
    if (std::exchange(m_statesChanged, false))
        SaveStates();
}

bool SMSPoll::Recover(const DriverCall& call, std::stop_token)
{
    return PrepareSMSModem(call.index).has_value();
}

void SMSPoll::ReportSilentSenders(const DriverCall& call)
{
    const double earliest = GetLocalTimeSeconds() - m_settings.timeoutHours * SecondsPerHour;
    const qsizetype known = m_silentSenders.size();
    for (std::size_t i = 0; i < m_states.size(); ++i) {
        const QString& sender = m_settings.channels[i].senderId;
        if (!sender.isEmpty() && m_states[i].lastTime != 0 && m_states[i].lastTime < earliest &&
            !m_silentSenders.contains(sender))
            m_silentSenders += sender;
    }
    if (m_silentSenders.size() == known)
        return;
    QString report = "SMS Timeout: ";
    for (qsizetype i = m_silentSenders.size(); i-- > 0;)
        report += m_silentSenders[i] + ';';
    call.own.messageCode = static_cast<int>(MessageKind::DeviceReportsError);
    call.own.messageText = report.size() > LongestReport ? report.left(LongestReport) + "..." : report;
}

void SMSPoll::LoadStates()
{
    const QByteArray text = UnscrambleFromHex(ReadFileToBuffer(m_stateFile)).toLatin1();
    const QByteArrayList lines = text.split('\n');
    const std::size_t stored = static_cast<std::size_t>(std::max(LeadingInt(lines.front()), 0));
    for (std::size_t i = 0; i < std::min(stored, m_states.size()); ++i)
        ScanNumbers(lines.value(static_cast<qsizetype>(i) + 1), m_states[i].lastTime, m_states[i].rawValue);
}

void SMSPoll::SaveStates() const
{
    QString text = Format("%d,0,0\n", m_states.size());
    for (const ChannelState& state : m_states)
        text += Format("%f,%g,%d,0\n", state.lastTime, state.rawValue, state.value.status);
    TheSaveManager().SaveData(
        {.path = m_stateFile, .data = ScrambleToHex(text), .flags = {SaveFlag::Rewrite, SaveFlag::Replaceable}});
}
