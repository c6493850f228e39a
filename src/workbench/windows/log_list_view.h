#pragma once

#include "common/text.h"
#include "common/time/calendar.h"
#include "toolkit/lists/list_marking.h"
#include "toolkit/lists/x_list_view.h"

#include <QStringList>
#include <QTimer>

#include <optional>

class MDIFrame;
struct SortModes;

/// Base of the windows that list a log: a row for each entry that passes the filter, with the time in the first
/// column, whose heading turns the order. Entries are known by their index. GUI thread only.
class LogListView : public XListView {
public:
    /// The commands that the event log and the administrator log share.
    enum LogCommand : CommandId {
        PrintLog = 33219,
        ExportLog = 33220,
        MarkLines = 33252,
        RemoveLog = 33256,
        FilterLog = 33544,
    };

    /// Shows the entries anew; the selection and the scroll position stay. The rows of a long log come by and by, from
    /// the event loop.
    void FillList();
    void CompleteRows() override;

    /// The frame of a log window, at most of that size.
    static std::unique_ptr<MDIFrame> MakeFrame(std::unique_ptr<LogListView> view, const QString& title, QSize size);

protected:
    /// `order` is the last setting that holds the order of all windows of the class.
    LogListView(WindowKind kind, int SortModes::*order, const Text& helpTopic);

    virtual int EntryCount() const = 0;
    virtual TimeValue EntryTime(int entry) const = 0;
    /// The texts of the columns.
    virtual QStringList EntryCells(int entry) const = 0;
    /// What the filter is tried on.
    virtual QStringList FilterFields(int entry) const { return EntryCells(entry); }
    virtual double SortKey(int entry) const { return EntryTime(entry); }

    struct CommandLook {
        QString menuText;
        QString toolTip;
        QIcon icon;
    };
    /// Appends a command to the toolbar and the options menu.
    void AddCommand(CommandId id, const CommandLook& look, CommandHandler handler, CommandRule rule = {});
    /// Appends a button to the toolbar alone.
    void AddButton(CommandId id, const CommandLook& look, CommandHandler handler, CommandRule rule = {});
    /// The last commands of every log window.
    void AddPrintAndHelp(CommandId print, const QString& toolTip, CommandHandler handler);

    /// A column grows where its heading, or the time of the first column, needs more room.
    void AddTimeColumn(int width, int times = 1);
    /// At least as wide as its heading and the `widest` text.
    void AddColumn(const QString& heading, int width, const QString& widest = {});
    /// The last column takes the rest of the window, and at least the room for its longest text.
    void FitLastColumn();

    /// False too while the list is being filled.
    bool HasRows() const { return !m_fillTimer.isActive() && List().GetItemCount() > 0; }
    /// Selects the entry's row and scrolls there, as soon as all rows are there.
    void ShowEntry(int entry);
    bool MayExport() const;
    /// Never the log of a batch or of a file that another instance has sent.
    bool MayRemoveProjectLog() const;
    int EntryOfRow(int row) const { return static_cast<int>(List().GetRowData(row)); }
    std::vector<int> EntriesOfRows(const std::vector<int>& rows) const;

    // These run dialogs, during which the window may close. Then they give false.
    bool AskFilter();
    bool Confirm(const QString& question);

    void Mark(TimeRange span);
    /// Tells the project's print script and its text tokens which span is printed, and waits for the script.
    void RunPrintScript(TimeRange span, std::optional<int> printout);
    void CloseWindow();

    bool OnListColumnClick(int column) override;

private:
    void AddRows();
    bool IsNewestFirst() const;
    void ShowOrder();
    void SortRows();
    int ColumnWidthFor(const QString& text) const;

    int SortModes::*m_order;
    Text m_helpTopic;
    QString m_filter;
    std::vector<MenuItem> m_buttons;

    QTimer m_fillTimer; ///< active until all entries have their rows
    int m_nextEntry = 0;
    int m_scrollPosition = 0;
    KeptSelection m_selection;
    bool m_fitsLastColumn = false;
    std::optional<int> m_entryToShow;
};

/// The names, without extension and in ascending order, of a folder's files that match the pattern.
QStringList ListLogNames(const QString& folder, const QString& pattern);
