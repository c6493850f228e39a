#pragma once

#include "engine/project/dataops/autofiles/auto_file_steps.h"
#include "features/value_windows/paint/numeric/num_table.h"
#include "features/value_windows/ui/numeric/row_selector.h"
#include "toolkit/frames/view_settings.h"
#include "toolkit/frames/x_view.h"
#include "toolkit/printing/paint/page_layout.h"

class GroupManager;
class QScrollBar;

/// A project's recorded scans as a table. It reads the page that it shows when that changes, and does not follow a
/// running measurement by itself. GUI thread only.
class NumView : public XView {
public:
    enum Command : CommandId {
        JumpTo = 33008,
        Print = 33011,
        ShowGroups = 33042,
        HeaderTag = 33152,
        HeaderComment = 33153,
        HeaderNumber = 33155,
        HeaderUnit = 33156,
        HeaderChannelName = 33157,
        HeaderDevice = 33158,
        Font = 33201,
        RestoreToolBar = 33204,
        UpdateData = 33361,
        DeleteRows = 33445, ///< the Delete key
        FirstFile = 33486,
        PreviousFile = 33487,
        NextFile = 33488,
        LastFile = 33489,
        RelativeTime = 33620,
        RelativeHours = 33630,
    };
    static constexpr int IdGroupTree = 10;

    NumView(CProject& project, const NumViewSettings& settings);

    /// For a window layout.
    NumViewSettings CurrentSettings() const;
    std::optional<ViewSettings> LayoutSettings() const override { return ViewSettings{CurrentSettings()}; }
    const NumTable& Table() const { return m_table; }
    const NumPage& Page() const { return m_page; }
    NumCells Cells() const;
    bool HasViewRight() const;
    /// It shows one automatic file, and has the commands that step to the others.
    bool BrowsesAutoFiles() const { return m_browsing; }
    /// Records for each unit of a scroll bar, whose positions have 32 bits.
    static std::int64_t ScrollScale(std::int64_t recordCount);

    void OnInitialUpdate() override;

protected:
    void OnUpdate(Flags<ProjectViewHint> hints) override;
    void OnDraw(QPainter& painter) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    /// Leaves its row selected, which a second click would clear.
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;

private:
    // num_view.cpp
    QRect TableArea() const;
    void PlaceControls();
    void BuildGroupTree(const NumViewSettings& choice);
    void RebuildChannelList();
    void UpdateScrollBars(const NumCells& cells);
    /// Lays the window out and reads its page.
    void Redraw();
    void CloseForMissingFile();
    void UpdateTitle();
    /// Takes a `QAbstractSlider::SliderAction`.
    void ScrollRows(int action);
    void ScrollColumns(int action);
    void ScrollToRow(std::int64_t row);
    /// The row at that height; above and below the rows, the nearest one.
    const NumRow& NearestRow(int y) const;

    // num_view_commands.cpp
    void AddCommands();
    void AddLookCommands();
    /// The view outlasts the handler, which may show a dialog.
    void Handle(CommandId id, CommandHandler handler, CommandRule rule = {});
    void OnUpdateData();
    void OnJumpTo();
    void OnFont();
    void OnPrint();
    bool MayDelete() const;
    /// False when the file has been rewritten unannounced, so that the selected numbers now mean other records.
    bool SelectionStillFits();
    /// The first and the last of the selected rows, without cells.
    std::vector<NumRow> SelectionEnds();
    /// Tells by their times which rows are selected: without a selection, the whole file goes.
    QString DeletionQuestion();
    void OnDeleteRows();
    void ShowAutoFile(AutoFileStep step);
    bool HasRelativeTimeBase() const;

    CProject& m_project;
    /// A closed window waits for the event loop to delete it, and must not outlive its project meanwhile.
    const std::shared_ptr<CProject> m_keepAlive;
    NumTable m_table;
    RowSelector m_selector{m_table.selection};
    NumRow m_firstClicked; ///< the row with which the selection was begun
    AutoFileBrowser m_autoFiles;
    std::vector<int> m_channels; ///< the positions of all columns
    NumPage m_page;
    PageLayoutPtr m_printLayout;
    std::int64_t m_firstRow = 0;
    int m_firstColumn = 0;
    int m_wheelRest = 0;
    int m_dataChanges = 0; ///< counts whatever renumbers the records

    QScrollBar* m_rowBar;
    QScrollBar* m_columnBar;
    GroupManager* m_tree = nullptr;
    bool m_groupsShown;
    bool m_browsing;
    bool m_closing = false;
    bool m_deleting = false;
};
