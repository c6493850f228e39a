#pragma once

#include "engine/settings/users/project_owners.h"
#include "engine/settings/users/rights.h"

#include <QString>
#include <QUuid>

#include <cstdint>

// The gate in front of every operation that needs a right or touches a project. Any thread.

class CProject;
enum class SecurityLevel : int;

/// Whom a login decision accepted. Servers keep it with their sessions.
class UserCode {
public:
    static constexpr UserCode Administrator(int slot) { return UserCode(AdministratorBit | slot); }
    static constexpr UserCode TableUser(int index) { return UserCode(index); }
    /// Has no record, so his rights can only be checked by his name.
    static constexpr UserCode DirectoryUser() { return UserCode(DirectoryUserValue); }

    constexpr bool IsDirectoryUser() const { return m_value == DirectoryUserValue; }
    constexpr bool IsAdministrator() const { return m_value >= 0 && (m_value & AdministratorBit) != 0; }
    /// The slot, or the index in the user table.
    constexpr int Index() const { return m_value & IndexMask; }
    constexpr int Raw() const { return m_value; }

    bool operator==(const UserCode&) const = default;

private:
    static constexpr int AdministratorBit = 0x800000;
    static constexpr int IndexMask = 0xFFFFF;
    static constexpr int DirectoryUserValue = -2;

    constexpr explicit UserCode(int value) : m_value(value) {}

    int m_value;
};

/// Whether a check heeds the rights that are denied to everybody.
enum class DeniedRights {
    Apply,
    Ignore,
};

/// Whether the logged-in user holds the right and, with a project, may handle it. True while nobody is logged in.
bool CheckUserRight(Right right, const CProject* project = nullptr, DeniedRights denied = DeniedRights::Apply);

/// The same for another user, who is judged by his own rights whoever works at the desktop. An empty name is nobody,
/// and holds no right while the user administration is on.
bool CheckUserRight(Right right, const CProject* project, const QString& userName,
                    DeniedRights denied = DeniedRights::Apply);
bool CheckUserRight(Right right, const CProject* project, UserCode user, DeniedRights denied = DeniedRights::Apply);

/// Whether the user whom a client of the remote server names may do that here. Somebody whom this computer knows has no
/// more rights than here. Others are left to the client's own user administration, unless it must be the same as this
/// one. An empty name stands for the client's program itself.
bool CheckClientUserRight(Right right, const CProject* project, const QString& userName);

/// Whether the logged-in (or last) user may see an alarm of these groups; bit 0 is group "A".
bool HasAnyRightOfSet(std::uint32_t alarmGroupBits);

/// The highest level of the person's user record and directory groups.
SecurityLevel GetProjectAccessLevel(const QString& name);

/// Whether the logged-in user, or the given one, may handle a project of these owners.
bool CheckProjectAccess(const ProjectOwners& owners);
bool CheckProjectAccess(const ProjectOwners& owners, const QString& userName, const QString& userId);

enum class AccessRefusal {
    Report,
    Silent,
};

/// The same for a project that is not open. A missing file is allowed; an unreadable one is refused without a message.
bool CheckProjectFileAccess(const QString& path, AccessRefusal refusal = AccessRefusal::Report);

/// Decided once per login and project, for callers that ask for every alarm.
bool CheckProjectAccessCached(const CProject& project);
/// For a project of a remote server, which is asked. A server that cannot be asked means no, for this time.
bool CheckProjectAccessCached(int connection, const QUuid& projectGuid);
void ClearProjectAccessCache();
