#pragma once

// A command that the user sends to a recorder from its commands dialog (ui/commands_dialog.h). GUI thread.

#include "common/text.h"

#include <QByteArray>

#include <optional>

struct UserCommandOptions {
    bool askWhenInUse = true;
    double leastTimeout = 0;
    bool answeredOnBus = true;
};

/// Sends it with a line end and tells the user the outcome. An accepted one goes to the audit trail, under its
/// description or else as it is. True when it was accepted.
bool SendUserCommand(int index, const QByteArray& command, std::optional<Text> description = {},
                     const UserCommandOptions& options = {});
/// What follows the exchange, for a family that sends in its own way. `answer` is shown in place of "not sent".
void ReportUserCommand(int index, const QByteArray& command, std::optional<Text> description, bool accepted,
                       const QString& answer = {});
