#pragma once

#include "engine/hooks/remote_targets.h"
#include "features/screens/button_actions.h"

/// Carries out what the buttons of a remote client's process screen ask for.
class ClientButtons final : public RemoteScreenActions {
public:
    void ExecuteScreenAction(const RemoteScreenAction& action, const QUuid& projectGuid) override
    {
        // Only a script has a text: a client sends the result of a formula.
        if (static_cast<SWButtonAction>(action.kind) == SWButtonAction::Script)
            ExecuteButtonAction({action.kind, action.lines.mid(0, 1), action.value, action.lines.value(1)}, projectGuid,
                                action.user);
        else
            ExecuteButtonAction({action.kind, action.lines, action.value}, projectGuid, action.user);
    }
};
