#pragma once

#include "common/undo_history.h"
#include "features/plc_editor/plc_router.h"

#include <functional>
#include <optional>

/// What the next click does. The others place an item of the kind with the same number.
enum PLCEditMode : int {
    EDIT_MODE_FUNCTION = PLC_ITEM_FUNCTION,
    EDIT_MODE_SOURCE = PLC_ITEM_SOURCE,
    EDIT_MODE_DESTINATION = PLC_ITEM_DESTINATION,
    EDIT_MODE_COMMENT = PLC_ITEM_COMMENT,
    EDIT_MODE_SELECT = 100,
};

/// Items that were copied, for all editors. GUI thread only.
struct PLCClipboard {
    std::vector<PLCItem> items = {};
    std::vector<PLCItemConnection> connections = {}; ///< between those items
    int module = 0;                                  ///< from which they are
};
PLCClipboard& ThePLCClipboard();

/// An end of a wire that can be grabbed.
struct PLCPin {
    Point point;
    PLCItemConnection::Side side = PLCItemConnection::Input;
    int item = 0;
    int pin = 0;
};

/// The program of an editor, with the module that is shown, its selection and its history. GUI thread only.
class PLCEditor {
public:
    enum class ConnectResult {
        Connected,
        NoPins,       ///< not from an output to an input
        NeedsFunction ///< no wire goes from a source straight to a destination
    };

    explicit PLCEditor(int editorFlag = 0);

    const PLCProgram& Program() const { return m_program; }
    const PLCModule& Module() const { return m_program.modules[static_cast<std::size_t>(m_module)]; }
    int CurrentModule() const { return m_module; }
    const PLCItem& Item(int index) const { return Module().items[static_cast<std::size_t>(index)]; }
    /// Found anew only after a change.
    const std::vector<PLCELineInfo>& Routes() const;

    void TakeNew();
    void TakeLoaded(PLCProgram program);
    bool Save(const QString& path);

    // Modules. Each has a history of its own.
    void ShowModule(int index);
    void InsertModule(int index);
    /// The last one stays.
    void RemoveCurrentModule();
    /// By the indexes of before the move: the module goes before `to`, which may be the module count.
    void MoveModule(int from, int to);
    void ChangeSettings(int gridX, int gridY, const QString& moduleName, const QString& moduleSteps);

    // The selection is one item, several marked ones or one wire.
    int SelectedItem() const { return m_selectedItem; }
    bool IsMultiSelection() const;
    bool IsSelected(int item) const { return item == m_selectedItem || Item(item).selected; }
    bool HasSelectedItems() const { return m_selectedItem >= 0 || IsMultiSelection(); }
    bool HasSelectedConnection() const;
    /// Empty without a selection.
    Rect SelectionRect() const;
    /// -1 for none.
    void Select(int item);
    void SelectAll();
    /// Those that lie wholly in the band.
    void Mark(const Rect& band);
    void ClearConnectionSelection();
    /// Selects the first wire that passes there.
    void HitTestConnection(Point point);

    /// Empty for a module without items.
    Rect GetItemsBoundingRect() const;
    /// The topmost; -1 for none.
    int ItemAt(Point point) const;
    std::optional<PLCPin> HitTestPin(Point point) const;

    /// Selects it. False where a new item would come too close to others.
    bool PlaceItem(PLCItem item, Point point);
    ConnectResult Connect(const PLCPin& first, const PLCPin& second);
    /// The place on the grid to which a drag by so many pixels leads.
    Rect DraggedRect(int dx, int dy) const;
    /// False when nothing moves, as where the selection would come too close to others.
    bool DragSelection(int dx, int dy);
    /// By grid steps, also onto other items.
    void MoveSelectionByKey(int stepsRight, int stepsDown);
    void DeleteSelection();
    void DuplicateSelection();
    void CopyToClipboard() const;
    void PasteFromClipboard();

    // Of the selected item. These are no steps of the history.
    /// Moves a block in the order of execution; those between make room.
    void ChangeStep(int step);
    int HighestStep() const;
    void ChangeText(const QString& text);

    /// After a selection or a change that Undo is to lead back to.
    void PushHistory();
    bool CanUndo() const { return CurrentHistory().CanUndo(); }
    bool CanRedo() const { return CurrentHistory().CanRedo(); }
    void Undo();
    void Redo();

    /// Measures the comments, which are as wide as their text, and the rows in which wires move.
    void SetTextMetrics(std::function<int(const QString&)> textWidth, int textHeight);

    bool modified = false;
    PLCEditMode editMode = EDIT_MODE_SELECT;
    PLCItem templateItem; ///< what the next click places
    QString searchText;   ///< in upper case; items that contain it are highlighted

private:
    struct PLCHistoryInfo {
        int selectedItem = -1;
        std::vector<PLCItem> items;
        std::vector<PLCItemConnection> connections;
    };

    using History = UndoHistory<PLCHistoryInfo>;

    PLCModule& ChangedModule();
    /// For a change that becomes a step of the history.
    PLCModule& BeginStep();
    History& CurrentHistory() { return m_histories[static_cast<std::size_t>(m_module)]; }
    const History& CurrentHistory() const { return m_histories[static_cast<std::size_t>(m_module)]; }
    PLCHistoryInfo Snapshot() const;
    void ApplyHistory(void (History::*step)());
    void FitItems(PLCModule& module) const;
    void MoveItems(const std::vector<int>& indexes, int dx, int dy);
    void ClearSelection();
    std::vector<int> SelectedItems() const;
    bool RectHitsItems(const Rect& rect, bool besidesSelected) const;

    PLCProgram m_program;
    std::vector<History> m_histories; ///< by module
    int m_module = 0;
    int m_selectedItem = -1;
    std::function<int(const QString&)> m_textWidth;
    int m_textHeight = 12;
    mutable std::vector<PLCELineInfo> m_routes;
    mutable bool m_isRouted = false;
};
