#pragma once

#include "engine/hooks/settings_dialogs.h"
#include "engine/project/model/settings/automation_settings.h"
#include "toolkit/dialogs/x_property_sheet.h"

/// When the recording moves on to a new data file.
class AutoFileDialog : public XPropertyPage {
public:
    enum : int {
        IdOff = 2949,
        IdStandard = 2951,
        IdExtended = 2953,
        IdBatchManager = 2955,
        IdPeriod = 2954,
        IdFilesToKeep = 2960,
        IdStartNumber = 2972,
        IdEndNumber = 2976,
        IdStopAtEnd = 2974,
        IdRestartWith = 2975,
        IdRestartNumber = 2977,
        IdNaming = 3512,
        IdRestartBehaviour = 4409,
        IdIntervalTrigger = 2969,
        IdDays = 2963,
        IdHours = 2964,
        IdMinutes = 2965,
        IdFixpointTrigger = 2970,
        IdFixpointPeriod = 2966,
        IdWeekday = 2939,
        IdFixpointHour = 2979,
        IdFixpointMinute = 2983,
        IdAlarmTrigger = 3623,
        IdSizeTrigger = 3666,
        IdSizeLimit = 4280,
        IdScanTrigger = 3624,
        IdScanLimit = 4281,
    };

    AutoFileDialog(AutoFileSettings& settings, bool mayEdit, bool maySwitchOff);

private:
    void AddNumbering(Form form);
    void AddTriggers(Form form);
    void AddFixpoint(Form form);

    AutoFileSettings& m_settings;
};

/// How finished automatic files become batch files.
class DialogProjectEres : public XPropertyPage {
public:
    enum : int {
        IdEnable = 4138,
        IdDestination = 4139,
        IdBrowseDestination = 3965,
        IdDatabase = 4140,
        IdBrowseDatabase = 3966,
        IdDatabaseFolder = 4236,
        IdRunScript = 3223,
        IdScript = 4142,
        IdBrowseScript = 3967,
        IdDeleteAutoFile = 3279,
        IdLevels = 3985,
        IdFirstDescription = 3572,
    };

    DialogProjectEres(ElectronicRecords& settings, ScriptEventEntry& recordScript, bool readOnly);

private:
    static void AddSigning(Form form, ElectronicRecords& settings);
};

/// It edits copies, which the caller takes after OK.
class AutoFileSheet : public XPropertySheet {
public:
    explicit AutoFileSheet(const SettingsAccess& access);

    AutoFileSettings autoFile;
    ElectronicRecords batchFiles;
    ScriptEventEntry recordScript;
};
