#pragma once

// Drivers have no windows. The user interface enters their dialogs here at start-up, and a command that its driver
// leaves unhandled opens the dialog entered for it. GUI thread.

#include "drivers/kit/driver.h"

#include <functional>

/// Runs modally. True when the user accepted it.
using DriverDialog = std::function<bool(const DriverCall&)>;

/// `command` is `DEV_CMD_SETTINGS_DIALOG`, `DEV_CMD_SEND_USER_COMMAND` or another that ends in a dialog.
void RegisterDriverDialog(DeviceCommand command, const std::vector<DeviceType>& types, const DriverDialog& dialog);
/// `DEV_STATUS_CONTINUE` or `DEV_STATUS_CANCELLED`; `NotHandled` when the command has no dialog for the device's type.
DriverAnswer RunDriverDialog(const DriverCall& call);
