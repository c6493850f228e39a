#include "app/support/support_commands.h"

#include "app/support/texts.h"
#include "common/busy.h"
#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/files/lost_drives.h"
#include "common/files/path_substitutions.h"
#include "common/files/paths.h"
#include "common/files/texts.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/numbers/number_text.h"
#include "common/system/program_folders.h"
#include "common/system/system_info.h"
#include "common/texts.h"
#include "common/time/clock.h"
#include "common/time/time_text.h"
#include "engine/devices/ports/network.h"
#include "engine/settings/files/file_selection.h"
#include "engine/settings/messages/messages.h"
#include "engine/settings/startup/program_paths.h"
#include "engine/settings/startup/startup_settings.h"
#include "platform/code_page.h"
#include "platform/file_system.h"
#include "platform/io/serial_line.h"
#include "platform/mount_points.h"
#include "platform/process.h"
#include "workbench/windows/report_window.h"

#include <QDir>
#include <QProcess>
#include <QStandardPaths>
#include <QSysInfo>
#include <QThread>

namespace {

QString SystemReportPath()
{
    return JoinPath(GetProgramFolders().work, "msinfo.txt");
}

int OpenHandleCount()
{
    return static_cast<int>(
        QDir("/proc/self/fd").entryList(QDir::AllEntries | QDir::System | QDir::NoDotAndDotDot).size());
}

/// Empty when nothing matches.
QString NewestFile(const QString& folder, const QString& pattern)
{
    const QFileInfoList files = QDir(ToNativePath(folder)).entryInfoList({pattern}, QDir::Files, QDir::Time);
    return files.isEmpty() ? QString() : files.front().filePath();
}

/// The trace has a file for each day.
QString LatestTraceFile()
{
    const QString path = TraceFilePath();
    const QString daily = NewestFile(GetFileDirectory(path), GetFileBaseName(path) + "?????*" + GetPathExtension(path));
    return daily.isEmpty() ? path : daily;
}

/// One that came with the program, else the system's.
QString FindArchiver()
{
    const QString own = ToNativePath(JoinPath(GetProgramFolders().program, "Tools/7z"));
    for (const QString& name : {own, QString("7zz"), QString("7z")}) {
        if (const QString path = QStandardPaths::findExecutable(name); !path.isEmpty())
            return path;
    }
    return {};
}

/// Only the archiver can tell that the archive cannot be written. False when it does not start.
bool Pack(const QString& archiver, const QString& archive)
{
    constexpr int Warnings = 1; // of files that are not there
    auto* process = new QProcess;
    process->setStandardOutputFile(QProcess::nullDevice());
    process->setStandardErrorFile(QProcess::nullDevice());
    QObject::connect(process, &QProcess::finished, process, [process, archive](int code, QProcess::ExitStatus status) {
        process->deleteLater();
        if (status != QProcess::NormalExit || code > Warnings)
            ShowMessage(Format("%s\n%s", text::CannotWriteFile, archive), PromptIcon::Error);
    });
    process->start(archiver, QStringList{"a", ToNativePath(archive)} + SupportArchiveFiles());
    return process->waitForStarted();
}

QStringList DescribeComputer()
{
    const auto size = [](auto bytes) { return FormatByteSize(static_cast<std::int64_t>(bytes)); };
    QStringList lines{"Written\t" + FormatDateTime(GetLocalTimeSeconds()),
                      "Computer\t" + platform::ComputerName(),
                      "System\t" + GetSystemVersionName(),
                      "Kernel\t" + QSysInfo::kernelVersion(),
                      Format("Processors\t%d (%s)", QThread::idealThreadCount(), QSysInfo::currentCpuArchitecture()),
                      Format("Memory\t%s, %s free", size(platform::TotalMemory()), size(platform::AvailableMemory())),
                      Format("Qt\t%s", qVersion())};
    DoLongWork("System report...", BusyFlag::NoCancel, [&](const WorkReport&) {
        for (const QString& volume : platform::GetVolumes()) {
            const std::optional<platform::DiskSpace> space = platform::GetDiskSpace(volume);
            if (space && space->total > 0)
                lines.append(Format("Volume\t%s: %s, %s free", volume, size(space->total), size(space->available)));
            else if (IsDriveSilent(volume))
                lines.append(Format("Volume\t%s: does not answer", volume));
        }
    });
    for (const platform::NetworkAdapter& adapter : platform::ListNetworkAdapters())
        lines.append(Format("Network\t%s: %s", adapter.name, adapter.ipAddresses.join(", ")));
    for (const int number : platform::EnumerateComPorts())
        lines.append(Format("COM%d\t%s", number, platform::SerialDevicePath(number)));
    return lines + SystemInformationLines();
}

} // namespace

QStringList SupportArchiveFiles()
{
    QStringList files{LatestTraceFile(), LogFilePath(), GetProgramPath(ProgramPath::DeviceMessages),
                      GetProgramPath(ProgramPath::DeviceConfiguration),
                      GetProgramPath(ProgramPath::GlobalConfiguration)};
    if (FileExists(SystemReportPath()))
        files.append(SystemReportPath());
    files.append(NewestFile(GetFileDirectory(LogFilePath()), "zelkdump*.dmp"));
    files.removeAll(QString());
    for (QString& file : files)
        file = ToNativePath(MakeAbsolutePath(file));
    return files;
}

void CreateSupportArchive()
{
    const QString archive =
        SelectFile(Startup()->documentFolder, "Logging-Files", "zip", FileUse::Save, "zelkfiles.zip");
    if (archive.isEmpty())
        return;
    FlushTraceBuffer(true);
    const QString archiver = FindArchiver();
    if (archiver.isEmpty() || !Pack(archiver, archive))
        AddDeviceMessage(MessageKind::SystemInformation, "Support archive: the archiver 7z could not be started");
}

void WriteSystemReport()
{
    if (AskQuestion(text::SystemReportQuestion) != REQ_CONFIRMED)
        return;
    if (!WriteWholeFile(SystemReportPath(), ToCodePage(DescribeComputer().join("\r\n") + "\r\n")))
        ReportFileError(ErrorMode::Show, SystemReportPath());
}

QStringList SystemInformationLines()
{
    QStringList lines{"zelk.exe\t" + platform::ExecutablePath(),
                      "zelk.ini\t" + Startup()->keyFile,
                      "work dir\t" + GetProgramFolders().work,
                      "document dir\t" + Startup()->documentFolder,
                      "temp dir\t" + GetProgramPath(ProgramPath::TemporaryFolder),
                      Format("handles\t%d", OpenHandleCount())};
    for (int number = 1; const QString& address : GetLocalIpAddresses())
        lines.append(Format("IP%d\t%s", number++, address));
    return lines;
}

void ShowSystemInformation()
{
    OpenReportWindow({.title = "System-Information",
                      .headers = {"Item", "Value"},
                      .columnWidths = {15, 80},
                      .rows = SystemInformationLines(),
                      .size = {650, 350}});
}
