#pragma once

// A controller logs its operator in at units of the batch session, whose batches then start and stop in his name.

#include "engine/settings/login/login_guard.h"
#include "features/external_control/ecs_info.h"

struct EcsLogin {
    LoginAttempt attempt;
    std::vector<int> units = {};
    std::vector<Right> rights = {}; ///< needed for each unit's project
};

/// Clears the password and the unit mask.
EcsLogin TakeEcsLogin(ECSInfo& image);
/// The first of the units gets the result. A refusal logs that user out at all of them. A controller would take a late
/// answer for a broken line, so it gets the refusals of the guard's pauses at once. Any thread.
void LogInAtUnits(const EcsLogin& login, LoginGuard& guard);
