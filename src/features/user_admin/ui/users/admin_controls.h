#pragma once

#include "toolkit/forms/form.h"

// What the pages and dialogs of the user administration share. GUI thread only.

inline constexpr char LoginNameTaken[] = "A user with this name already exists!";

/// A password and its verification. The stored password is a hash and cannot be shown, so both edits hold a row of dots
/// in its place, which goes with the first keystroke.
class PasswordEdits {
public:
    PasswordEdits() = default;
    PasswordEdits(Field<XEdit> password, Field<XEdit> verification, int maxLength);

    void Show(const QString& storedPassword);
    bool Agree(Qt::CaseSensitivity sensitivity) const;
    /// What was typed, unless it is the stored password.
    std::optional<QString> NewPassword() const;

    XEdit* Edit() const { return m_password; }

private:
    Field<XEdit> m_password;
    Field<XEdit> m_verification;
    QString m_stored;
};

/// Runs `body`; if it throws, logs the operation and tells the user.
void RunReported(const char* operation, const std::function<void()>& body);

/// Tells why the user file was not changed. True when the user gives his changes up; a page whose sheet can no longer
/// be cancelled would otherwise hold him for as long as the trouble lasts.
bool AskToDiscardChanges(const QString& failure);
