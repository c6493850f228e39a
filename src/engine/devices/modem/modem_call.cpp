#include "engine/devices/modem/modem_call.h"

#include "common/busy.h"
#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/log.h"
#include "common/prompts.h"
#include "engine/devices/modem/texts.h"
#include "engine/devices/ports/xcom.h"
#include "platform/clock.h"
#include "platform/file_error.h"
#include "platform/file_system.h"

#include <QDeadlineTimer>

#include <algorithm>
#include <system_error>

using namespace std::chrono_literals;

namespace {

constexpr auto CommandLimit = 3s;
constexpr auto AnswerLimit = 120s;
constexpr auto Glance = 50ms;
/// The silence around "+++" by which a modem tells it from data.
constexpr int EscapeGuardMilliseconds = 1100;

constexpr const char* ResultWords[] = {"OK", "CONNECT", "BUSY", "NO ", "ERROR", "DELAYED", "BLACKLISTED"};

bool IsResult(const QByteArray& line)
{
    return std::ranges::any_of(ResultWords, [&](const char* word) { return line.startsWith(word); });
}

CallState StateAfterDialing(const QByteArray& result)
{
    if (result.startsWith("CONNECT"))
        return CallState::Connected;
    if (result == "BUSY")
        return CallState::Busy;
    return result == "NO CARRIER" || result == "NO ANSWER" ? CallState::Disconnected : CallState::Failed;
}

/// Only digits and dial modifiers get through, so a number can never carry a command.
std::optional<QByteArray> TranslateAddress(const QString& number)
{
    const QString trimmed = number.trimmed().toUpper();
    QByteArray dialable;
    for (const QChar character : trimmed.startsWith('+') ? "00" + trimmed.sliced(1) : trimmed) {
        if (QStringView(u"0123456789*#,!@WPT").contains(character))
            dialable.append(character.toLatin1());
        else if (!QStringView(u" ()-/.").contains(character))
            return std::nullopt;
    }
    return dialable.isEmpty() ? std::nullopt : std::optional(dialable);
}

std::nullopt_t FailToInitialize(const Text& reason, bool showErrors)
{
    if (showErrors)
        ShowMessage(reason);
    WriteTrace(LoadResourceText(reason));
    return std::nullopt;
}

std::nullptr_t FailToCall(const char* traceFormat, std::errc error)
{
    WriteTrace(Format(traceFormat, error));
    return nullptr;
}

} // namespace

ModemCall::ModemCall(std::shared_ptr<platform::SerialLine> line, QByteArray dialable, CallStateCallback callback)
    : m_line(std::move(line)), m_dialable(std::move(dialable)), m_callback(std::move(callback)),
      m_thread([this](const std::stop_token& stop) { Guarded("ModemCall", [&] { Run(stop); }); })
{
}

ModemCall::~ModemCall()
{
    m_thread = {};
    m_line->Close();
}

void ModemCall::Run(const std::stop_token& stop)
{
    const CallState outcome = Dial(stop);
    m_connected = outcome == CallState::Connected;
    if (stop.stop_requested())
        return;
    Report(outcome);
    // Only a carrier that was seen can be missed: many adapters have no wire for it.
    for (bool carrierSeen = false; m_connected && !stop.stop_requested(); std::this_thread::sleep_for(Glance)) {
        const bool carrier = m_line->HasCarrier();
        if (carrierSeen && !carrier) {
            m_connected = false;
            Report(CallState::Disconnected);
        }
        carrierSeen = carrier;
    }
}

CallState ModemCall::Dial(const std::stop_token& stop)
{
    if (!Send("ATE0V1Q0\r") || AwaitResult(CommandLimit, stop) != "OK")
        return CallState::Failed;
    Report(CallState::DialTone);
    if (!Send(QByteArray("ATD" + m_dialable + '\r')))
        return CallState::Failed;
    Report(CallState::Dialing);
    Report(CallState::Proceeding);
    return StateAfterDialing(AwaitResult(AnswerLimit, stop).value_or("NO ANSWER"));
}

/// Byte by byte, because what follows the line "CONNECT" belongs to the caller.
std::optional<QByteArray> ModemCall::AwaitResult(std::chrono::milliseconds limit, const std::stop_token& stop)
{
    QByteArray line;
    for (const QDeadlineTimer deadline(limit); !deadline.hasExpired() && !stop.stop_requested();) {
        std::uint8_t byte = 0;
        const auto count = m_line->Read({&byte, 1}, Glance);
        if (!count)
            break;
        if (*count > 0)
            line.append(static_cast<char>(byte));
        if (!line.endsWith('\n'))
            continue;
        if (IsResult(line.trimmed()))
            return line.trimmed();
        line.clear();
    }
    return std::nullopt;
}

void ModemCall::Drop()
{
    m_thread = {};
    if (m_connected.exchange(false)) {
        platform::Clock().Sleep(EscapeGuardMilliseconds);
        Send("+++");
    } else {
        Send("\r"); // Any character aborts dialling.
    }
    platform::Clock().Sleep(EscapeGuardMilliseconds);
    m_line->DiscardInput();
    if (Send("ATH0\r"))
        AwaitResult(CommandLimit);
}

bool ModemCall::Send(QByteArrayView command)
{
    return m_line->Write(command, CommandLimit);
}

void ModemCall::Report(CallState state) const
{
    if (m_callback)
        m_callback(state);
}

std::optional<std::vector<TAPILineInfo>> TapiInitialize(bool showErrors)
{
    const std::vector<int> comNumbers = [] {
        const WaitCursor waitCursor;
        return platform::ModemComNumbers();
    }();
    if (!std::ranges::all_of(comNumbers, FindComPort))
        return FailToInitialize(text::CannotInitializeTelephony, showErrors);
    if (comNumbers.empty())
        return FailToInitialize(text::NoModemInstalled, showErrors);

    std::vector<TAPILineInfo> lines;
    for (int deviceId = 0; const int comNumber : comNumbers) {
        if (platform::GetFileStatus(platform::SerialDevicePath(comNumber)))
            lines.push_back({.name = Format("Modem (COM%d)", comNumber), .deviceId = deviceId});
        else
            WriteTrace(Format("STATUS -> GET DEV CAPS: %x", platform::LastErrorCode()));
        ++deviceId;
    }
    return lines;
}

std::unique_ptr<ModemCall> TapiMakeCall(int deviceId, const QString& number, CallStateCallback callback)
{
    const std::vector<int> comNumbers = platform::ModemComNumbers();
    const bool known = deviceId >= 0 && deviceId < std::ssize(comNumbers);
    const XCom* port = known ? FindComPort(comNumbers[static_cast<std::size_t>(deviceId)]) : nullptr;
    auto line = std::make_shared<platform::SerialLine>();
    if (!port || !line->Open(platform::SerialDevicePath(port->ComNumber())))
        return FailToCall("STATUS -> MAKE CALL: %x", std::errc::no_such_device);
    const auto dialable = TranslateAddress(number);
    if (!dialable)
        return FailToCall("STATUS -> TRANSLATE ADDRESS: %x", std::errc::invalid_argument);
    line->Apply(port->Settings());
    return std::make_unique<ModemCall>(std::move(line), *dialable, std::move(callback));
}

std::shared_ptr<platform::SerialLine> TapiGetCommHandle(const ModemCall& call)
{
    return call.DataLine();
}

void TapiHangUp(bool drop, std::unique_ptr<ModemCall> call)
{
    if (call && drop)
        call->Drop();
}
