#pragma once

#include "features/export/export_job.h"
#include "toolkit/dialogs/x_dialog.h"

/// The settings of an export. Ends with IdOk for a file and `PrintResult` for the listing. Without a project it only
/// chooses settings, as for several batches at once.
class ExportDialog : public XDialog {
public:
    static constexpr int PrintResult = 3;

    enum Id {
        IdAscii = 2537,
        IdProjectInfo = 2539,
        IdComment = 2540,
        IdTag = 2541,
        IdNumber = 2542,
        IdDateAndTime = 2544,
        IdTime = 2545,
        IdSeconds = 2546,
        IdDateTime = 2547,
        IdFormula = 2548,
        IdReferenceValue = 2549,
        IdUnit = 2550,
        IdDevice = 2551,
        IdName = 2552,
        IdCsv = 2553,
        IdDisplayRange = 2555,
        IdSetRange = 2562,
        IdStart = 2563,
        IdEnd = 2566,
        IdRangeGroup = 2571,
        IdInvalidText = 2582,
        IdPrint = 2600,
        IdAutoFiles = 2956,
        IdEveryNth = 3196,
        IdEvents = 3202,
        IdScans = 3245,
        IdHeaderLines = 3606,
        IdChannels = 3699,
        IdBatchInfo = 3793,
        IdSetDefault = 3818,
        IdAsText = 3848,
        IdUserColumns = 3888,
        IdDataHeader = 3902,
        IdInvalidValue = 4089,
        IdAsValue = 4152,
        IdColumns = 4194,
        IdRows = 4195,
        IdSeparator = 4247,
        IdAverage = 4254,
    };

    ExportDialog(CProject* project, ExportJob preset);

    ExportJob job;

private:
    void AddType(Form form);
    void AddIndex(Form form);
    void AddHeader(Form form);
    void AddValues(Form form);
    void AddRange(Form form);
    void ShowTimeRange();
    /// From the first to the last of the automatic files that are chosen; nothing when none are.
    std::optional<TimeRange> RangeOfChosenFiles() const;
    void ChooseRange();
    void ChooseAutoFiles();
    void ChooseChannels();
    void EditHeaderLines();
    void SaveAsDefault();

    CProject* m_project;
    Field<XStatic> m_start;
    Field<XStatic> m_end;
};
