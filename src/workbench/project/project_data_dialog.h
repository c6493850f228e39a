#pragma once

#include "common/time/calendar.h"
#include "engine/project/dataops/data_operations.h"
#include "toolkit/dialogs/x_dialog.h"

#include <memory>

/// "Project data operations". Most operations close it with IdOk.
class PDDialog : public XDialog {
public:
    enum ControlId {
        IdCopy = 2589,
        IdRemoveProjects = 2588,
        IdDeleteData = 2754,
        IdDeleteLogFiles = 3207,
        IdCombineProjects = 3492,
        IdDeleteAutoFiles = 3493,
        IdCombineAutoFiles = 3494,
        IdCombineWithOriginal = 3837,
        IdCheckData = 3839,
        IdGapFilling = 3901,
        IdCreateIndex = 4352,
        IdCreateEmptyFile = 4353,
        IdUpdateCloud = 4417,
        IdUpdateSql = 4418,
        IdDeleteZeroMeasurement = 2755,
        IdBytesPerScan = 3665,
        IdBytesPerHour = 2964,
        IdDataFileSize = 3666,
        IdImageFileSizes = 3667,
    };

    /// The project may be null, and stays open as long as the dialog.
    explicit PDDialog(std::shared_ptr<CProject> project, QWidget* parent = nullptr);
    ~PDDialog() override;

    /// After the dialog: the combined project that is to be opened, if one was made.
    QString combinedProject;

private:
    using Rule = bool DataOperationRules::*;
    using Handler = void (PDDialog::*)();

    Field<XButton> AddOperation(Form form, int id, const char* caption, Rule rule, Handler handler,
                                Icon icon = Icon::None);
    void AddOperations();
    void AddFileSizes(Form form);

    void OnPdoCopyProject();
    void OnPdoRemoveProjects();
    void OnPdoDeleteData();
    void OnPdoDeleteLogFiles();
    void OnPdoCombineProjects();
    void OnPdoAfDelete();
    void OnPdoAfMerge();
    void OnPdoCombineOriginal();
    void OnPdoCheckData();
    void OnPdoGapFilling();
    void OnPdoCreateIndex();
    void OnPdoCreateNoDataFile();
    void OnPdoUpdateCloud();
    void OnPdoUpdateSql();
    void OnPdoDeleteZeroMeasurement();

    void AskReupload(TimeRange& pending);

    std::shared_ptr<CProject> m_project;
    DataOperationRules m_rules;
};
