#include "features/user_admin/ui/login/dialog_update_password.h"

#include "common/format.h"
#include "common/log/service_message.h"
#include "common/prompts.h"
#include "engine/settings/login/texts.h"
#include "engine/settings/users/users.h"

DialogUpdatePassword::DialogUpdatePassword(bool forced) : XDialog("New password")
{
    constexpr int MaxPasswordLength = 30;
    constexpr int DialogWidth = 360;
    SetInitialSize(DialogWidth);
    Body().Label("The system requires, that you\nchange your current password!", IdForcedText).SetVisible(forced);
    m_password = Body().Password(IdNewPassword, "New password:").MaxLength(MaxPasswordLength);
    m_verification = Body().Password(IdVerification, "Verification:").MaxLength(MaxPasswordLength);
    CancelButton().SetVisible(!forced);
}

void DialogUpdatePassword::OnOK()
{
    const QString entered = m_password->text();
    const bool confirmed = entered == m_verification->text();
    m_password->clear();
    m_verification->clear();
    m_password->setFocus();

    if (const int minimum = Users()->settings.minPasswordLength; entered.size() < minimum) {
        ShowMessage(Format(text::PasswordNeedsCharacters, minimum));
    } else if (!confirmed) {
        ServiceMessage(text::PasswordsNotEqual);
    } else {
        newPassword = entered;
        EndDialog(IdOk);
    }
}
