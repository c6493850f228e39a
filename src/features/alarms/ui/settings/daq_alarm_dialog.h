#pragma once

#include "engine/hooks/settings_dialogs.h"
#include "toolkit/dialogs/x_dialog.h"

#include <span>

class FormTable;

/// What an operator may change of the alarms of a running project.
struct DaqAlarmPermissions {
    std::array<bool, StandardLevelCount> levels{};
    bool onOff = false;
    bool type = false;
    bool value = false;
    bool delay = false;
};

/// From the project's list of user levels and the rights of the logged-in user.
DaqAlarmPermissions GetDaqAlarmPermissions(const CProject& project);

/// "Alarm settings for selected channels". It changes nothing and checks nothing: the caller applies `Changes()`.
class DialogDaqAlarmSettings : public XDialog {
public:
    using Ids = std::array<int, StandardLevelCount>;
    static constexpr Ids IdOnOff{2742, 2740, 2738, 2736, 2725, 2726, 2755, 2756};

    DialogDaqAlarmSettings(const CProject& project, std::span<const int> channelNumbers,
                           const DaqAlarmPermissions& permissions);

    /// After OK: `enabled`, `type`, `valueText` and `delayText`, as far as the user has changed what the dialog showed.
    /// The rest may have been set by somebody else meanwhile.
    AlarmBlockChanges Changes() const;

private:
    /// Entry 0 of the two lists is "No change".
    struct Row {
        int onOff = 0;
        int type = 0;
        QString value;
        QString delay;
    };

    void AddRow(FormTable& table, int level, const Channel* single, const DaqAlarmPermissions& permissions);

    std::array<Row, StandardLevelCount> m_rows;
    std::array<Row, StandardLevelCount> m_shown;
};
