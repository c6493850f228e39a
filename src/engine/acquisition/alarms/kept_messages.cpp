#include "engine/acquisition/alarms/kept_messages.h"

#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/log/log.h"
#include "common/system/program_state.h"
#include "engine/settings/program/settings.h"

#include <QJsonDocument>

namespace {

/// Several others may share the working folder.
bool OwnsFiles()
{
    return IsNormalMode() && IsDataAcquisitionServer();
}

} // namespace

QJsonArray KeptMessages::Read()
{
    if (!OwnsFiles())
        return {};
    m_content = ReadWholeFile(GetProgramPath(m_file)).value_or(QByteArray());
    return QJsonDocument::fromJson(m_content).array();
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
