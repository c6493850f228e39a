#include "features/project_editor/ui/grid/dialogs/tag_management_dialog.h"

#include "common/format.h"
#include "features/project_editor/texts.h"
#include "features/project_editor/ui/grid/texts.h"

DialogTagManagement::DialogTagManagement(TagManagement& settings) : XDialog("Receiving of device settings:")
{
    SetHelpContext(text::TagManagementTopic.id);
    UiTexts targets{text::Tag, text::Comment};
    for (int number = 1; number <= UserColumnCount; ++number)
        targets << Format("%s %d", text::GridUserColumn, number);

    Form options = Body().Group("Settings:");
    options.Choice(IdTarget, "Place device tags in:", settings.targetColumn, targets);
    options.Check(IdUpdateAutomatically, "Update column automatically when channel has been changed",
                  settings.updateAutomatically);
    options.Check(IdUseLockedSetups, "Use locked setups instead of online communication (if possible)",
                  settings.useLockedSetups);

    Form actions = Body().Group("Actions:");
    const auto add = [&](int id, const char* caption, Action action) {
        auto* button = new XButton(caption);
        button->setAutoDefault(false);
        button->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
        connect(button, &QPushButton::clicked, this, [this, action] {
            if (SaveFields())
                EndDialog(action);
        });
        actions.Add(id, button);
    };
    add(IdReceiveAll, "Receive tag information from all devices", ReceiveAll);
    add(IdSetAll, "Set tag information for all channels", SetAll);
    add(IdReceiveSelected, "Receive tag information from selected devices", ReceiveSelected);
    add(IdSetSelected, "Set tag information for selected channels", SetSelected);
}
