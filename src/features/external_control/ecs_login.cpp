#include "features/external_control/ecs_login.h"

#include "features/batch/session/batch_manager.h"

namespace {

constexpr int BitsPerRegister = 16;
constexpr Right RightsByBit[] = {Right::StartBatch, Right::StopBatch, Right::SetupBatch};

bool IsBitSet(const ECSInfo& image, int firstRegister, int bit)
{
    return (image.registers[firstRegister + bit / BitsPerRegister] >> bit % BitsPerRegister & 1) != 0;
}

/// Whether somebody who was accepted under the name that he has typed now is kept as that one.
bool IsKeptAs(const QString& kept, const QString& typed)
{
    const auto users = Users();
    for (int slot = 0; slot < AdministratorSlotCount; ++slot) {
        if (kept == GetAdministratorLoginName(slot) && typed == users->settings.administrators.at(slot).ldapLogin)
            return true;
    }
    return SameName(kept, typed);
}

/// An administrator's rights go by one spelling of his name, which need not be what he has typed.
QString NameForRights(const LoginDecision& decision, const QString& typed)
{
    if (!decision.user.IsAdministrator())
        return typed;
    const int slot = decision.user.Index();
    const QString own = GetAdministratorLoginName(slot);
    const QString byDirectory = Users()->settings.administrators.at(slot).ldapLogin;
    return IsAdministrator(own) || byDirectory.isEmpty() ? own : byDirectory;
}

/// Who is accepted, as his rights are asked for later.
std::optional<QString> AcceptedName(const EcsLogin& login, LoginGuard& guard)
{
    const LoginDecision decision = guard.Check(login.attempt);
    if (!decision.IsAccepted())
        return std::nullopt;
    bool anyProject = false;
    for (const int unit : login.units) {
        const std::shared_ptr<CProject> project = TheBatchManager().UnitProject(unit);
        const auto holds = [&](Right right) {
            return decision.user.IsDirectoryUser() ? CheckUserRight(right, project.get(), decision.loginName)
                                                   : CheckUserRight(right, project.get(), decision.user);
        };
        if (project && !std::ranges::all_of(login.rights, holds))
            return std::nullopt;
        anyProject |= project != nullptr;
    }
    return anyProject ? std::optional(NameForRights(decision, login.attempt.name)) : std::nullopt;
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

void LogInAtUnits(const EcsLogin& login, LoginGuard& guard)
{
    if (login.units.empty())
        return;
    const std::optional<QString> accepted = AcceptedName(login, guard);
    TheBatchManager().Change([&](BatchSessionInfo& session) {
        for (const int unit : login.units) {
            if (!session.HasUnit(unit))
                continue;
            BatchUnitRequest& request = session.units[unit].request;
            if (accepted)
                request.userName = *accepted;
            else if (IsKeptAs(request.userName, login.attempt.name))
                request.userName.clear();
            if (unit == login.units.front())
                request.loginResult = accepted ? BatchRequestResult::Accepted : BatchRequestResult::Refused;
        }
    });
}
