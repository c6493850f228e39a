#pragma once

#include "engine/project/recording/recording_prompts.h"
#include "toolkit/dialogs/x_dialog.h"

class CProject;

/// "Project info": company, group, operator and the numbered titles and comments. OK writes them into the project.
class PIDialog : public XDialog {
public:
    static constexpr int IdCompany = 2604;
    static constexpr int IdGroup = 2606;
    static constexpr int IdOperator = 2608;
    static constexpr int IdList = 4049;

    PIDialog(CProject& project, bool editable, QWidget* parent = nullptr);
};

/// "Continue autofile saving".
class AFContinueDialog : public XDialog {
public:
    static constexpr int IdNumber = 2978;
    static constexpr int IdLatest = 2980;

    explicit AFContinueDialog(const AutoFileNumberPrompt& prompt, QWidget* parent = nullptr);

    int recordNumber;
};

/// "Delete project files": the event log and the alarm history.
class LogDeleteDialog : public XDialog {
public:
    static constexpr int IdEventLog = 2757;
    static constexpr int IdAlarmHistory = 2758;

    explicit LogDeleteDialog(CProject& project, QWidget* parent = nullptr);

protected:
    void OnOK() override;

private:
    CProject& m_project;
    bool m_eventLog = false;
    bool m_alarmHistory = false;
};
