#pragma once

#include "engine/settings/users/users.h"

#include <span>

// What a new login password must be like. Any thread. The minimum length is for the dialogs to check, since they do
// so before they compare the two entries.

enum class RuleRefusal {
    Report,
    Silent,
};

/// The allowed characters, the required kinds of characters and the blocked passwords of `rules`.
bool CheckPasswordRules(const QString& password, RuleRefusal refusal = RuleRefusal::Report,
                        const UserAdminSettings& rules = Users()->settings);

/// Whether nobody of this user ID (without an ID: of this name) has or had the password, among the users and the
/// history in force and the further ones given. Says so when it was used.
bool IsPasswordUnused(const QString& name, const QString& userId, const QString& newPassword,
                      std::span<const UserInfo> moreUsers = {}, std::span<const UserHistoryInfo> moreHistory = {});

enum class PasswordStoring {
    Stored,
    NoAccess, ///< the user file could not be locked or written; the old password stays
    UserGone,
};

/// Gives the user of this name and ID the password, in the user file as it is now, and records that in the audit trail
/// and the password history.
PasswordStoring StoreNewPassword(const QString& name, const QString& userId, const QString& password);

/// The user has been told to change it, or it is older than the renewal period.
bool IsPasswordChangeDue(const UserInfo& user, const UserAdminSettings& settings);
