// A client's link: who it is, what it watches and how often.

#include "common/format.h"
#include "common/log/log.h"
#include "common/system/program_state.h"
#include "common/time/clock.h"
#include "engine/acquisition/alarms/online_alarms.h"
#include "engine/project/model/project.h"
#include "features/remote/server/connection_thread.h"
#include "features/remote/server/zserv_module.h"
#include "features/remote/server/zserv_request.h"
#include "features/remote/wire/remote_records.h"

namespace {

constexpr int SuspendTraceCategory = 888;

void OnConnect(ZServRequest& request)
{
    if (request.header.p5 != 0) {
        RequireOfPeer(request.client->isLocal);
        request.client->serviceCompanion = true;
    }
    request.valueA = RemoteProtocolVersion;
    request.valueB = 1;
    request.reply = WireText(Format("%d,0,0,0,0,0", IsServiceMode()));
}

void OnKeepAlive(ZServRequest& request)
{
    if (request.header.p5 > 0)
        request.client->waitsUntil = GetPerformanceSeconds() + request.header.p5;
}

void OnGetClientId(ZServRequest& request)
{
    request.valueA = request.client->id;
}

void OnSetUpdateInterval(ZServRequest& request)
{
    request.client->updateInterval = CheckedIndex(request.Reader().Get<std::int32_t>(), INT_MAX);
}

void OnSetHistoryScans(ZServRequest& request)
{
    request.client->maxScansPerPass = std::max(CheckedIndex(request.Reader().Get<std::int32_t>(), INT_MAX), 1);
}

void StartOnline(ZServRequest& request)
{
    const std::shared_ptr<CProject> project = request.Project();
    if (!project)
        return;
    const std::scoped_lock lock(project->remote.lock);
    SetConnectInfo(*project, {.clientId = request.client->id, .initialFill = true, .active = true});
    project->remote.lastWatchStart = GetPerformanceSeconds();
}

void StopOnline(ZServRequest& request)
{
    if (const std::shared_ptr<CProject> project = request.Project())
        RemoveWatcher(*project, request.client->id);
}

void OnSetAlarmTransmission(ZServRequest& request)
{
    request.client->alarmTransmission = request.header.p5 != 0;
    if (request.header.p5 != 0 && !GetAlarmMessageList().empty())
        request.client->alarmListChanged = true;
}

void OnSuspendOrResume(ZServRequest& request)
{
    request.client->suspended = static_cast<ZServMessage>(request.header.code) == ZSERV_MSG_SUSPEND_THREADS;
    TraceCategory(SuspendTraceCategory, request.client->suspended ? "zserv suspended" : "zserv resumed");
}

void OnPostMessage(ZServRequest& request)
{
    request.server.inbox.ZServPostMessageInfo(
        {request.header.Code(),
         {.projectGuid = request.header.guid, .text = BeforeZero(request.payload).toByteArray()}});
}

} // namespace

void RemoveWatcher(CProject& project, int clientId)
{
    const std::scoped_lock lock(project.remote.lock);
    std::erase_if(project.remote.connections, [=](const auto& watcher) { return watcher.clientId == clientId; });
}

void AddLinkRequests(RequestTable& table)
{
    table.Add(ZSERV_CMD_CONNECT, {OnConnect});
    table.Add(ZSERV_CMD_GET_CLIENT_ID, {OnGetClientId});
    table.Add(ZSERV_MSG_SET_UPDATE_INTERVAL, {OnSetUpdateInterval});
    table.Add(ZSERV_MSG_SET_HISTORY_SCANS, {OnSetHistoryScans});
    table.Add(ZSERV_MSG_KEEP_ALIVE, {OnKeepAlive});
    table.Add(ZSERV_MSG_START_SURVEILLANCE, {StartOnline});
    table.Add(ZSERV_MSG_STOP_SURVEILLANCE, {StopOnline});
    table.Add(ZSERV_MSG_SET_ALARM_TRANSMISSION, {OnSetAlarmTransmission});
    table.Add(ZSERV_MSG_SUSPEND_THREADS, {OnSuspendOrResume});
    table.Add(ZSERV_MSG_RESUME_THREADS, {OnSuspendOrResume});
    table.Add(ZSERV_MSG_POST_MESSAGE, {OnPostMessage});
}
