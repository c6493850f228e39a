#include "features/alarms/actions/device_command_queue.h"

#include "common/connector.h"
#include "common/log/log.h"
#include "common/strings/string_lists.h"
#include "drivers/kit/management/device_editing.h"
#include "engine/acquisition/engine/device_control.h"
#include "engine/devices/connection/device_connection.h"
#include "engine/devices/connection/device_suspension.h"
#include "engine/devices/connection/network_links.h"
#include "engine/devices/ports/xnet.h"
#include "engine/devices/table/device_table.h"
#include "engine/hooks/remote_server.h"

#include <QScopeGuard>

namespace {

constexpr int MostReopenAttempts = 32;
constexpr std::size_t MostWaitingCommands = 2000;

void Reply(const AAMCommandInfo& command, int value, int extra = 0)
{
    RemoteServer& server = Connected<RemoteServer>();
    const int client = server.ZServFindClient(command.requester);
    if (client != RemoteServer::NoClient)
        server.ZServSendToClient(client, ZCLIENT_MSG_DEVICE_ANSWER,
                                 {.projectGuid = command.question, .value = value, .extra = extra});
}

void ChangeSuspension(const AAMCommandInfo& command)
{
    SuspendOptions options{.quietTest = true};
    const QStringList lines = SplitString(command.text, u'\n', true);
    if (lines.size() >= 2) {
        options.userId = lines[0];
        options.userName = lines[1];
    }
    const auto mode = static_cast<SuspendMode>(command.value);
    const bool known = mode >= SuspendMode::Running && mode <= SuspendMode::Skipped;
    const bool done = known && SuspendDevice(command.device, mode, options);
    Reply(command, done, static_cast<int>(GetDevice(command.device).EffectiveSuspendMode()));
}

} // namespace

void DeviceCommandQueue::Add(const AAMCommandInfo& command)
{
    if (command.code == AAMCommand::ResumeOnline)
        return ResumeOnline(command.device);
    std::scoped_lock lock(m_mutex);
    if (m_commands.size() < MostWaitingCommands)
        m_commands.push_back(command);
}

std::optional<AAMCommandInfo> DeviceCommandQueue::TakeFirst()
{
    std::scoped_lock lock(m_mutex);
    if (m_commands.empty())
        return std::nullopt;
    AAMCommandInfo command = std::move(m_commands.front());
    m_commands.pop_front();
    if (command.code == AAMCommand::SuspendOnline)
        m_suspending = command.device;
    return command;
}

/// A client that gives up before its request has had its turn must not leave the device suspended for ever.
void DeviceCommandQueue::ResumeOnline(int device)
{
    std::unique_lock lock(m_mutex);
    const auto waiting = std::ranges::find_if(m_commands, [device](const AAMCommandInfo& command) {
        return command.code == AAMCommand::SuspendOnline && command.device == device;
    });
    if (waiting != m_commands.end()) {
        m_commands.erase(waiting);
    } else if (m_suspending == device) {
        ++m_resumesDue;
    } else {
        lock.unlock();
        ResumeDevice(device);
    }
}

void DeviceCommandQueue::EndSuspending()
{
    std::unique_lock lock(m_mutex);
    const std::optional<int> device = std::exchange(m_suspending, std::nullopt);
    const int resumes = std::exchange(m_resumesDue, 0);
    lock.unlock();
    for (int resume = 0; resume < resumes; ++resume)
        ResumeDevice(*device);
}

bool DeviceCommandQueue::HasCommands()
{
    std::scoped_lock lock(m_mutex);
    return !m_commands.empty();
}

void DeviceCommandQueue::HandleCommands()
{
    const std::optional<AAMCommandInfo> command = TakeFirst();
    if (!command)
        return;
    const auto end = qScopeGuard([this] { EndSuspending(); });
    if (IsConfiguredDevice(command->device))
        Execute(*command);
    else if (command->code != AAMCommand::QueryDeviceInfo)
        Reply(*command, false);
}

void DeviceCommandQueue::Execute(const AAMCommandInfo& command)
{
    switch (command.code) {
    case AAMCommand::SuspendDevice:
        ChangeSuspension(command);
        break;
    case AAMCommand::QueryDeviceInfo:
        QueryInfo(command.device);
        break;
    case AAMCommand::SuspendOnline:
        SuspendOnline(command.device);
        Reply(command, GetDevice(command.device).onlineSuspendCount);
        break;
    case AAMCommand::ResumeOnline:
        break;
    case AAMCommand::SuspendConnection:
        if (command.value != 0)
            Reply(command, SuspendConnection(command.device));
        else
            ResumeConnection(command);
        break;
    case AAMCommand::ReturnConnection:
        if (m_takenConnections.contains(command.device))
            ResumeConnection(command);
        break;
    }
}

void DeviceCommandQueue::QueryInfo(int device)
{
    if (GetDevice(device).openState == OpenState::Open)
        QueryDeviceInfo(device);
    else
        m_queryOnOpen.insert(device);
}

bool DeviceCommandQueue::SuspendConnection(int device)
{
    WriteTrace("Suspend connection", GetDevice(device).name);
    ShareNetworkConnection(device);
    const std::shared_ptr<XNet> link = GetDeviceNetConnection(device);
    if (!link || !link->IsConnected())
        return false;
    SuspendOnline(device);
    // The measurement must stay away until the client gives the connection back.
    CloseDevice(device, {.force = true, .resume = false});
    m_failedReopens.erase(device);
    m_takenConnections.insert(device);
    return true;
}

void DeviceCommandQueue::ResumeConnection(const AAMCommandInfo& command)
{
    const int device = command.device;
    // The device is taken from the measurement already; an ordinary open would take it a second time.
    const bool opened = OpenDevice(device, OpenForMeasurement) == OpenResult::Ok;
    if (opened && m_queryOnOpen.erase(device) > 0)
        QueryDeviceInfo(device);
    if (!opened && ++m_failedReopens[device] < MostReopenAttempts) {
        Add(command);
        return;
    }
    m_takenConnections.erase(device);
    ResumeDevice(device);
    Reply(command, opened);
}
