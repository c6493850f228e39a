#include "drivers/kit/recorder/recorder_exchange.h"

#include "common/numbers/number_scanner.h"
#include "drivers/kit/opened_device.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/last_device_error.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/texts.h"
#include "platform/code_page.h"

namespace {

using Kind = RecorderReply::Kind;

constexpr int LongestLine = 2000;
constexpr int MostLines = 20000;
constexpr int UserLevelColumn = 2;
constexpr double LongestBusAnswer = 1;

bool IsQuery(QByteArrayView command)
{
    constexpr std::array<QByteArrayView, 4> Words{"IS ", "FE ", "FU ", "*I"};
    return command.contains('?') ||
           std::ranges::any_of(Words, [command](QByteArrayView word) { return command.startsWith(word); });
}

bool IsControl(char character)
{
    return static_cast<unsigned char>(character) < ' ' || character == '\x7F';
}

/// Takes one more line of an answer. True when that is over.
bool TakeLine(RecorderReply& reply, QByteArrayView line)
{
    while (line.endsWith('\n') || line.endsWith('\r'))
        line.chop(1);
    if ((!line.isEmpty() && IsControl(line.front())) || reply.lines.size() >= MostLines) {
        reply = {};
        return true;
    }
    if (reply.IsList()) {
        if (line.trimmed() == "EN")
            return true;
        reply.lines += line.toByteArray();
        return false;
    }
    if (line.trimmed() == "EA") {
        reply.kind = Kind::List;
        return false;
    }
    const bool refused = line.startsWith("E1") || line.startsWith("E2");
    reply = {line.startsWith("E0") ? Kind::Accepted : refused ? Kind::Refused : Kind::Other, {line.toByteArray()}};
    return true;
}

} // namespace

std::optional<QByteArray> RecorderReply::Data() const
{
    return IsList() && !lines.isEmpty() ? std::optional(lines.front()) : std::nullopt;
}

QByteArray CleanCommandText(const QString& text, QByteArrayView separators)
{
    return CleanCommandBytes(ToCodePage(text), separators);
}

QByteArray CleanCommandBytes(QByteArray bytes, QByteArrayView separators)
{
    std::ranges::replace_if(
        bytes, [separators](char c) { return IsControl(c) || c == ';' || separators.contains(c); }, ' ');
    return bytes;
}

RecorderReply ReadRecorderReply(int index)
{
    RecorderReply reply;
    while (const std::optional<QByteArray> line = StringFromDevice(index, LongestLine)) {
        if (line->isEmpty())
            break;
        if (!TakeLine(reply, *line))
            continue;
        if (reply.kind == Kind::None)
            DrainDeviceInput(index);
        return reply;
    }
    return {};
}

RecorderReply AskRecorder(int index, QByteArray command, TextSecrecy secrecy)
{
    if (!command.endsWith('\n'))
        command += "\r\n";
    // An answer that came too late for an earlier command.
    FlushDeviceInput(index);
    if (!StringToDevice(index, command, secrecy))
        return {};
    if (GetInterfaceType(index) != InterfaceType::GPIB || IsQuery(command))
        return ReadRecorderReply(index);
    const double timeout = SetDeviceTimeout(index, std::min(GetDeviceTimeout(index), LongestBusAnswer));
    const RecorderReply reply = ReadRecorderReply(index);
    SetDeviceTimeout(index, timeout);
    return reply.kind == Kind::None ? RecorderReply{Kind::Accepted} : reply;
}

RecorderReply AnswerLoginPrompts(int index, const RecorderLogin& login)
{
    RecorderReply reply = AskRecorder(index, ToCodePage(login.user), login.userSecrecy);
    if (reply.Begins("E1 405"))
        reply = AskRecorder(index, ToCodePage(login.userId));
    if (!reply.Begins("E1 401"))
        return reply;
    const RaisedTimeout timeout(index, login.passwordTimeout);
    return AskRecorder(index, ToCodePage(login.password), TextSecrecy::Secret);
}

DeviceStatus LogInToRecorder(const DriverCall& call, const RecorderLogin& login)
{
    if (call.device.interfaceType != InterfaceType::ETHERNET)
        return DEV_STATUS_CONTINUE;
    RecorderReply reply = ReadRecorderReply(call.index);
    if (reply.Begins("E1 400") || reply.Begins("E1 402")) {
        reply = AnswerLoginPrompts(call.index, login);
        if (reply.IsAccepted())
            return DEV_STATUS_CONTINUE;
    }
    if (reply.kind != Kind::None)
        SetLastDeviceError(FromCodePage(reply.FirstLine()));
    return DEV_STATUS_REFUSED;
}

std::optional<Flags<RecorderState>> ReadRecorderState(int index)
{
    AskRecorder(index, "IF255.255.255.255");
    const std::optional<QByteArray> line = AskRecorder(index, "IS 0").Data();
    unsigned state = 0;
    return line && NumberScanner(*line).Read(state) ? std::optional(Flags<RecorderState>::FromRaw(state))
                                                    : std::nullopt;
}

RecorderUserLevel UserLevelOf(const RecorderReply& reply)
{
    const QByteArray letter = reply.Data().value_or(QByteArray()).mid(UserLevelColumn, 1);
    if (letter == "A")
        return RecorderUserLevel::Administrator;
    return letter == "U" ? RecorderUserLevel::User : RecorderUserLevel::Unknown;
}

DeviceStatus TestOpenedDevice(const DriverCall& call, const std::function<bool()>& probe)
{
    TestDeviceLinkCommand(call.block);
    if (call.block.status != DEV_STATUS_CONTINUE)
        return call.block.status;
    const OpenedDevice opened(call.index);
    if (opened && probe())
        return DEV_STATUS_CONTINUE;
    if (opened.FailureStatus() != DEV_STATUS_REFUSED && LastDeviceError().isEmpty())
        SetLastDeviceError(LoadResourceText(text::TimeoutError));
    return opened.FailureStatus();
}

DeviceStatus TestRecorder(const DriverCall& call, RecorderUserLevel* level)
{
    return TestOpenedDevice(call, [&] {
        if (!AskRecorder(call.index, "IS 0").IsList())
            return false;
        if (level)
            *level = UserLevelOf(AskRecorder(call.index, "FU 0"));
        return true;
    });
}
