#include "features/external_control/ecs_login.h"

#include "features/batch/session/batch_manager.h"

namespace {

constexpr int BitsPerRegister = 16;
constexpr Right RightsByBit[] = {Right::StartBatch, Right::StopBatch, Right::SetupBatch};

bool IsBitSet(const ECSInfo& image, int firstRegister, int bit)
{
    return (image.registers[firstRegister + bit / BitsPerRegister] >> bit % BitsPerRegister & 1) != 0;
}

bool IsAccepted(const EcsLogin& login)
{
    const LoginDecision decision = CheckLogin(login.attempt);
    if (!decision.IsAccepted())
        return false;
    bool anyProject = false;
    for (const int unit : login.units) {
        const std::shared_ptr<CProject> project = TheBatchManager().UnitProject(unit);
        const auto holds = [&](Right right) {
            return decision.user.IsDirectoryUser() ? CheckUserRight(right, project.get(), decision.loginName)
                                                   : CheckUserRight(right, project.get(), decision.user);
        };
        if (project && !std::ranges::all_of(login.rights, holds))
            return false;
        anyProject |= project != nullptr;
    }
    return anyProject;
}

} // namespace

EcsLogin TakeEcsLogin(ECSInfo& image)
{
    EcsLogin login{{image.TextOf(ecs::UserName), image.TextOf(ecs::UserId), image.TextOf(ecs::Password)}};
    for (int unit = 0; unit < ecs::UnitMask.count * BitsPerRegister; ++unit) {
        if (IsBitSet(image, ecs::UnitMask.first, unit) && TheBatchManager().HasUnit(unit))
            login.units.push_back(unit);
    }
    for (int bit = 0; const Right right : RightsByBit) {
        if (IsBitSet(image, ecs::RightsMask, bit++))
            login.rights.push_back(right);
    }
    image.Clear(ecs::Password);
    image.Clear(ecs::UnitMask);
    return login;
}

void LogInAtUnits(const EcsLogin& login)
{
    if (login.units.empty())
        return;
    const bool accepted = IsAccepted(login);
    TheBatchManager().Change([&](BatchSessionInfo& session) {
        for (const int unit : login.units) {
            if (!session.HasUnit(unit))
                continue;
            BatchUnitRequest& request = session.units[unit].request;
            if (accepted)
                request.userName = login.attempt.name;
            else if (request.userName == login.attempt.name)
                request.userName.clear();
            if (unit == login.units.front())
                request.loginResult = accepted ? BatchRequestResult::Accepted : BatchRequestResult::Refused;
        }
    });
}
