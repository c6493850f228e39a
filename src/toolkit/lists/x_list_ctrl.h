#pragma once

#include "toolkit/lists/list_cell_info.h"

#include <QIcon>
#include <QTableView>

#include <functional>
#include <optional>

class CSubEdit;
class CXComboList;
class CXHeaderCtrl;
class ListModel;

enum class HeaderBitmap {
    None,
    SortAscending,
    SortDescending
};

/// The program's report list: cells with colours, check boxes, drop-down choices, buttons, progress bars and small
/// pictures, edited in place. Subclasses react through the On... hooks.
///
/// A row or column out of range is harmless: setters return false and change nothing, getters return an empty value.
/// Setters only schedule a repaint, so filling needs no bracketing. GUI thread only.
class XListCtrl : public QTableView {
public:
    using RowOrder = std::function<bool(const ListRow&, const ListRow&)>;

    explicit XListCtrl(QWidget* parent = nullptr);
    ~XListCtrl() override;

    // Columns

    /// Returns the column's index. The width is scaled by `columnScale`.
    int InsertColumn(int column, const QString& heading, Qt::Alignment alignment = Qt::AlignLeft, int width = 100);
    int AddColumn(const QString& heading, int width, Qt::Alignment alignment = Qt::AlignLeft);
    /// Also deletes the rows.
    void DeleteAllColumns();
    int GetColumnCount() const;
    QString GetColumnHeading(int column) const;
    bool SetColumnHeading(int column, const QString& heading);
    void SetColumnWidthScaled(int column, int width);
    /// The all-checked indicator: 0 or 1; -1 for a bad column or without `headerChecks`.
    int GetColumnHeaderCheck(int column) const;
    bool SetColumnHeaderCheck(int column, bool checked);
    /// Shows a sort arrow in this heading and in no other.
    void SetHeaderBitmap(int column, HeaderBitmap bitmap);

    // Rows

    int GetItemCount() const;
    /// A row beyond the end is appended. Returns the row's index, -1 for a negative row.
    int InsertRow(int row, const QString& text);
    int InsertRowWithColors(int row, const QString& text, Color textColor, Color backColor);
    /// Appends a row with these texts from column 0 on.
    int AddRow(const QStringList& texts);
    bool DeleteRow(int row);
    void DeleteAllRowsAndData();
    bool SetRowData(int row, std::int64_t value);
    std::int64_t GetRowData(int row) const;
    bool EnableRow(int row, bool enable);
    bool IsRowEnabled(int row) const;
    /// A stable sort. Records and selection move with their rows.
    void SortRows(const RowOrder& isBefore);
    void SortRowsByText(int column, Qt::SortOrder order);
    /// The least row height; rows are never lower than their text.
    void SetRowHeight(int pixels);

    bool IsRowSelected(int row) const;
    int GetFirstSelectedRow() const;
    /// Ascending.
    std::vector<int> GetSelectedRows() const;
    /// What is printed and exported: the selected rows, or all when none is selected.
    std::vector<int> GetSelectedOrAllRows() const;
    /// Adds the row to the selection (in a single-selection list, replaces it) and gives it the focus.
    void SelectRow(int row);
    void EnsureVisible(int row);

    // Cells

    const ListCellInfo* GetCellInfo(int row, int column) const;
    QString GetCellText(int row, int column) const;
    bool SetCellText(int row, int column, const QString& text);
    /// An empty optional keeps the text, or stands for the default colour.
    bool SetCellTextColors(int row, int column, const std::optional<QString>& text, std::optional<Color> textColor,
                           std::optional<Color> backColor);
    bool SetCellState(int row, int column, int state);
    int GetCellState(int row, int column) const;
    bool SetCellEditable(int row, int column, bool editable = true);
    bool SetCellTextLimit(int row, int column, int characters);
    bool SetCellButton(int row, int column, ButtonZone zone);
    bool EnableCellButton(int row, int column, bool enable);

    /// `state`: 0, 1, or ListCellInfo::NoCheckBox.
    bool SetCellCheck(int row, int column, int state);
    int GetCellCheck(int row, int column) const;
    bool IsCellChecked(int row, int column) const { return GetCellCheck(row, column) > 0; }
    int CountCheckedRows(int column) const;
    bool EnableCellCheck(int row, int column, bool enable);
    bool SetCellCheckColor(int row, int column, Color color);

