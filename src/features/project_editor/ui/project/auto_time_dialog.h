#pragma once

#include "engine/hooks/settings_dialogs.h"
#include "engine/project/model/settings/acquisition_settings.h"
#include "toolkit/dialogs/x_dialog.h"

class XListCtrl;

/// When a measurement starts and stops by itself. OK stores into the edited project.
class AutoTimeDialog : public XDialog {
public:
    enum : int {
        IdStartOn = 3246,
        IdStartTime = 3250,
        IdStopOn = 3248,
        IdStopTime = 3252,
        IdChangeTime = 3254,
        IdDurationOn = 4021,
        IdDurationHours = 4022,
        IdDurationMinutes = 4023,
        IdScansOn = 4024,
        IdScans = 3260,
        IdSyncOn = 4025,
        IdSyncHour = 2964,
        IdSyncMinute = 2965,
        IdStartInputOn = 2971,
        IdStartInput = 4026,
        IdStopInputOn = 2974,
        IdStopInput = 4027,
        IdTriggers = 4049,
        IdAddTrigger = 3512,
        IdRemoveTrigger = 3186,
        IdPretrigger = 3693,
    };

    explicit AutoTimeDialog(const SettingsAccess& access);

    /// After OK.
    bool IsModified() const { return m_modified; }

protected:
    void OnOK() override;

private:
    void AddTimes(Form form, bool inBatchUnit);
    void AddLimits(Form form);
    void AddInput(Form row, int checkId, int listId, const char* caption, bool& enabled, QString& name);
    void AddTriggers(Form form);
    void ShowTimes();
    void FillTriggers();
    void ReadTriggers();
    void OnRemoveTriggers();

    CProject& m_project;
    TimeValue m_start;
    TimeValue m_stop;
    std::vector<TriggerInfo> m_triggers;
    XListCtrl* m_list = nullptr;
    bool m_modified = false;
};
