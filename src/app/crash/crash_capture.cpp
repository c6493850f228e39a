#include "app/crash/crash_capture.h"

#include "common/files/path_substitutions.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/log/step_trace.h"
#include "common/system/file_version_info.h"
#include "common/time/clock.h"
#include "platform/crash/crash_reporter.h"
#include "platform/crash/minidump.h"
#include "platform/process.h"
#include "platform/stop_signal.h"
#include "toolkit/frames/splash_window.h"

#include <QDateTime>
#include <QDir>
#include <QEventLoop>
#include <QFileInfo>
#include <QMessageBox>
#include <QTimer>

#include <climits>
#include <cstdio>
#include <cstdlib>

namespace {

constexpr auto MessageSwitch = "--crash-message";
constexpr auto PictureSwitch = "--crash-picture";
constexpr int CrashStatus = 1;
constexpr int MostDumps = 10;
constexpr std::chrono::seconds PictureTime{10};
constexpr std::chrono::milliseconds StopPollInterval{200};

/// Formatted beforehand: after a crash nothing may be allocated.
const QByteArray& ProgramDescription()
{
    static const QByteArray& description =
        *new QByteArray(FormatBytes("\r\nZELK Version %s\r\nBuild date: %s\r\n", FileVersionInfo::OfProgram().ToText(),
                                    QFileInfo(platform::ExecutablePath()).lastModified().toString("MMM d yyyy")));
    return description;
}

void WriteCrashCaptureInfo(const platform::ReportWriter& report, std::span<const platform::CrashedThread> threads)
{
    TraceStep("Crash captured ~~~~~~~~~~~~~~~~~~~~~~~~~~~~~~~~~~");
    report.Write(" -> Additional information:\r\n");
    report.Write(ProgramDescription().constData());
    const TimeFields now = SplitTimeValue(GetLocalTimeSeconds());
    report.Print("Catch time: %02d.%02d.%04d %02d:%02d:%02d\r\nGlobal error:%d\r\n\r\n", now.day, now.month, now.year,
                 now.hour, now.minute, now.second, StepMarker().load());
    for (const platform::CrashedThread& thread : threads)
        report.Print("%s:%d\r\n", thread.name, thread.id);

    report.Write(" -> Buffered traces:\r\n");
    platform::ReportWriter writer = report;
    FlushStepRing([](std::string_view line, void* to) { static_cast<platform::ReportWriter*>(to)->Write(line); },
                  &writer);
}

/// Up to the time in the file's name.
QByteArray& DumpPrefix()
{
    static QByteArray& prefix = *new QByteArray;
    return prefix;
}

/// A program that crashes over and over must not fill the disk.
void RemoveOldDumps(const QDir& folder)
{
    const QFileInfoList dumps = folder.entryInfoList({"ZELKDUMP*.dmp"}, QDir::Files, QDir::Time);
    for (const QFileInfo& dump : dumps.mid(MostDumps))
        QFile::remove(dump.filePath());
}

void WriteMiniDump(std::span<const platform::CrashedThread> threads)
{
    const TimeFields now = SplitTimeValue(GetLocalTimeSeconds());
    std::array<char, PATH_MAX> path;
    std::snprintf(path.data(), path.size(), "%s%02d%02d%04d_%02d%02d%02d.dmp", DumpPrefix().constData(), now.day,
                  now.month, now.year, now.hour, now.minute, now.second);
    platform::WriteMiniDump(path.data(), threads);
}

void ShowMessage(const QString& reportPath)
{
    const QString program = platform::ExecutablePath();
    const QString message = Format("%s detected in the program \"%s\".\n\nSee the report file \"%s\" for more info.\n"
                                   "Please send it and ZELKDUMPxxxx.dmp immediatly to your supplier's support.",
                                   "Unexpected problem", QFileInfo(program).fileName(), reportPath);
    QMessageBox box(QMessageBox::Critical, program, message);
    box.setTextFormat(Qt::PlainText);
    box.exec();
}

void ShowPicture()
{
    CSplashWnd splash;
    splash.Show();
    QEventLoop loop;
    QTimer::singleShot(PictureTime, &loop, &QEventLoop::quit);
    loop.exec();
}

} // namespace

void InstallCrashCapture(const QString& reportPath, CrashNotice notice)
{
    ProgramDescription();
    const QDir folder(ToNativePath(GetFileDirectory(reportPath)));
    const FileVersionInfo version = FileVersionInfo::OfProgram();
    DumpPrefix() = QFile::encodeName(folder.filePath(Format("ZELKDUMP%d%d_", version.numbers[0], version.numbers[1])));
    RemoveOldDumps(folder);
    platform::CrashReporter reporter{.reportPath = reportPath,
                                     .addSections = WriteCrashCaptureInfo,
                                     .salvage = [](std::span<const platform::CrashedThread> threads) {
                                         WriteMiniDump(threads);
                                         FlushTraceBuffer(true);
                                     }};
    if (notice != CrashNotice::None)
        reporter.messageArguments = {notice == CrashNotice::Message ? MessageSwitch : PictureSwitch, reportPath};
    platform::InstallCrashReporter(reporter);
}

std::optional<int> ShowCrashMessageAndExit(const QStringList& arguments)
{
    QTimer stopWatch;
    stopWatch.callOnTimeout([] {
        if (platform::IsStopRequested())
            std::_Exit(CrashStatus);
    });
    stopWatch.start(StopPollInterval);
    if (arguments.value(1) == MessageSwitch)
        ShowMessage(arguments.value(2));
    else if (arguments.value(1) == PictureSwitch)
        ShowPicture();
    else
        return std::nullopt;
    return CrashStatus;
}

bool IsCrashNoticeSwitch(const QString& argument)
{
    return argument == MessageSwitch || argument == PictureSwitch;
}
