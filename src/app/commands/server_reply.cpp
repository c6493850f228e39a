#include "app/commands/server_reply.h"

#include "common/busy.h"
#include "common/connector.h"
#include "common/time/clock.h"
#include "engine/hooks/remote_client.h"
#include "engine/hooks/script_host.h"
#include "platform/stop_signal.h"
#include "workbench/main/command_lock.h"

std::optional<RemotePayload> WaitForServerReply(const QUuid& projectGuid, ZClientMessage reply)
{
    constexpr double PatienceSeconds = 120;
    constexpr int StepMilliseconds = 50;
    const CommandLock lock;
    for (double start = GetPerformanceSeconds();
         GetPerformanceSeconds() < start + PatienceSeconds && !platform::IsStopRequested();) {
        if (auto answer = Connected<RemoteClient>().ZClientTakeMessage(projectGuid, reply))
            return answer;
        SleepMilliseconds(StepMilliseconds);
        PumpOneMessage();
        if (Connected<ScriptHost>().TakeReplyWaitRestart())
            start = GetPerformanceSeconds();
    }
    return std::nullopt;
}
