#pragma once

class QObject;

/// Marks, while it lives, a command that was given by a menu item, a button or a key. GUI thread only.
class RunningCommand {
public:
    RunningCommand();
    ~RunningCommand();
    RunningCommand(const RunningCommand&) = delete;
    RunningCommand& operator=(const RunningCommand&) = delete;
};

/// For a menu, which must outlive its command: Qt still writes to it when the command returns. `deleteLater` alone
/// would leave it to the event loop of a dialog that the command has opened.
void DeleteAfterCommands(QObject& object);
