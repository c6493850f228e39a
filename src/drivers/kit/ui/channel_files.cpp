#include "drivers/kit/ui/channel_files.h"

#include "common/files/file_content.h"
#include "common/format.h"
#include "common/strings/stored_text.h"
#include "common/system/program_folders.h"
#include "common/texts.h"

namespace {

void ShowFailure(const QString& path)
{
    ShowMessage(Format("%s\n%s", text::OperationFailed, path));
}

} // namespace

QString SelectChannelFile(FileUse use)
{
    const ProgramFolders folders = GetProgramFolders();
    return SelectFile(use == FileUse::Open ? folders.imports : folders.exports, "Text-Files", "txt", use);
}

std::optional<QByteArray> ReadChannelFile(const QString& path)
{
    std::optional<QByteArray> content = ReadWholeFile(path);
    if (!content)
        ShowFailure(path);
    else if (content->isValidUtf8())
        content = ToStoredText(QString::fromUtf8(*content));
    return content;
}

void WriteChannelFile(const QString& path, const QByteArray& content)
{
    // What only looks like UTF-8 would come back with other letters.
    if (!WriteWholeFile(path, content.isValidUtf8() ? FromStoredText(content).toUtf8() : content))
        ShowFailure(path);
}
