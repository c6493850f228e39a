#pragma once

#include "features/consumption/costs.h"
#include "toolkit/dialogs/x_dialog.h"

class CCListCtrl;
class CProject;

/// Edits a copy of a cost definition.
class DialogConsumptionCosts : public XDialog {
public:
    enum Id {
        IdComment = 2720,
        IdName = 2759,
        IdRemoveValues = 3186,
        IdBrowse = 3249,
        IdDeleteType = 3279,
        IdAddType = 3512,
        IdCurrency = 3697,
        IdTypes = 3797,
        IdInsertValue = 3995,
        IdValues = 4049,
        IdFolder = 4236,
    };

    /// With `fixedFile`, OK writes that file and leaves the program's own definition alone. It does not close the
    /// dialog unless the file could be written.
    explicit DialogConsumptionCosts(ConsumptionCosts preset, QString fixedFile = {});

protected:
    bool OnValidate() override;

private:
    /// Null when there is none.
    ConsumptionCostsTypeInfo* CurrentType();
    void AddTypeControls();
    void AddValueControls();
    void FillTypeList(int selection);
    void SelectType();
    void StoreTypeEdits();
    void InsertValue();
    bool SettleWithFileThere(const QString& file);

    ConsumptionCosts m_costs;
    const QString m_fixedFile;
    QString m_folder;
    int m_current = -1;
    Field<XComboBox> m_types;
    Field<XEdit> m_name;
    Field<XEdit> m_comment;
    Field<XEdit> m_folderEdit;
    CCListCtrl* m_list = nullptr;
};

/// The program's own definition or, for a remote view, that of its server. GUI thread.
void EditConsumptionCosts(CProject& project);
