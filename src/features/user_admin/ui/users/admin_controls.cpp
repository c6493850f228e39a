#include "features/user_admin/ui/users/admin_controls.h"

#include "common/log/guarded.h"
#include "common/log/service_message.h"
#include "common/texts.h"
#include "engine/settings/users/passwords.h"

namespace {

/// No password may contain it.
constexpr QChar Dot = u'\u2022';
constexpr int DotCount = 8;

QString Dots()
{
    return {DotCount, Dot};
}

} // namespace

PasswordEdits::PasswordEdits(Field<XEdit> password, Field<XEdit> verification, int maxLength)
    : m_password(password.MaxLength(maxLength)), m_verification(verification.MaxLength(maxLength))
{
    for (XEdit* edit : {&*password, &*verification}) {
        QObject::connect(edit, &QLineEdit::textEdited, edit, [edit](QString text) {
            if (text.contains(Dot))
                edit->setText(text.remove(Dot));
        });
    }
}

void PasswordEdits::Show(const QString& storedPassword)
{
    m_stored = storedPassword;
    m_password->setText(m_stored.isEmpty() ? QString() : Dots());
    m_verification->setText(m_password->text());
}

bool PasswordEdits::Agree(Qt::CaseSensitivity sensitivity) const
{
    return m_password->text().compare(m_verification->text(), sensitivity) == 0;
}

std::optional<QString> PasswordEdits::NewPassword() const
{
    const QString typed = m_password->text();
    if (typed == Dots() || PasswordMatches(m_stored, typed))
        return std::nullopt;
    return typed;
}

void RunReported(const char* operation, const std::function<void()>& body)
{
    if (!Guarded(operation, body))
        ServiceMessage(text::OperationFailed);
}

bool AskToDiscardChanges(const QString& failure)
{
    return ShowRequestDialog(text::ZelkMessage, failure, "Back", "Discard changes",
                             {.style = RequestStyle::NoCancel, .icon = PromptIcon::Warning}) == REQ_NO;
}
