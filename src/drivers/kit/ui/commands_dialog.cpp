#include "drivers/kit/ui/commands_dialog.h"

#include "common/prompts.h"
#include "platform/code_page.h"

namespace {

constexpr int LongestTypedCommand = 80;

} // namespace

DeviceCommandsDialog::DeviceCommandsDialog(const UiText& title, int deviceIndex,
                                           const std::vector<CommandButton>& buttons, const UserCommandOptions& options)
    : XDialog(title, nullptr, DialogButtons::Ok), index(deviceIndex), m_options(options)
{
    AddButton(IdSendText, "Send text string", [this] { SendTypedText(); });
    QByteArrayView group;
    std::optional<Form> row;
    for (const CommandButton& button : buttons) {
        const std::function<void()> send = [this, button] { SendCommand(button.command, button.description); };
        const std::function<void()>& onClick = button.action ? button.action : send;
        if (QByteArrayView(button.group).isEmpty()) {
            AddButton(button.id, button.caption, onClick).SetEnabled(button.enabled);
            continue;
        }
        if (std::exchange(group, button.group) != button.group)
            row.emplace(Body().Group(button.group).Row());
        row->Button(button.id, button.caption, onClick).SetEnabled(button.enabled);
    }
    OkButton()->setText("Close");
}

void DeviceCommandsDialog::SendCommand(const QByteArray& command, std::optional<Text> description)
{
    SendUserCommand(index, command, description, m_options);
}

void DeviceCommandsDialog::SendTypedText()
{
    const std::optional<QString> typed = ShowInputWindow({.maxLength = LongestTypedCommand});
    if (typed && !typed->isEmpty())
        SendCommand(ToCodePage(*typed), std::nullopt);
}
