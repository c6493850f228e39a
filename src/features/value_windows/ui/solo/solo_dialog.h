#pragma once

#include "engine/project/model/channels/channel_renumbering.h"
#include "engine/project/windows/live_settings.h"
#include "toolkit/dialogs/x_dialog.h"

class CProject;

/// Edits `settings`, which count only after OK. The tiles are left to the caller.
class DialogSoloWindowSettings : public XDialog {
public:
    static constexpr int IdFont = 3660;
    static constexpr int IdAutomaticSize = 2757;
    static constexpr int IdAlarmIndicators = 3281;
    static constexpr int IdChannels = 3612;
    static constexpr int IdTag = 3638;
    static constexpr int IdComment = 2720;

    DialogSoloWindowSettings(CProject& project, SoloViewSettings initial);

    /// Others may insert or remove channels while the dialog is open.
    void FollowChannels();

    SoloViewSettings settings;
    /// 0-based positions, once the user has chosen channels.
    std::optional<std::vector<int>> chosenChannels;

private:
    void ChooseChannels(CProject& project);

    EditedChannels m_edited;
};
