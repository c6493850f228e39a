#pragma once

#include "engine/hooks/action_log.h"
#include "workbench/windows/log_list_view.h"

/// Lists one month of the e-mails and SMS that were sent and received. GUI thread only.
class ActionLogView : public LogListView {
public:
    enum Command : CommandId {
        Export = 33248,
        PrintList = 33249,
        LoadFile = 33251,
        RemoveMonth = 33257,
        Filter = 33547,
    };

    ActionLogView();

    /// The newest month's file, or the one that the user picks. Nothing when cancelled or, after a message, there is
    /// none.
    static std::optional<QString> SelectFile(bool askForFile);
    /// Warns of damaged records. A file that cannot be read is reported, and changes nothing.
    void ShowFile(const QString& path);

    void OnInitialUpdate() override;

protected:
    int EntryCount() const override { return static_cast<int>(m_records.size()); }
    TimeValue EntryTime(int entry) const override { return m_records[entry].time; }
    QStringList EntryCells(int entry) const override;

private:
    void LoadLogFile();
    void OnRemoveFile();
    void OnPrint();

    std::vector<ActionLogRecord> m_records;
    QString m_currentFile;
};
