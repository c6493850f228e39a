#include "drivers/smart_dac/setup/setup_transfer.h"

#include "common/busy.h"
#include "common/files/crc_trailer.h"
#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/numbers/number_scanner.h"
#include "common/texts.h"
#include "common/time/waits.h"
#include "drivers/kit/management/setup_transfer.h"
#include "drivers/kit/management/texts.h"
#include "drivers/kit/opened_device.h"
#include "drivers/smart_dac/setup/setup_file.h"
#include "drivers/smart_dac/smart_dac_configuration.h"
#include "drivers/smart_dac/texts.h"
#include "engine/acquisition/engine/device_control.h"
#include "engine/devices/config/device_files.h"
#include "engine/devices/config/setup_file.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/texts.h"
#include "engine/settings/startup/startup_settings.h"
#include "engine/texts.h"

#include <QScopeGuard>

namespace {

constexpr double ExportTimeout = 30;
constexpr double StopTimeout = 10;
constexpr int LongestLine = 2000;
constexpr int Complete = 100;
constexpr int StopPauseMilliseconds = 500;
constexpr int MostStateQueries = 11;

struct RunState {
    bool recording = false;
    bool computing = false;

    bool IsActive() const { return recording || computing; }
};

/// Of the open device.
RunState SmartDacGetRunState(int index)
{
    constexpr int RecordingBit = 4;
    constexpr int ComputingBit = 2;
    const int state = LeadingInt(AskSmartDac(index, "FStat,0"));
    return {(state & RecordingBit) != 0, (state & ComputingBit) != 0};
}

/// Users, passwords, connections and keys stay in the recorder.
bool IsKept(QByteArrayView line)
{
    constexpr const char* Secrets[] = {"SUser,", "SOpePass,", "SSmtpCnct", "SFtpCnct", "SKdc", "SAuthKey", "SBT"};
    return std::ranges::none_of(Secrets, [line](const char* start) { return line.startsWith(start); });
}

int ProgressAt(QByteArrayView line, int before)
{
    constexpr std::pair<const char*, int> Marks[] = {
        {"SUser", 10},      {"SMemory", 20},   {"SAlmDlyMath", 30}, {"SWDCom", 40},    {"SAlarmCom", 50},
        {"SAlmHysCom", 70}, {"SScaleCom", 80}, {"SGroup", 90},      {"SMessage", 100},
    };
    for (const auto& [start, percent] : Marks) {
        if (line.startsWith(start))
            before = std::max(before, percent);
    }
    return before;
}

TransferResult ReceiveLines(int index, QByteArray& lines)
{
    BusyWindow window(text::ReceivingSetup, Complete);
    const OpenedDevice opened(index, ExportTimeout, &window);
    if (!opened)
        return opened.Result() == OpenResult::Busy ? TransferResult::Cancelled : TransferResult::Failed;
    const BusySection busy;
    FlushDeviceInput(index);
    StringToDevice(index, "FCnf,ALL\r\n");
    for (int progress = 0;;) {
        const std::optional<QByteArray> reply = StringFromDevice(index, LongestLine);
        if (!reply || reply->startsWith("E1")) {
            if (reply)
                ServiceMessageText(FromCodePage(*reply).trimmed());
            return TransferResult::Failed;
        }
        const QByteArray line = reply->split('\r').front().split('\n').front();
        progress = ProgressAt(line, progress);
        if (!window.Update(progress)) {
            DrainDeviceInput(index);
            return TransferResult::Cancelled;
        }
        if (line == "EN")
            return TransferResult::Done;
        if (line != "EA" && IsKept(line))
            lines += line + "\r\n";
    }
}

DeviceStatus ToStatus(TransferResult result)
{
    if (result == TransferResult::Failed)
        return DEV_STATUS_EXCEPTION;
    return result == TransferResult::Done ? DEV_STATUS_CONTINUE : DEV_STATUS_CANCELLED;
}

/// A whole setup file, with the table of the recorder's modules.
DeviceStatus ReceiveSetupFile(int index, const QString& path)
{
    const std::optional<SmartDacDeviceInfo> equipment = GetDeviceConfig(index);
    if (!equipment)
        return DEV_STATUS_EXCEPTION;
    QByteArray lines;
    if (const TransferResult result = ReceiveLines(index, lines); result != TransferResult::Done)
        return ToStatus(result);
    File file = OpenFileShared(path, OpenMode::Write);
    const bool written = file &&
                         WriteDeviceSetupHeader(file, GetDevice(index).type, SmartDacModuleTable(equipment->modules)) &&
                         file.Write(lines);
    file.Close();
    return written && AppendFileCrc(path, false) ? DEV_STATUS_CONTINUE : DEV_STATUS_EXCEPTION;
}

/// By the names of their channels.
QHash<QString, QString> TagsOf(const QByteArray& setup)
{
    QHash<QString, QString> tags;
    for (const QByteArray& line : setup.split('\n')) {
        if (!line.startsWith("STagIO,"))
            continue;
        // "STagIO,0101,'Boiler, left','No. 1'"
        const QString fields = QString::fromUtf8(line);
        const QString tag = fields.section(',', 2).section("','", 0, 0);
        tags[fields.section(',', 1, 1)] =
            tag.startsWith('\'') ? tag.mid(1).trimmed() : tag.section(',', 0, 0).trimmed();
    }
    return tags;
}

/// False when the user refuses, or the file is no sound one.
bool IsFitToSend(const DriverCall& call, const SmartDacDeviceInfo& settings, const QString& path)
{
    if (!Startup()->masterControl && !VerifyFileCrc(path, CrcCheck::Strict)) {
        ServiceMessage(text::FileWasModified);
        return false;
    }
    if (!CheckDeviceCommunication(call.index, TestReport::OnFailure))
        return false;
    if (settings.userLevel.load() == RecorderUserLevel::Administrator)
        return true;
    ServiceMessage(text::AdministratorLoginNeeded);
    return false;
}

bool StopActivity(int index, const RunState& before)
{
    if (!before.IsActive())
        return true;
    const OpenedDevice opened(index, StopTimeout);
    if (!opened)
        return false;
    AskRecorder(index, "ORec,1");
    AskRecorder(index, "OMath,1");
    for (int query = 0; query < MostStateQueries; ++query) {
        SleepMilliseconds(StopPauseMilliseconds);
        if (!SmartDacGetRunState(index).IsActive())
            break;
    }
    return true;
}

void RestartActivity(int index, const RunState& before)
{
    if (!before.IsActive())
        return;
    const OpenedDevice opened(index, StopTimeout);
    if (!opened)
        return ServiceMessage(text::DeviceNotReady);
    if (before.computing)
        AskRecorder(index, "OMath,0");
    if (before.recording)
        AskRecorder(index, "ORec,0");
}

TransferResult SendDifferences(const DriverCall& call, const QString& path, const QByteArray& present)
{
    const QString copy = MakeTempFileName();
    const auto removeCopy = qScopeGuard([&copy] { RemoveFile(copy); });
    QByteArray setup = ReadFileToBuffer(path);
    StripCrcTrailerFromBuffer(setup);
    if (setup.isEmpty() || !WriteWholeFile(copy, setup))
        return TransferResult::Failed;
    return SendSetupFileToDevice(copy, call.index,
                                 {.caption = text::SendingStandardSetup,
                                  .agreed = true,
                                  .refresh = true,
                                  .displayName = path,
                                  .skipText = present});
}

} // namespace

