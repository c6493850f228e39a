#include "engine/project/dataops/autofiles/auto_file_choice.h"

#include "common/format.h"
#include "common/prompts.h"
#include "common/strings/language.h"
#include "common/system/program_state.h"
#include "engine/project/dataops/autofiles/auto_file_list.h"
#include "engine/project/dataops/texts.h"
#include "engine/project/file/file_names.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/auto_file_state.h"
#include "engine/project/recording/autofiles/auto_file_scan.h"
#include "engine/project/scan/time_base.h"

namespace {

constexpr int BytesPerKilobyte = 1024;
constexpr int ExtraListWidth = 250;

QString Caption(const CProject& project, const Text& title)
{
    const QString& reference = project.settings.referenceFile.name;
    if (reference.isEmpty())
        return LoadResourceText(title);
    return Format("%s (%s: %s)", title, text::ReferenceFileRemark, GetFileTitleAfterTilde(reference, false));
}

QString TimesOf(const CProject& project, const AFInfo& file)
{
    return Format("%s - %s", ProjectTimeToText(project, file.firstTime), ProjectTimeToText(project, file.lastTime));
}

QString SizeOf(const AFInfo& file)
{
    return Format("%3d KB", static_cast<int>(file.fileSize / BytesPerKilobyte));
}

QString ChoiceLine(const CProject& project, const AFInfo& file)
{
    const QString times = file.health == AutoFileHealth::NoReadableTimes ? QString() : TimesOf(project, file) + u' ';
    const QString state =
        file.health == AutoFileHealth::Readable ? u'\t' + SizeOf(file) : LoadResourceText(text::CorruptRecord);
    return file.name + u'\t' + times + state;
}

} // namespace

std::vector<AFInfo> SelectAutoFileRecords(const CProject& project)
{
    const std::vector<AFInfo> files = CopyAutoFileList(project);
    RowsPrompt prompt{.caption = Caption(project, text::SelectAutoFileRecordsTitle), .columns = {{}, {}, {}}};
    for (const AFInfo& file : files) {
        const bool readable = file.health == AutoFileHealth::Readable;
        prompt.rows.append({file.name, TimesOf(project, file), readable ? SizeOf(file) : QString()});
    }
    std::vector<AFInfo> chosen;
    for (const int row : prompt.rows.isEmpty() ? QList<int>() : SelectRows(prompt).value_or(QList<int>()))
        chosen.push_back(files.at(row));
    return chosen;
}

std::optional<AFInfo> SelectAutoFileRecord(const CProject& project)
{
    const std::vector<AFInfo> files = CopyAutoFileList(project);
    QStringList lines;
    for (const AFInfo& file : files)
        lines += ChoiceLine(project, file);
    if (lines.isEmpty() || IsServiceMode())
        return std::nullopt;
    const int index = RunSelectionWindow(lines, Caption(project, text::SelectAutoFileRecordTitle), -1, ExtraListWidth);
    return index >= 0 ? std::optional(files.at(index)) : std::nullopt;
}

void ViewAutoFileRecord(CProject& project)
{
    if (ScanAutoFiles(project, {.progress = true}) == 0) {
        const std::scoped_lock lock(AutoFileListLock());
        project.autoFiles.selectedIndex = 0;
    } else if (const auto file = SelectAutoFileRecord(project)) {
        SelectAutoFile(project, FindAutoFile(project, file->name), false);
    }
}
