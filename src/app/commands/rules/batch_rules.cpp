#include "app/commands/rules/rules.h"

#include "common/connector.h"
#include "common/system/program_state.h"
#include "engine/acquisition/manager/service_status.h"
#include "engine/hooks/batch_session.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/settings/users/user_access.h"

namespace {

BatchSession& Session()
{
    return Connected<BatchSession>();
}

bool IsServiceConfigurable(const ServiceStatus& status)
{
    return status.state >= ServiceState::Running;
}

/// No session runs, here or where this instance is attached.
bool IsSessionIdle()
{
    if (!IsServiceClient())
        return !Session().IsActive() && !Session().RemoteConnection();
    const ServiceStatus status = ReadServiceStatus();
    return !status.sessionActive && IsServiceConfigurable(status);
}

bool MayConfigureSession()
{
    return Session().IsLoaded() && IsSessionIdle() && CheckUserRight(Right::ConfigureSession) &&
           (!IsServiceClient() || !ReadServiceStatus().sessionFile.isEmpty());
}

bool CanStopSession()
{
    if (!IsServiceClient())
        return Session().IsActive() && Session().RunningBatchCount() == 0;
    const ServiceStatus status = ReadServiceStatus();
    return status.sessionActive && status.runningBatches == 0 && IsServiceConfigurable(status);
}

bool MayLink(bool linked)
{
    return !IsServiceClient() && Session().RemoteConnection().has_value() == linked &&
           CheckUserRight(Right::RemoteBatchSession);
}

} // namespace

void SetBatchRules()
{
    SetRule(Cmd::NewSession, [] { return IsSessionIdle() && CheckUserRight(Right::NewSession); });
    SetRule(Cmd::LoadSession, [] { return IsSessionIdle() && CheckUserRight(Right::LoadSession); });
    SetRule(Cmd::SessionConfiguration, MayConfigureSession);
    SetRule(Cmd::StartSession,
            [] { return Session().IsLoaded() && IsSessionIdle() && CheckUserRight(Right::RunSession); });
    SetRule(Cmd::StopSession, [] { return CanStopSession() && CheckUserRight(Right::QuitSession); });
    SetRule(Cmd::OpenBatchDatabase, NeedsRight(Right::LoadBatchDatabase));
    SetRule(
        Cmd::ConnectRemoteSession, [] { return CountConfiguredRemoteSessions() > 0 && MayLink(false); }, Lock::Ignored);
    SetRule(
        Cmd::DisconnectRemoteSession, [] { return MayLink(true); }, Lock::Ignored);
}
