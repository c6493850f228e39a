#include "workbench/main/readiness.h"

#include "common/system/program_state.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/settings/startup/last_settings.h"
#include "toolkit/dialogs/auto_logout.h"

bool IsReadyForCommands()
{
    // Only a normal desktop instance restores what "Smart quit" left; any other would stay locked for good.
    const bool restorePending = LastSettings()->smartQuitRestart && IsNormalMode() && !IsServiceMode();
    return !TheDAManager().IsResuming() && !restorePending && AutoLogoutState() != AutoLogout::Expired;
}
