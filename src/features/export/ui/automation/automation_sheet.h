#pragma once

#include "engine/hooks/settings_dialogs.h"
#include "engine/project/model/settings/automation_settings.h"
#include "toolkit/dialogs/x_property_sheet.h"

// The pages edit a copy of the settings, which must outlive them.

/// "Print": the automatic printouts.
class DialogAutomationPrint : public XPropertyPage {
public:
    DialogAutomationPrint(const SettingsAccess& access, AutomationSettings& settings);

private:
    /// The controls of one printout.
    struct RowIds {
        int check;
        int options;
        int schedule = NoId;
    };

    void AddGraphicPrintouts();
    void AddStatisticPrintouts();
    void AddAlarmPrintouts();
    void AddRow(Form group, RowIds ids, const UiText& caption, Bound<bool> on, std::function<void()> editOptions,
                ScheduleInfo* schedule = nullptr, bool optionsAlways = false);
    void EditGraphicOptions(GraphicPrintOptions& options);
    void EditStatisticOptions(StatisticPrintOptions& options, bool scheduled);
    void EditAlarmOptions(AlarmPrintOptions& options, bool forAutoFile);

    SettingsAccess m_access;
    AutomationSettings& m_settings;
};

/// "Export": the automatic exports of channel data and images. The images are changed in place.
class DialogAutomationExport : public XPropertyPage {
public:
    enum Id {
        IdInvalidText = 2582,
        IdEvents = 3202,
        IdSchedule = 3285,
        IdFixedFile = 3799,
        IdProjectPath = 3812,
        IdAtStop = 3817,
        IdAtAutoFile = 3824,
        IdAsText = 3848,
        IdFile = 3895,
        IdImages = 4049,
        IdInvalidValue = 4089,
        IdAppend = 4094,
        IdAsValue = 4152,
        IdEachScan = 4245,
        IdOverwrite = 4246,
        IdDelimiter = 4247,
        IdByScheduler = 4269,
    };

    DialogAutomationExport(AutomationSettings& settings, std::vector<CVImageExportInfo>& images);

private:
    void AddLineSettings(Form form, AutoExportSettings& settings);
};

/// "Scripts": a script file for each event.
class DialogAutomationScripts : public XPropertyPage {
public:
    static constexpr int IdList = 4049;

    explicit DialogAutomationScripts(ScriptSettings& settings);
};

class AutomationSheet : public XPropertySheet {
public:
    AutomationSheet(const SettingsAccess& access, AutomationSettings& settings, std::vector<CVImageExportInfo>& images);
};

/// Changes `access.edited` on OK, and tells what differs. Nothing when cancelled.
std::optional<AutomationResult> RunAutomationSheet(const SettingsAccess& access,
                                                   std::vector<CVImageExportInfo>& images);
