#pragma once

#include "engine/project/model/settings/consumption_settings.h"
#include "toolkit/dialogs/x_dialog.h"

class CProject;
class RARListCtrl;

/// The measurement groups of a report.
class DialogRAReportSettings : public XDialog {
public:
    enum Id {
        IdName = 2759,
        IdRemove = 3279,
        IdTitle = 3726,
        IdInsert = 3995,
        IdList = 4049,
        IdAutomation = 4196,
    };

    DialogRAReportSettings(CProject& project, RAReportInfo preset);

    RAReportInfo report;

protected:
    bool OnValidate() override;

private:
    void InsertGroup();
    void RemoveGroups();

    const CProject& m_project;
    RARListCtrl* m_list;
};

/// When a report is printed or written by itself.
class DialogRARAutomation : public XDialog {
public:
    enum Id {
        IdAutomatic = 2704,
        IdWriteFile = 3196,
        IdSchedule = 3285,
        IdBrowseLayout = 3965,
        IdPrint = 4041,
        IdLayout = 4133,
        IdFile = 4245,
        IdPrinter = 4256,
        IdBrowseFile = 4303,
    };

    DialogRARAutomation(const CProject& project, RAReportInfo preset);

    RAReportInfo report;
};
