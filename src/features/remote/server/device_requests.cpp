// The server's devices, mostly for the companion of a service.

#include "common/connector.h"
#include "common/format.h"
#include "common/strings/stored_text.h"
#include "drivers/kit/management/device_editing.h"
#include "engine/acquisition/engine/device_control.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/config/device_config_file.h"
#include "engine/devices/connection/device_suspension.h"
#include "engine/devices/io_lists/digital_outputs.h"
#include "engine/devices/table/device_gaps.h"
#include "engine/devices/table/device_table.h"
#include "engine/hooks/automatic_actions.h"
#include "engine/hooks/remote_commands.h"
#include "engine/hooks/remote_scripts.h"
#include "engine/hooks/remote_targets.h"
#include "engine/project/dataops/gaps/manual_gap_filling.h"
#include "features/alarms/actions/device_command_queue.h"
#include "features/remote/server/connection_thread.h"
#include "features/remote/server/zserv_request.h"
#include "features/remote/wire/peer_path.h"

namespace {

constexpr std::size_t MostHeldSuspensions = 10'000;

QByteArray DescribeDevice(int index, bool withNames)
{
    const DeviceInterfaceData& device = GetDevice(index);
    const int use = device.inUse                     ? ServiceDeviceStatus::Measuring
                    : index < FirstRemovableDevice() ? ServiceDeviceStatus::Held
                                                     : 0;
    const QStringList names = withNames ? device.channelNames : QStringList();
    return FormatStored("%d,%d,%d,%d,%d,%d,%d,%d,%d,%d,%d,%d,0,0,0,0,0\n%s\n%s\n%s", device.type, device.specifier,
                        device.active, device.channels, static_cast<int>(names.size()), device.trigger, use,
                        device.EffectiveSuspendMode(), device.lastStatus.load(), device.gapActive.load(),
                        device.gapCount.load(), device.downloadProgress.load(), device.comment, device.serial,
                        JoinLines(names));
}

void OnGetDevices(ZServRequest& request)
{
    const bool all = request.header.p6 < 0;
    const int first = all ? 0 : CheckedIndex(request.header.p6, DeviceCount());
    const int count = all ? DeviceCount() : 1;
    QByteArray text = FormatBytes("DEVICES:\n%d\n", count);
    for (int index = first; index < first + count; ++index) {
        if (!request.AppendIfFits(text, DescribeDevice(index, (request.header.p5 & 1) == 0)))
            break;
    }
    request.ReplyCapped(text);
}

std::vector<int> ReadDevices(PayloadReader& reader)
{
    std::vector<int> devices;
    while (!reader.AtTextEnd()) {
        RequireOfPeer(devices.size() < MaxDevices);
        devices.push_back(CheckedIndex(reader.Int(), DeviceCount()));
    }
    return devices;
}

void OnGetDeviceProjects(ZServRequest& request)
{
    PayloadReader reader = request.Reader();
    request.reply = WireText(JoinLines(CollectProjectsUsingDevices(ReadDevices(reader))));
}

void OnGetDownloadLists(ZServRequest& request)
{
    request.reply = WireText(JoinLines(ListDeviceGaps()));
}

void OnDownloadDeviceFiles(ZServRequest& request)
{
    for (PayloadReader reader = request.Reader(); !reader.AtTextEnd();) {
        int device = 0;
        int key = 0;
        reader.Numbers(device, key);
        RemoveDeviceGapById(key);
    }
}

QSet<QString> DevicesThatRunWithoutProject()
{
    QSet<QString> names;
    for (const DeviceInterfaceData& device : ConfiguredDevices()) {
        if (device.autoRun.runsWithoutProject)
            names.insert(device.name);
    }
    return names;
}

void OnDeviceConfigChanged(ZServRequest&)
{
    const QSet<QString> before = DevicesThatRunWithoutProject();
    RequireOfPeer(LoadDeviceConfiguration(DeviceScope::NotInUse));
    FindDevicesOfIdleProjects();
    const QSet<QString> now = DevicesThatRunWithoutProject();
    for (int index = 0; index < DeviceCount(); ++index) {
        const QString& name = GetDevice(index).name;
        if (now.contains(name) && !before.contains(name))
            InitAutoRunDevices(index);
        else if (before.contains(name) && !now.contains(name))
            ReleaseDevices(index);
    }
}

void QueueDeviceCommand(const ZServRequest& request, AAMCommand code)
{
    constexpr qsizetype LongestText = 1000;
    Connected<AutomaticActions>().AddCommand({code, request.Text().left(LongestText), request.Device(),
                                              request.header.p6, request.client->Requester(), request.header.guid});
}

void OnSuspendDevice(ZServRequest& request)
{
    const auto mode =
        static_cast<SuspendMode>(CheckedIndex(request.header.p6, static_cast<int>(SuspendMode::Skipped) + 1));
    if (mode == SuspendMode::Running)
        return QueueDeviceCommand(request, AAMCommand::SuspendDevice);
    PayloadReader reader = request.Reader();
    SuspendDevice(request.Device(), mode, {.userId = reader.Line(), .userName = reader.Line()});
}

void OnQueryDeviceInfo(ZServRequest& request)
{
    QueueDeviceCommand(request, AAMCommand::QueryDeviceInfo);
}

void OnResumeDevice(ZServRequest& request)
{
    std::multiset<int>& held = request.client->suspendedDevices;
    if (request.header.p6 != 0) {
        RequireOfPeer(held.size() < MostHeldSuspensions);
        held.insert(request.Device());
        QueueDeviceCommand(request, AAMCommand::SuspendOnline);
    } else if (held.extract(request.Device())) {
        QueueDeviceCommand(request, AAMCommand::ResumeOnline);
    }
}

void OnLockDevice(ZServRequest& request)
{
    if (request.header.p6 != 0)
        request.client->lockedDevices.insert(request.Device());
    else
        request.client->lockedDevices.erase(request.Device());
    QueueDeviceCommand(request, AAMCommand::SuspendConnection);
}

void OnFillGaps(ZServRequest& request)
{
    PayloadReader reader = request.Reader();
    TimeValue start = 0;
    TimeValue end = 0;
    reader.Numbers(start, end);
    RequireOfPeer(IsPeerTime(start) && IsPeerTime(end));
    RequireOfPeer(RequestGapDownload(ReadDevices(reader), {start, end}));
}

void OnDownloadProject(ZServRequest& request)
{
    PayloadReader reader = request.Reader();
    const QString path = RequiredPath(PeerProjectPath(reader.Line()));
    const TimeValue start = reader.Double();
    const TimeValue end = reader.Double();
    RequireOfPeer(IsPeerTime(start) && IsPeerTime(end) && IsFreeForProject(path));
    request.Post(
        {.code = MF_CMD_DOWNLOAD_DEVICE, .text1 = Format("%s\n%lf\n%lf", path, start, end), .value = request.Device()});
}

void OnSetOutputMode(ZServRequest& request)
{
    SetDigitalOutputBlocking(request.Text(), Flags<OutputBlocking>::FromRaw(request.header.p5));
}

void OnConfigureDevice(ZServRequest& request)
{
    DeviceCommandBlock block(DEV_CMD_DEVICE_CONFIGURATION, request.Device());
    block.text = request.Text();
    block.parameter = request.header.p6;
    ProcessDeviceCommand(nullptr, block);
}

void OnStartOpcBrowse(ZServRequest& request)
{
    Connected<OpcReconnection>().OPCStartReconnect(request.Device());
}

} // namespace

