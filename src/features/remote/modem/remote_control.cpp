#include "features/remote/modem/remote_control.h"

#include "common/files/file_content.h"
#include "common/files/text_cursor.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/prompts.h"
#include "common/strings/stored_text.h"
#include "engine/settings/startup/program_paths.h"
#include "features/remote/modem/texts.h"

#include <system_error>

namespace {

constexpr char FileMark[] = "ZELK REMOTE CONNECTION";

} // namespace

RemoteControl::~RemoteControl()
{
    for (int entry = 0; entry < std::ssize(phoneBook); ++entry)
        DropCall(entry);
}

bool RemoteControl::InitLines()
{
    if (!m_lines)
        m_lines = TapiInitialize(true);
    return m_lines.has_value();
}

void RemoteControl::ShutDownLines()
{
    if (!AnyConnectionActive())
        m_lines.reset();
}

const std::vector<TAPILineInfo>& RemoteControl::Lines() const
{
    static const std::vector<TAPILineInfo> None;
    return m_lines ? *m_lines : None;
}

std::optional<int> RemoteControl::FindLineByName(const QString& name) const
{
    for (const TAPILineInfo& line : Lines()) {
        if (line.name.compare(name, Qt::CaseInsensitive) == 0)
            return line.deviceId;
    }
    ShowMessage(Format(text::ModemNotFound, name));
    return std::nullopt;
}

void RemoteControl::LoadPhoneBook()
{
    if (std::exchange(m_loaded, true))
        return;
    phoneBook.clear();
    const QByteArray content = ReadFileToBuffer(GetProgramPath(ProgramPath::ConnectionSettings));
    TextCursor lines(content);
    if (lines.TakeLine().contains(FileMark)) {
        lines.TakeLine();
        lines.TakeLine();
    }
    while (!lines.AtEnd()) {
        phoneBook.push_back({lines.TakeText(), lines.TakeText(), lines.TakeText()});
        FindLineByName(phoneBook.back().lineName);
    }
}

bool RemoteControl::SavePhoneBook() const
{
    QByteArray content = FormatStored("%s\r\nVersion:\r\n1\r\n", FileMark);
    for (const ConnectInfo& entry : phoneBook)
        content += FormatStored("%s\r\n%s\r\n%s\r\n", entry.destination, entry.lineName, entry.phoneNumber);
    return WriteWholeFile(GetProgramPath(ProgramPath::ConnectionSettings), content);
}

bool RemoteControl::StartCall(int entry)
{
    const std::optional<int> device = FindLineByName(phoneBook.at(entry).lineName);
    if (!device)
        return false;
    ConnectInfo& info = phoneBook.at(entry);
    const int callId = ++m_lastCallId;
    info.call = TapiMakeCall(*device, info.phoneNumber, [this, callId](CallState state) {
        QMetaObject::invokeMethod(&m_guiThread, [=, this] { RemoteLineCallback(callId, state); });
    });
    info.callId = info.call ? callId : 0;
    return info.call != nullptr;
}

void RemoteControl::DropCall(int entry)
{
    ConnectInfo& info = phoneBook.at(entry);
    info.connected = false;
    info.callId = 0;
    TapiHangUp(true, std::move(info.call));
}

bool RemoteControl::AnyConnectionActive() const
{
    return std::ranges::any_of(phoneBook, &ConnectInfo::connected);
}

void RemoteControl::RemoteLineCallback(int callId, CallState state)
{
    const auto entry = std::ranges::find(phoneBook, callId, &ConnectInfo::callId);
    if (entry == phoneBook.end())
        return;
    if (state == CallState::Failed)
        WriteTraceFile(FormatBytes("LINE REPLY %x", std::errc::io_error));
    if (!entry->connected) {
        entry->connected = state == CallState::Connected;
        if (onSetUp)
            onSetUp(state);
    } else if (state == CallState::Disconnected) {
        DropCall(static_cast<int>(entry - phoneBook.begin()));
        if (onHungUp)
            onHungUp();
    }
}
