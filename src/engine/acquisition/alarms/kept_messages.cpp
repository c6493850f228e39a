#include "engine/acquisition/alarms/kept_messages.h"

#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/log/log.h"
#include "common/system/program_state.h"
#include "common/time/clock.h"
#include "engine/settings/program/settings.h"

#include <QJsonDocument>

namespace {

/// Several others may share the working folder.
bool OwnsFiles()
{
    return IsNormalMode() && IsDataAcquisitionServer();
}

} // namespace

bool IsLateMessage(TimeValue due)
{
    return GetLocalTimeSeconds() - due > SecondsPerHour;
}

QJsonArray KeptMessages::Read()
{
    if (!OwnsFiles())
        return {};
    m_content = ReadWholeFile(GetProgramPath(m_file)).value_or(QByteArray());
    const QJsonDocument messages = QJsonDocument::fromJson(m_content);
    if (!messages.isArray() && !m_content.isEmpty())
        WriteLogLine("The unsent messages of alarms are lost, as their file is damaged: " + GetProgramPath(m_file));
    return messages.array();
}

bool KeptMessages::Write(const QJsonArray& messages)
{
    if (!OwnsFiles())
        return false;
    const QByteArray content = messages.isEmpty() ? QByteArray() : QJsonDocument(messages).toJson();
    if (content == m_content)
        return true;
    const QString path = GetProgramPath(m_file);
    const bool written =
        content.isEmpty() ? RemoveFile(path) == FILE_OK || !FileExists(path) : WriteWholeFile(path, content);
    if (written)
        m_content = content;
    else if (!m_failureLogged)
        WriteLogLine("Cannot write " + path);
    m_failureLogged = !written;
    return written;
}
