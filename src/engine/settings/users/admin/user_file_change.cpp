#include "engine/settings/users/admin/user_file_change.h"

#include "common/busy.h"
#include "common/log/service_message.h"
#include "engine/audit/audit_trail.h"
#include "engine/settings/login/texts.h"
#include "engine/settings/users/passwords.h"
#include "engine/settings/users/user_access.h"
#include "engine/settings/users/user_file.h"

#include <algorithm>

std::optional<QString> LockUserFile()
{
    const WaitCursor wait;
    switch (ReadUserFile({.lock = true})) {
    case UserFileResult::Refused:
        return "User file is in use and cannot be changed at this moment!";
    case UserFileResult::Failed:
        return LoadResourceText(text::NoAccessToUserFile);
    default:
        return std::nullopt;
    }
}

std::optional<QString> StoreUsers(const std::function<void(UserAdministration&)>& change)
{
    const auto before = Users();
    ChangeUsers(change);
    if (!WriteUserFile()) {
        ChangeUsers([&](UserAdministration& users) {
            static_cast<UserFileContent&>(users) = *before;
            users.userHistory = before->userHistory;
            users.session = before->session;
        });
        return CannotWriteUserFile;
    }
    ClearProjectAccessCache();
    if (Users()->userHistory != before->userHistory && !WriteUserHistoryFile())
        ServiceMessageText("Cannot write the password history!");
    return std::nullopt;
}

UserHistoryInfo MakeHistoryEntry(const UserHistoryInfo& account, const std::optional<QString>& newPassword,
                                 const std::vector<UserHistoryInfo>& history)
{
    UserHistoryInfo entry = account;
    const auto latest = std::find_if(history.rbegin(), history.rend(), [&](const UserHistoryInfo& earlier) {
        return SameName(earlier.loginName, account.loginName);
    });
    if (newPassword)
        entry.password = HashHistoryPassword(*newPassword);
    else if (latest != history.rend())
        entry.password = latest->password;
    return entry;
}

void AuditAdministration(const QString& text)
{
    TheAuditTrail().LogProjectAction(AuditAction::SettingsModified, nullptr, {text});
}
