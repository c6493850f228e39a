#pragma once

#include "engine/hooks/settings_dialogs.h"
#include "toolkit/dialogs/x_dialog.h"

class SAVListCtrl;

/// One action of a level, and whether it is to be written.
struct ActionSlotChoice {
    bool set = false;
    int action = 0;
};

class DialogSetAlarmActions : public XDialog {
public:
    static constexpr std::array IdSet{2757, 2758, 2760, 2762, 2765};

    /// Changes `choices` on OK.
    DialogSetAlarmActions(const CProject& project, std::array<ActionSlotChoice, ActionsPerLevel>& choices);
};

/// Asks what is to be written into the standard levels of several channels.
class DialogSetAlarmValues : public XDialog {
public:
    static constexpr int IdList = 4049;

    enum Column : int {
        Level,
        SetOn,
        On,
        SetType,
        Type,
        SetValue,
        Value,
        SetColour,
        Colour,
        SetDelay,
        Delay,
        SetHysteresis,
        Hysteresis,
        SetLog,
        Log,
        SetGroups,
        Groups,
        Actions,
    };

    explicit DialogSetAlarmValues(const CProject& project);

    /// The result, after OK.
    AlarmBlockChanges changes;

protected:
    bool OnValidate() override;

private:
    const CProject& m_project;
    SAVListCtrl* m_list;
};
