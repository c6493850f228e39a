#pragma once

#include "features/batch/session/session_info.h"
#include "toolkit/dialogs/x_dialog.h"

class QTabWidget;
class QTableWidget;

/// Edits a copy of a batch session: its files, its units and its input masks.
class BatchManagerSheet : public XDialog {
public:
    enum : int {
        IdTabs = 100,
        IdName,
        IdDatabase,
        IdBrowseDatabase,
        IdFolder,
        IdBrowseFolder,
        IdStartScript,
        IdBrowseStartScript,
        IdStopScript,
        IdBrowseStopScript,
        IdBarSide,
        IdBarFixed,
        IdUnits,
        IdAddUnit,
        IdChooseProject,
        IdRemoveUnit,
        IdMasks,
        IdAddMask,
        IdRemoveMask,
        IdMaskName,
        IdMaskUnits,
        IdDirectory,
        IdBatchCaption,
        IdPreset,
        IdUseNumbers,
        IdNumberCaption,
        IdAutoIncrement,
        IdMidnightReset,
        IdLastNumber,
        IdAllRequired,
        IdForgetValues,
        IdSendIdentification,
        IdDeviceRecording,
        IdUseWindowLayout,
        IdWindowLayout,
        IdUsePrintLayout,
        IdPrintLayout,
        IdBrowsePrintLayout,
        IdFields,
    };
    enum UnitColumn {
        UnitName,
        UnitWaits,
        UnitProject
    };
    enum FieldColumn {
        FieldCaption,
        FieldRequired,
        FieldNumeric,
        FieldToDevices,
        FieldChoices
    };

    explicit BatchManagerSheet(BatchSessionInfo edited);

    BatchSessionInfo session;

protected:
    bool OnValidate() override;

private:
    void AddFiles(Form form);
    void AddUnits(Form form);
    void AddMaskChoice(Form form);
    void AddMaskTexts(Form form);
    void AddMaskActions(Form form);
    void AddMaskFields(Form form);

    void LoadUnits();
    void StoreUnits();
    void AddUnit();
    void RemoveUnit();
    void LoadMask();
    void StoreMask();
    /// Stores what is shown, lets `change` work on the list of masks, and shows the one whose index it returns.
    void SwitchMask(const std::function<int()>& change);

    BatchInputMask m_mask; ///< the one that is shown
    int m_maskIndex = 0;
    QString m_maskUnits;
    QTabWidget* m_tabs;
    QTableWidget* m_units;
    QTableWidget* m_fields;
    XComboBox* m_maskChoice = nullptr;
};
