#include "engine/project/saving/replaced_files.h"

#include "common/files/crc_trailer.h"
#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/files/text_cursor.h"
#include "common/log/log.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/identifiers.h"
#include "common/strings/stored_text.h"
#include "engine/settings/startup/program_paths.h"

std::optional<ReplacedFile> ReplacedFiles::Find(const QString& path)
{
    const std::scoped_lock lock(m_lock);
    const auto found = Files().find(path);
    return found != Files().end() ? std::optional(found->second) : std::nullopt;
}

void ReplacedFiles::Add(const QString& path, const ReplacedFile& file)
{
    const std::scoped_lock lock(m_lock);
    const auto [known, isNew] = Files().emplace(path, file);
    if (!isNew && known->second.project == file.project)
        return;
    known->second = file;
    Store();
}

void ReplacedFiles::Remove(const QString& path)
{
    const std::scoped_lock lock(m_lock);
    if (Files().erase(path) > 0)
        Store();
}

std::map<QString, ReplacedFile>& ReplacedFiles::Files()
{
    if (m_files)
        return *m_files;
    m_files.emplace();
    QByteArray content = ReadFileToBuffer(GetProgramPath(ProgramPath::ReplacedFiles));
    // A damaged time could let newer recordings go.
    if (!VerifyBufferCrc(content, CrcCheck::Strict))
        return *m_files;
    StripCrcTrailerFromBuffer(content);
    for (TextCursor cursor(content); !cursor.AtEnd();) {
        QString path = cursor.TakeText();
        QString guid = cursor.TakeText();
        // The name of a folder may hold a line break.
        for (; guid != FormatGuid(ParseGuid(guid)) && !cursor.AtEnd(); guid = cursor.TakeText())
            path += u'\n' + guid;
        ReplacedFile file{.project = ParseGuid(guid)};
        if (ScanNumbers(cursor.TakeLine(), file.lastScan, file.lastSize) >= 1)
            m_files->emplace(path, file);
    }
    return *m_files;
}

void ReplacedFiles::Store()
{
    const QString list = GetProgramPath(ProgramPath::ReplacedFiles);
    QByteArray content;
    for (const auto& [path, file] : Files())
        content +=
            FormatStored("%s\r\n%s\r\n%lf,%I64d\r\n", path, FormatGuid(file.project), file.lastScan, file.lastSize);
    if (content.isEmpty())
        RemoveFile(list);
    else if (!WriteFileWithCrc(list, content, true))
        WriteLogLine("Cannot write " + list);
}