    /// Makes the cell a drop-down cell that shows entry `index`, or with `enable` false a plain cell again.
    bool SetCellCombo(int row, int column, bool enable, const QStringList& choices, int visibleRows, int index);
    bool SetCellComboByText(int row, int column, bool enable, const QStringList& choices, int visibleRows,
                            const QString& text, bool firstIfMissing);
    bool SelectCellComboEntry(int row, int column, int index);
    /// The position of the cell's text among its choices, or -1.
    int FindComboEntry(int row, int column) const;
    bool EnableCellDropDown(int row, int column, bool enable);

    bool SetCellProgress(int row, int column, Color barColor, bool showLabel = true, const QString& format = {});
    bool SetCellProgressValue(int row, int column, float percent);
    bool ClearCellProgress(int row, int column);

    /// Returns the index for SetCellBitmap(); -1 for a null icon, which is not added.
    int AddBitmap(const QIcon& icon);
    bool SetCellBitmap(int row, int column, int index);

    /// In the viewport's coordinates; empty for a bad cell.
    QRect GetCellRect(int row, int column) const;
    void RedrawCell(int row, int column);
    /// The cell of the last left click; -1 for none.
    int ClickedRow() const { return m_clickedRow; }
    int ClickedColumn() const { return m_clickedColumn; }

    // Editing

    void EditCell(int row, int column);
    /// Ends editing, keeping the text, without moving on. Call it before reading the cells or switching pages.
    void CommitEdit();
    bool IsEditing() const { return m_editor != nullptr; }

    // Settings

    bool gridLines = false;
    bool focusFrame = false;         ///< Frames the cell that was clicked last.
    bool highlightSelection = false; ///< Without it selected rows look like the others.
    bool stripedRows = false;        ///< Rows inserted at odd positions get a darker background.
    bool headerChecks = true;
    /// Their cells keep what they had when something else than a number is typed.
    std::vector<int> numberColumns;
    /// The arrow keys move between the cells, Space clicks one and Ctrl+Space its button or, without one, its heading.
    /// Without it keys only reach OnListKeyDown().
    bool keyboardNavigation = false;
    enum class BackgroundMode {
        PerCell,
        Alternating
    } backgroundMode = BackgroundMode::PerCell;
    Color gridColor{0xB4B4B4};
    Color backgroundColor{0xF4F4F4};
    float textScale = 1;
    float columnScale = 1;

protected:
    /// `index` counts in the cell's choices.
    virtual void OnCellChoiceSelected(int /*row*/, int /*column*/, int /*index*/) {}
    virtual void OnCellCheckChanged(int /*row*/, int /*column*/, bool /*checked*/) {}
    /// The cell already holds the typed text. Return true to store `text` as changed here.
    virtual bool OnCellEditEnd(int /*row*/, int /*column*/, QString& /*text*/) { return false; }
    /// Return true to store `text`. For a drop-down cell the text is empty and the result is ignored.
    virtual bool OnCellButton(int /*row*/, int /*column*/, QString& /*text*/) { return false; }
    /// A heading was clicked. Return true to have the column's check boxes toggled.
    virtual bool OnColumnClick(int /*column*/) { return true; }
    virtual void OnColumnClicked(int /*column*/) {}
    /// False makes a left click do nothing at all. The column is -1 when the click hit none.
    virtual bool CanEditCell(int /*row*/, int /*column*/) { return true; }
    virtual void OnCellDrawn(int /*row*/, int /*column*/, QPainter& /*painter*/, const QRect& /*rect*/) {}
    virtual void OnListKeyDown(const QKeyEvent& /*event*/) {}

    void changeEvent(QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void updateGeometries() override;

private:
    friend class ListCellDelegate;

    template <typename Change>
    bool ChangeCell(int row, int column, Change change);
    QFont ScaledFont() const;
    void UpdateRowHeight();
    void UpdateHeader();
    bool HasTrackedRows() const;
    void CloseEditorsOfDeletedRow();

    void ClickCell(int row, int column, bool inButtonZone, const std::function<void()>& select);
    void ClickHeader(int column);
    void ClickButton(int row, int column);
    void ToggleCheck(int row, int column);
    bool Navigate(QKeyEvent& event);
    void ClickCurrentCell(bool onButton);
    void OpenDropDown(int row, int column);
    void CloseDropDown();
    void EndEdit(bool keepText, QPoint step);
    void CloseEditor();

    ListModel* m_model;
    CXHeaderCtrl* m_header;
    std::vector<QIcon> m_bitmaps;
    int m_rowHeight = 0;
    int m_clickedRow = -1;
    int m_clickedColumn = -1;
    bool m_pressIgnored = false;
    CSubEdit* m_editor = nullptr;
    CXComboList* m_dropDownList = nullptr;
    /// The cell of the editor or the drop-down list. It follows its row and becomes invalid when the row is deleted.
    QPersistentModelIndex m_openCell;
};
