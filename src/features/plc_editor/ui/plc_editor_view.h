#pragma once

#include "features/plc_editor/plc_editor.h"
#include "toolkit/frames/x_view.h"

class DragTabCtrl;
class PLCCanvas;

/// What an editor is opened for.
struct PLCEditorOpenRequest {
    QString path = {};    ///< of the program to load; empty for a new one
    int editorFlag = 0;   ///< stored with the program
    int deviceIndex = -1; ///< the controller that takes the program; -1 for none
    bool hasToolBar = true;
};

/// The editor of PLC programs: a tab for each module above its sheet, and the commands. GUI thread only.
class PLCEditorView : public XView {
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
    DragTabCtrl& Tabs() { return *m_tabs; }
    /// Asks when there are changes.
    bool MayDiscard() const;

    void OnInitialUpdate() override;

private:
    void HandleFileCommands();
    void HandleInsertCommands();
    void HandleItemCommands();
    /// Shows the outcome afterwards.
    void Handle(CommandId id, std::function<void()> handler, CommandRule rule = {});

    void OnLoad();
    /// False, after a message, when the program was not written.
    bool SaveTo(const QString& file);
    void OnUpload();
    void OnAddModule();
    void OnSettings();
    void OnAddFunction();
    void OnAddOperand(PLCItemKind kind);
    void OnSearch();

    void Refresh();
    void UpdateTabLabels();

    PLCEditor m_editor;
    QString m_openPath;
    int m_deviceIndex;
    DragTabCtrl* m_tabs;
    PLCCanvas* m_canvas;
};
