#include "features/automation/tron_call.h"

#include "common/binary_io.h"
#include "common/log/guarded.h"
#include "common/log/step_trace.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/identifiers.h"
#include "common/strings/string_lists.h"
#include "common/system/utf8.h"
#include "common/time/waits.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/table/device_table.h"
#include "engine/project/daf/daf_file.h"
#include "engine/project/dataops/data_operations.h"
#include "engine/project/file/file_names.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/model/interfaces/measurement_control.h"
#include "engine/project/model/project.h"
#include "engine/project/queues/command_queue.h"
#include "engine/project/runtime/scan_requests.h"
#include "engine/project/saving/save_manager.h"
#include "engine/project/scan/daf_buffers.h"
#include "engine/settings/messages/messages.h"
#include "features/batch/database/batch_db_manager.h"
#include "features/batch/session/batch_manager.h"
#include "features/scripting/offline_files.h"
#include "features/scripting/project_api.h"
#include "features/scripting/script_devices.h"
#include "platform/code_page.h"

#include <QTimer>

namespace {

enum class ProjectCommandCode {
    SetBatchUnitColor = 0,
    SetBatchInfo = 1,
    SaveFile = 2,
    SetDataReduction = 3,
    AddDAF = 4,
    SwitchDAF = 5,
    SelectDAF = 6,
    ShowLayout = 7,
    NextBlock = 8,
    EndRead = 9,
    PrintTable = 10,
    DeviceMessage = 11,
    ScanNow = 12,
    Trace = 13,
    SystemMessage = 14,
};

void ApiSetBatchUnitColor(int unit, const QByteArray& bytes)
{
    ByteReader reader(bytes);
    const auto colour = reader.Get<std::int32_t>();
    if (reader.IsOk())
        TheBatchManager().ChangeUnit(unit, [&](BatchUnitInfo& changed) { changed.colour = colour; });
}

/// Database, batch name, identifier and value.
bool ApiSetBatchInfo(const QString& text)
{
    const std::shared_ptr<BatchDBManager> database = GetBatchDBManager(text.section(';', 0, 0));
    return database && database->SetBatchInfo(text.section(';', 1, 1), text.section(';', 2, 2), text.section(';', 3));
}

bool ApiSaveFile(const QByteArray& bytes, int tag)
{
    constexpr int NameSize = 300;
    const QString path = DecodeEither(bytes.left(NameSize).constData()).trimmed();
    if (bytes.size() < NameSize || path.isEmpty())
        return false;
    TheSaveManager().SaveData({.kind = SaveKind::SecondCopy,
                               .path = path,
                               .data = bytes.mid(NameSize),
                               .flags = SaveFlags::FromRaw(tag) & SaveFlag::Rewrite});
    return true;
}

void SetDataReduction(CProject& project, const QByteArray& text)
{
    int mode = -1, interval = -1, options = 0, count = 0;
    ScanNumbers(text, mode, interval, options, count);
    ApiSetDataReduction(project, mode, interval, options, count);
}

void SwitchDAF(CProject& project, const QByteArray& text)
{
    const ProjectLock lock(project);
    ScanNumbers(text, project.settings.alarms.useDynamicAlarmFile);
    if (project.settings.alarms.useDynamicAlarmFile)
        project.daf.checkingSuspended = false;
}

bool SelectDAF(CProject& project, const QString& name)
{
    const std::vector<DAFInfo>& files = project.settings.dynamicAlarmFiles;
    const auto found = std::ranges::find_if(
        files, [&](const DAFInfo& file) { return file.name.compare(name, Qt::CaseInsensitive) == 0; });
    if (files.empty() || (!name.isEmpty() && found == files.end()))
        return false;
    const ProjectLock lock(project);
    AlarmSettings& alarms = project.settings.alarms;
    alarms.dynamicAlarmFileIndex = static_cast<int>(name.isEmpty() ? std::ssize(files) - 1 : found - files.begin());
    LoadDAF(project, alarms.dynamicAlarmFileIndex);
    InitDAFBuffers(project, true);
    return true;
}

void ReportForDevice(const QString& text)
{
    DeviceId id;
    ScanNumbers(text.toLatin1(), id.type, id.specifier);
    AddDeviceMessage(MessageKind::DeviceReportsError, text.section('\n', 1),
                     std::max(FindDevice(id.type, id.specifier), NoMessageDevice));
}

bool ApiOfflineNextBlock(int handle)
{
    OfflineReader* reader = TheOfflineFiles().FindReader(handle);
    return reader && reader->Next();
}

bool ProjectCommand(TronCall& call)
{
    using Code = ProjectCommandCode;
    const QUuid guid = call.Guid("guid");
    const std::shared_ptr<CProject> project = FindProjectDocument(guid);
    const QString text = call.Text("text");
    switch (static_cast<Code>(call.Int("command"))) {
    case Code::SetBatchUnitColor:
        ApiSetBatchUnitColor(call.Int("argument"), call.Bytes("text"));
        break;
    case Code::SetBatchInfo:
        return ApiSetBatchInfo(text);
    case Code::SaveFile:
        return ApiSaveFile(call.Bytes("text"), call.Int("argument"));
    case Code::SetDataReduction:
        if (project)
            SetDataReduction(*project, call.Bytes("text"));
        return project != nullptr;
    case Code::AddDAF:
        PostCommand({.code = MF_CMD_ADD_DYNAMIC_ALARM_FILE, .text1 = text, .projectGuid = guid});
        break;
    case Code::SwitchDAF:
        if (project)
            SwitchDAF(*project, call.Bytes("text"));
        break;
    case Code::SelectDAF:
        return !project || SelectDAF(*project, SplitThreeLines(text)[0]);
    case Code::ShowLayout:
        PostCommand({.code = MF_CMD_SHOW_LAYOUT, .text1 = SplitThreeLines(text)[0], .projectGuid = guid});
        break;
    case Code::NextBlock:
        return !project || ApiOfflineNextBlock(LeadingInt(text));
    case Code::EndRead:
        TheOfflineFiles().EndRead(LeadingInt(text));
        break;
    case Code::PrintTable:
        ApiPrintTable(project.get(), text, call.Int("argument"));
        break;
    case Code::DeviceMessage:
        ReportForDevice(text);
        break;
    case Code::ScanNow:
        if (project)
            RequestAtOnce(*project, ScanRequest::ScanNow);
        break;
    case Code::Trace:
        TraceStep(text);
        break;
    case Code::SystemMessage:
        AddDeviceMessage(MessageKind::SystemInformation, text);
        break;
    }
    return true;
}

enum class TemplateCode {
    OpenDevice = 1,
    SendText = 2,
    ReceiveText = 3,
    CloseDevice = 4,
    StartRead = 5,
    OnlineData = 6,
    FindBatches = 7,
    LinkAutoFiles = 8,
    SetPosition = 9,
};

QByteArray Number(int value)
{
    ByteWriter writer;
    writer.Put<std::int32_t>(value);
    return writer.Bytes();
}

/// Those of the clients. One that has ended without closing its device must not hold up the measurement.
ScriptDevices& ClientDevices()
{
    constexpr std::chrono::minutes LongestSilence{1};
    static ScriptDevices& devices = *new ScriptDevices;
    static QTimer& silence = *[] {
        auto* const timer = new QTimer;
        timer->setSingleShot(true);
        timer->callOnTimeout([] { devices.GiveBackMeasured(); });
        return timer;
    }();
    silence.start(LongestSilence);
    return devices;
}

OpenResult OpenForClient(int index)
{
    constexpr double LongestWaitSeconds = 60;
    OpenResult result = OpenResult::Busy;
    WaitUntil([&] { return (result = ClientDevices().Open(index)) != OpenResult::Busy; }, LongestWaitSeconds);
    return result;
}

QByteArray UseDevice(TemplateCode code, const QByteArray& input, int size)
{
    constexpr int LongestReply = 1 << 20;
    ByteReader reader(input);
    const int index = code == TemplateCode::SendText ? LeadingInt(input) : reader.Get<std::int32_t>();
    const bool known = reader.IsOk() && IsConfiguredDevice(index);
    if (code == TemplateCode::OpenDevice)
        return Number(static_cast<int>(known ? OpenForClient(index) : OpenResult::Failed));
    ScriptDevices& devices = ClientDevices();
    if (known && code == TemplateCode::CloseDevice) {
        devices.Close(index);
        return {};
    }
    // After a long silence the measurement has it again.
    const bool open = known && IsDeviceOpen(index) && devices.IsReady(index);
    if (code == TemplateCode::SendText)
        return Number(open && input.contains('\t') &&
                      StringToDevice(index, input.constData() + input.indexOf('\t') + 1));
    if (open && code == TemplateCode::ReceiveText && size > 0)
        return StringFromDevice(index, std::min(size, LongestReply)).value_or(QByteArray());
    return {};
}

int ApiOfflineStartRead(CProject& project, const QString& file, TimeValue start)
{
    const int handle = TheOfflineFiles().StartRead(project, file);
    if (handle == 0 || start <= 0 || TheOfflineFiles().FindReader(handle)->SetPosition(start))
        return handle;
    TheOfflineFiles().EndRead(handle);
    return 0;
}

/// A project that does not measure has the block that was read last, if any.
QByteArray CurrentScan(CProject& project)
{
    const TimeValue blockTime = IsRunningAnywhere(project) ? 0 : TheOfflineFiles().BlockTime(project);
    const std::scoped_lock lock(project.history.lock);
    ByteWriter record;
    record.Put(blockTime != 0 ? blockTime : project.run.scanTime.load());
    for (const Channel& channel : project.channels) {
        record.Put(blockTime != 0 ? channel.recorded.status : channel.run.current.status);
        record.Put(blockTime != 0 ? static_cast<float>(channel.recorded.value) : channel.run.current.value);
    }
    return record.Bytes();
}

QByteArray BatchNames(const QString& path, const QString& pattern)
{
    QByteArray names;
    if (const std::shared_ptr<BatchDBManager> database = GetBatchDBManager(path)) {
        for (const BatchFileInfo& record : database->FindBatches(pattern))
            names += ToCodePage(record.name) + '\n';
    }
    return names.isEmpty() ? names : names + '\0';
}

bool MoveReader(TemplateCode code, const QString& numbers)
{
    int handle = 0;
    TimeValue from = 0, to = 0;
    ScanNumbers(numbers.toLatin1(), handle, from, to);
    OfflineReader* reader = TheOfflineFiles().FindReader(handle);
    return reader && (code == TemplateCode::SetPosition ? reader->SetPosition(from) : reader->LinkAutoFiles(from, to));
}

QByteArray TemplateAnswer(const TronCall& call)
{
    const auto code = static_cast<TemplateCode>(call.Int("command"));
    if (code >= TemplateCode::OpenDevice && code <= TemplateCode::CloseDevice)
        return UseDevice(code, call.Bytes("input"), call.Int("size"));
    const std::array<QString, 3> lines = SplitThreeLines(call.Text("input"));
    const std::shared_ptr<CProject> project = FindTronProject(lines[0]);
    switch (code) {
    case TemplateCode::StartRead:
        return Number(project ? ApiOfflineStartRead(*project, lines[1], LeadingDouble(lines[2])) : 0);
    case TemplateCode::OnlineData:
        return project ? CurrentScan(*project) : QByteArray();
    case TemplateCode::FindBatches:
        return BatchNames(lines[0], lines[1]);
    case TemplateCode::LinkAutoFiles:
    case TemplateCode::SetPosition:
        return Number(project && !MoveReader(code, lines[1]));
    default:
        return {};
    }
}

bool Template(TronCall& call)
{
    call.SetBytes("output", Guarded("Tron::Template", [&] { return TemplateAnswer(call); }));
    return true;
}

constexpr TronMethod Methods[] = {
    {"ProjectCommand", "command:i guid:ay argument:i text:ay", "", ProjectCommand},
    {"Template", "command:i input:ay size:i", "output:ay", Template},
};

} // namespace

TronMethods TronCommandMethods()
{
    return Methods;
}
