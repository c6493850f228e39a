#include "drivers/w750/w750_download.h"

#include "common/busy.h"
#include "common/files/folders.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "common/numbers/number_scanner.h"
#include "common/time/time_text.h"
#include "common/time/time_zone.h"
#include "drivers/kit/opened_device.h"
#include "drivers/w750/w750_detection.h"
#include "drivers/w750/w750_driver.h"
#include "engine/devices/table/device_table.h"
#include "engine/ftp/ftp_connection.h"
#include "engine/ftp/texts.h"
#include "engine/project/dataops/gaps/gap_projects.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/follow_up_files.h"
#include "engine/project/import/data_import.h"

#include <QFile>
#include <QScopeGuard>

namespace {

constexpr int TraceNumber = 141;
constexpr char DataFiles[] = "data*";
/// Controllers from this number on run Linux.
constexpr int FirstLinuxController = 8000;

QString DataFolder(const W750DeviceInfo& settings)
{
    return settings.controllerCode < FirstLinuxController ? R"(S:\DATADIR)" : "/media/sd/DATADIR";
}

bool Connect(int index, const W750DeviceInfo& settings, FTPConnection& connection, bool showProgress)
{
    return connection.Open(GetDevice(index).netAddress, settings.ftpPort, settings.loginUser, settings.loginPassword,
                           showProgress);
}

/// Fetches the files into temporary ones, whose names it adds to `fetched`.
bool FetchFiles(const GapFetch& fetch, FTPConnection& connection, const QStringList& remotePaths, QStringList& fetched)
{
    double total = 0;
    for (const FTPFileInfo& file : connection.Files())
        total += remotePaths.contains(file.name) ? static_cast<double>(file.size) : 0;
    double done = 0;
    connection.onProgress = [&](std::int64_t bytes) {
        fetch.ShowProgress(done + static_cast<double>(bytes), total);
        return !fetch.IsCancelled();
    };
    for (const QString& remotePath : remotePaths) {
        WriteTrace(remotePath, "WAGO FTP Gapfilling");
        fetched += MakeTempFileNameWithExt("wag");
        if (fetch.IsCancelled() || !connection.DownloadFile(remotePath, fetched.last()))
            return false;
        done += static_cast<double>(QFile(fetched.last()).size());
    }
    return true;
}

} // namespace

std::optional<TimeValue> W750FileStart(const QString& remotePath)
{
    const QString name = remotePath.mid(std::max(remotePath.lastIndexOf('/'), remotePath.lastIndexOf('\\')) + 1);
    // "DATA20240701_100000.BIN"
    const QByteArray digits = name.toUpper().toLatin1();
    TimeFields start;
    int position = 4;
    if (!digits.startsWith("DATA"))
        return std::nullopt;
    for (const auto& [field, width] : {std::pair(&start.year, 4),
                                       {&start.month, 2},
                                       {&start.day, 2},
                                       {nullptr, 1},
                                       {&start.hour, 2},
                                       {&start.minute, 2},
                                       {&start.second, 2}}) {
        bool isNumber = digits.size() >= position + width;
        if (field && isNumber)
            *field = digits.mid(position, width).toInt(&isNumber);
        if (!isNumber)
            return std::nullopt;
        position += width;
    }
    const TimeValue time = MakeTimeValue(start);
    return time == InvalidTimeValue ? std::nullopt : std::optional(time);
}

QStringList ChooseW750Files(QStringList remotePaths, const TimeRange& gap)
{
    remotePaths.removeIf([](const QString& path) { return !W750FileStart(path); });
    std::ranges::sort(remotePaths, {}, [](const QString& path) { return *W750FileStart(path); });
    // In the hour that the clock repeats, either end may be of the other pass.
    const TimeValue from = gap.first - SecondsToRepeatedTime(gap.first);
    const TimeValue to = gap.last + SecondsToRepeatedTime(gap.last);
    const auto startsBefore = [](TimeValue time) {
        return [time](const QString& path) { return *W750FileStart(path) < time; };
    };
    auto first = std::ranges::find_if_not(remotePaths, startsBefore(from));
    if (first != remotePaths.begin())
        --first;
    const auto end =
        std::ranges::find_if(first, remotePaths.end(), [to](const QString& path) { return *W750FileStart(path) > to; });
    return {first, end};
}

GapOutcome FetchW750Gap(const GapFetch& fetch)
{
    const int index = fetch.gap.deviceIndex;
    const W750DeviceInfo settings = W750Driver::SettingsOf(GetDevice(index));
    FTPConnection connection;
    if (!Connect(index, settings, connection, false) || !connection.ListFiles(DataFolder(settings), DataFiles))
        return GapOutcome::Failed;
    QStringList remotePaths;
    for (const FTPFileInfo& file : connection.Files()) {
        remotePaths += file.name;
        if (const std::optional<TimeValue> start = W750FileStart(file.name); start && IsTraceCategoryOn(TraceNumber))
            TraceCategory(TraceNumber, Format("%s %s", file.name, FormatDateTime(*start)), "FST");
    }
    remotePaths = ChooseW750Files(remotePaths, {fetch.gap.start, fetch.gap.end});
    if (remotePaths.isEmpty())
        return GapOutcome::Done;

    QStringList fetched;
    const auto removeFetched = qScopeGuard([&fetched] {
        for (const QString& file : fetched)
            QFile::remove(file);
    });
    if (!FetchFiles(fetch, connection, remotePaths, fetched))
        return GapOutcome::Failed;
    connection.Close();
    const ImportFilesResult imported = ImportFilesIntoProject({.files = fetched,
                                                               .targetProjectPath = MakeUniqueProjectFileName(index),
                                                               .options = IMPORT_QUIET,
                                                               .quiet = true});
    if (imported.path.isEmpty())
        return GapOutcome::Failed;
    if (!HasImportedScans(imported.path)) {
        // The controller may still be going to write them.
        RemoveProjectFile(imported.path, true);
        return GapOutcome::Failed;
    }
    AnnounceGapDataProject(imported.path, index);
    return GapOutcome::Done;
}

DeviceStatus DownloadFromW750(const DriverCall& call, W750DeviceInfo& settings)
{
    FTPConnection connection;
    const bool connected = [&] {
        const WaitCursor waitCursor;
        // Its files lie where the model keeps them.
        if (settings.controllerCode == 0) {
            if (const OpenedDevice opened(call.index); opened)
                DetectQornController(call.index, settings);
        }
        return Connect(call.index, settings, connection, true);
    }();
    if (connected)
        call.block.text = connection.DownloadAndImport(DataFolder(settings), DataFiles, {});
    else if (!call.block.quiet)
        ServiceMessage(text::CheckFtpLogin);
    return connected ? DEV_STATUS_CONTINUE : DEV_STATUS_ERROR;
}
