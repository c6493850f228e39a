#pragma once

#include "drivers/kit/recorder/user_commands.h"
#include "toolkit/dialogs/x_dialog.h"

struct CommandButton {
    const char* group; ///< "Computation:". The buttons of a group follow one another; without one it stands below.
    int id;
    const char* caption;
    QByteArray command = {};              ///< Without its line end.
    std::optional<Text> description = {}; ///< For the audit trail.
    bool enabled = true;
    std::function<void()> action = {}; ///< In place of sending the command.
};

/// The commands dialog of an instrument: its table of buttons, "Send text string" and "Close". GUI thread.
class DeviceCommandsDialog : public XDialog {
public:
    static constexpr int IdSendText = 3848;

    DeviceCommandsDialog(const UiText& title, int deviceIndex, const std::vector<CommandButton>& buttons,
                         const UserCommandOptions& options = {});

protected:
    /// `SendUserCommand`, unless the family sends in its own way.
    virtual void SendCommand(const QByteArray& command, std::optional<Text> description);

    const int index;

private:
    void SendTypedText();

    const UserCommandOptions m_options;
};