DeviceStatus SmartDacExportSetup(const DriverCall& call)
{
    const QString path = ReceivedSetupPath();
    call.block.status = ReceiveSetupFile(call.index, path);
    AskDeviceSetupFileName(call.block, path);
    return call.block.status;
}

DeviceStatus SmartDacRestoreSetup(const DriverCall& call, const SmartDacDeviceInfo& settings)
{
    const int index = call.index;
    if (IsDeviceInUse(index) && AskQuestion(Format(text::SetupOfDeviceInUse, call.device.name)) != REQ_CONFIRMED)
        return DEV_STATUS_CANCELLED;
    call.block.fileName = SelectDeviceSetupFile(index, text::SendSetup);
    if (call.block.fileName.isEmpty() || !IsFitToSend(call, settings, call.block.fileName))
        return DEV_STATUS_CANCELLED;
    QByteArray present;
    if (const TransferResult result = ReceiveLines(index, present); result != TransferResult::Done)
        return ToStatus(result);

    RunState activity;
    {
        const OpenedDevice opened(index);
        if (!opened)
            return DEV_STATUS_ERROR;
        activity = SmartDacGetRunState(index);
    }
    if (activity.recording && AskQuestion(text::RecordingMustStop) != REQ_CONFIRMED)
        return DEV_STATUS_CANCELLED;
    SuspendOnline(index);
    const auto resume = qScopeGuard([index] { ResumeDevice(index); });
    if (!StopActivity(index, activity))
        return DEV_STATUS_ERROR;
    const auto restart = qScopeGuard([&] { RestartActivity(index, activity); });
    return ToStatus(SendDifferences(call, call.block.fileName, present));
}

DeviceStatus SmartDacGetSetupItems(const DriverCall& call)
{
    const QString path = MakeTempFileName();
    const auto removeFile = qScopeGuard([&path] { RemoveFile(path); });
    const bool usesLockedSetup = call.block.parameter != 0 && !call.device.lockedSetup.isEmpty();
    if (const DeviceStatus status = usesLockedSetup ? DEV_STATUS_CONTINUE : ReceiveSetupFile(call.index, path);
        status != DEV_STATUS_CONTINUE)
        return status;
    const QByteArray setup = ReadFileToBuffer(usesLockedSetup ? call.device.lockedSetup : path);
    const QHash<QString, QString> tags = TagsOf(setup);
    call.own.setupItems.clear();
    for (const QString& channel : tags.isEmpty() ? QStringList() : call.device.channelNames)
        call.own.setupItems += tags.value(channel);
    return DEV_STATUS_CONTINUE;
}
