#pragma once

#include "engine/devices/table/device_id.h"
#include "features/plc_editor/plc_editor.h"
#include "toolkit/editors/sheet_editor_view.h"

class PLCCanvas;

/// What an editor is opened for.
struct PLCEditorOpenRequest {
    QString path = {};       ///< of the program to load; empty for a new one
    int editorFlag = 0;      ///< stored with the program
    int deviceIndex = -1;    ///< the controller that takes the program; -1 for none
    bool isArchived = false; ///< the file is a record: it has no toolbar, and "Save program" asks for another name
};

/// The editor of PLC programs. Each module is a sheet. GUI thread only.
class PLCEditorView : public SheetEditorView {
public:
    enum Command : CommandId {
        New = 33530,
        Load = 33531,
        Save = 33532,
        SaveAs = 33533,
        Settings = 33534,
        SelectMode = 33535,
        AddFunction = 33536,
        AddComment = 33537,
        AddSource = 33538,
        AddDestination = 33539,
        Duplicate = 33540,
        Delete = 33541,
        AddModule = 33542,
        Upload = 33549,
        Undo = 33567,
        Redo = 33568,
        Search = 33575,
        RemoveModule = 33627,
        Copy = 33628,
        Paste = 33629
    };

    explicit PLCEditorView(const PLCEditorOpenRequest& request);

    const PLCEditor& Editor() const { return m_editor; }
    PLCCanvas& Canvas() { return *m_canvas; }

    void OnInitialUpdate() override;

protected:
    bool IsModified() const override { return m_editor.modified; }
    QStringList SheetNames() const override;
    int CurrentSheet() const override { return m_editor.CurrentModule(); }
    void ShowSheet(int index) override { m_editor.ShowModule(index); }
    void MoveSheet(int from, int to) override { m_editor.MoveModule(from, to); }
    void Refresh() override;

private:
    void HandleFileCommands();
    void HandleInsertCommands();
    void HandleItemCommands();

    void OnLoad();
    void OnSave();
    /// False, after a message, when the program was not written.
    bool SaveTo(const QString& file);
    void OnUpload();
    void OnSettings();
    void OnAddFunction();
    void OnAddOperand(PLCItemKind kind);
    void OnSearch();

    /// The controller that takes the program, at its present place in the device table; `NoDevice` without one.
    int FindController() const;

    PLCEditor m_editor;
    QString m_openPath;
    QString m_archivedPath;
    std::optional<DeviceId> m_controller;
    PLCCanvas* m_canvas;
};