void ReturnDevices(ZServConnectionInfo& client)
{
    for (const int device : client.suspendedDevices)
        Connected<AutomaticActions>().AddCommand({.code = AAMCommand::ResumeOnline, .device = device});
    for (const int device : client.lockedDevices)
        Connected<AutomaticActions>().AddCommand({.code = AAMCommand::ReturnConnection, .device = device});
}

void AddDeviceRequests(RequestTable& table)
{
    using enum RequestHandler::Rule;
    table.Add(ZSERV_CMD_GET_DEVICES, {OnGetDevices, OnGuiThread});
    table.Add(ZSERV_CMD_GET_DEVICE_PROJECTS, {OnGetDeviceProjects, OnGuiThread});
    table.Add(ZSERV_CMD_GET_DOWNLOAD_LISTS, {OnGetDownloadLists, OnGuiThread});
    table.Add(ZSERV_MSG_DEVICE_CONFIG_CHANGED, {OnDeviceConfigChanged, OnGuiThread | CompanionOnly});
    table.Add(ZSERV_MSG_SUSPEND_DEVICE, {OnSuspendDevice, OnGuiThread | CompanionOnly});
    table.Add(ZSERV_MSG_QUERY_DEVICE_INFO, {OnQueryDeviceInfo, CompanionOnly});
    table.Add(ZSERV_MSG_RESUME_DEVICE, {OnResumeDevice, CompanionOnly});
    table.Add(ZSERV_MSG_LOCK_DEVICE, {OnLockDevice, CompanionOnly});
    table.Add(ZSERV_MSG_FILL_GAPS, {OnFillGaps, OnGuiThread | CompanionOnly});
    table.Add(ZSERV_MSG_DOWNLOAD_PROJECT, {OnDownloadProject, OnGuiThread});
    table.Add(ZSERV_MSG_START_OPC_BROWSE, {OnStartOpcBrowse, OnGuiThread});
    table.Add(ZSERV_MSG_DOWNLOAD_DEVICE_FILES, {OnDownloadDeviceFiles, OnGuiThread | CompanionOnly});
    table.Add(OutputModeMessage, {OnSetOutputMode, OnGuiThread | CompanionOnly});
    table.Add(ConfigureDeviceMessage, {OnConfigureDevice, OnGuiThread | CompanionOnly});
}
