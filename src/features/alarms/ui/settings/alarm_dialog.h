#pragma once

#include "engine/project/model/settings/alarm_action.h"
#include "toolkit/dialogs/x_dialog.h"

class CProject;

/// The project's alarm actions and its other alarm settings. OK stores them together with the channels' references to
/// the actions; Cancel changes neither.
class AlarmDialog : public XDialog {
public:
    enum : int {
        IdActions = 2959,
        IdAddMessage = 3277,
        IdAddOutput = 3518,
        IdAddSms = 3516,
        IdAddEmail = 3520,
        IdAddScript = 3223,
        IdAddImage = 3224,
        IdEdit = 3254,
        IdDelete = 3279,
        IdUseAlarmFile = 3595,
        IdAlarmFile = 3596,
        IdUserLevels = 3985,
        IdComments = 2720,
    };

    AlarmDialog(CProject& project, bool measuring);

    /// After OK.
    bool IsModified() const { return m_modified; }

protected:
    bool OnValidate() override;

private:
    void AddActionList();
    void AddOtherSettings(bool measuring);
    /// 0, the line of "no action", also stands for no selection.
    int SelectedAction() const;
    QString LineOf(int index) const;

    void OnAdd(AlarmActionType type);
    void OnChange();
    void OnDelete();
    void OnDefaultComments();
    bool EditAction(AlarmActionInfo& action, bool isNew);
    bool SelectOutput(AlarmActionInfo& action);

    CProject& m_project;
    AlarmSettings m_settings;
    /// For each action its index in the project's list; -1 for a new one.
    std::vector<int> m_formerIndexes;
    QStringList m_changeLines;
    bool m_modified = false;
    QListWidget* m_list = nullptr;
};
