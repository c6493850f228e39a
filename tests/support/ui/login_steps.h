#pragma once

#include "features/user_admin/ui/login/login_dialog.h"
#include "support/ui/dialog_driver.h"

/// A DialogDriver's step for the login dialog.
inline DialogDriver::Step LogIn(const QString& name, const QString& userId, const QString& password)
{
    return [=](QWidget& dialog) {
        Type(dialog, LoginDialog::IdUserName, name);
        Type(dialog, LoginDialog::IdUserId, userId);
        Type(dialog, LoginDialog::IdPassword, password);
        Click(dialog, IdOk);
    };
}
