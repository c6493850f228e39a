#include "features/export/export_job.h"

#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "common/prompts.h"
#include "common/system/program_folders.h"
#include "common/time/clock.h"
#include "common/time/locale_settings.h"
#include "common/time/time_text.h"
#include "engine/project/model/channels/channel_renumbering.h"
#include "engine/project/model/project.h"
#include "engine/project/recording/format/data_file_index.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "engine/project/recording/texts.h"
#include "engine/project/runtime/start_checks.h"
#include "engine/project/runtime/texts.h"

#include <algorithm>

namespace {

/// The range of the file, or of the project's data file.
std::optional<TimeRange> FindSourceRange(CProject& project, const ExportRequest& request)
{
    const bool silent = request.flags.Has(ExportFlag::Silent);
    if (!request.dataFile.isEmpty()) {
        if (const DataFileTimes times = GetDataFileTimes(project, request.dataFile); times.blockCount > 0)
            return times.range;
        const Text reason = FileExists(request.dataFile) ? text::ProjectIsEmpty : text::RecordedFileGone;
        ReportExportFailure(project, silent, Format("%s\n%s", reason, request.dataFile));
        return std::nullopt;
    }

    UpdateDataFileInfo(project);
    Flags tests{DataTest::RecordedData, DataTest::Math};
    tests.Assign(DataTest::Quiet, silent);
    const InvalidData fault = TestInvalidData(project, tests);
    if (fault == InvalidData::None)
        return RecordedRange(project, false);
    if (silent) {
        const Text reason = fault == InvalidData::ProjectEmpty ? text::ProjectIsEmpty : text::MathNotInitialized;
        ReportExportFailure(project, true, LoadResourceText(reason));
    }
    return std::nullopt;
}

} // namespace

std::optional<ExportJob> PrepareExport(CProject& project, const ExportRequest& request, const ExportSettings* settings)
{
    const std::optional<TimeRange> source = FindSourceRange(project, request);
    if (!source)
        return std::nullopt;

    ExportJob job{.settings = settings ? *settings : LoadExportDefaultSettings(),
                  .range = {request.range.first != 0 ? request.range.first : source->first,
                            request.range.last != 0 ? request.range.last : source->last},
                  .channels = request.channels.empty() ? ExportMarkedChannels(project) : request.channels,
                  .dataFile = request.dataFile,
                  .flags = request.flags,
                  .channelIds = ChannelIds(project)};
    if (request.flags.Has(ExportFlag::WholeFile)) {
        job.settings.scansPerRow = 1;
    } else if (request.everyNth > 1) {
        job.settings.reduction = ExportReduction::EveryNth;
        job.settings.scansPerRow = request.everyNth;
    }
    // Where the clock was set back, the first and the last scan need not be the earliest and the latest.
    if (request.range.first == 0 && request.range.last == 0 && (job.IsSilent() || !project.IsMeasuring()))
        job.wholeFileRange = source;
    return job;
}

std::vector<int> ExportedChannels(const CProject& project, const ExportJob& job)
{
    std::vector<int> numbers = job.channels;
    const auto renumbering = job.channelIds.empty() ? std::nullopt : FollowChannels(job.channelIds, project);
    if (renumbering) {
        std::ranges::transform(numbers, numbers.begin(), *renumbering);
        std::erase(numbers, 0);
    }
    return numbers;
}

std::vector<int> ExportMarkedChannels(const CProject& project)
{
    std::vector<int> numbers;
    for (const Channel& channel : project.channels) {
        if (channel.settings.display.Has(DisplayFlag::Export))
            numbers.push_back(channel.number);
    }
    return numbers;
}

QString MakeExportFileName(const CProject& project, const ExportJob& job)
{
    QString stamp = FormatDateTime(GetLocalTimeSeconds());
    for (const char separator : {' ', TheLocaleSettings().dateSeparator, TheLocaleSettings().timeSeparator})
        stamp.replace(QLatin1Char(separator), u'_');
    const QString base = GetFileBaseName(job.dataFile.isEmpty() ? project.files.dataFile.Get() : job.dataFile);
    return JoinPath(GetProgramFolders().exports,
                    Format("%s_%s.%s", base, stamp, GetExportFileExtension(job.settings.type)));
}

void ReportExportFailure(const CProject& project, bool silent, const QString& reason)
{
    if (silent)
        WriteLogLine(Format("The export of %s failed: %s", project.Name(), reason.simplified()));
    else
        ServiceMessageText(reason);
}

QString DescribeWriteError(const QString& path)
{
    return FormatErrorText(platform::LastErrorCode()) + u'\n' + path;
}

QString AskExportFile(const CProject& project, Text title, Text description, const QString& extension)
{
    return ChooseFile({.kind = FilePrompt::Kind::Save,
                       .title = title,
                       .startFolder = GetProgramFolders().exports,
                       .description = description,
                       .pattern = "*." + extension,
                       .defaultExtension = extension,
                       .initialName = project.Name()});
}
