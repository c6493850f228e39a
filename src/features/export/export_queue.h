#pragma once

#include "engine/hooks/automatic_export.h"

#include <list>
#include <mutex>

/// The exports of the automation. The main tick writes them a slice at a time, so that neither the measurement nor
/// the windows wait for a large file.
class ExportQueue : public AutomaticExport {
public:
    ExportQueue();
    ~ExportQueue() override;

    bool ExportProjectDataWhenIdle(CProject& project, const ExportRequest& request) override;
    void QueueExport(CProject& project, const QString& dataFile) override;
    bool DeleteAfterExport(const QString& dataFile, const QStringList& files) override;
    void ServeExports() override;
    void FinishExports(const CProject& project) override;
    /// Before the program ends. GUI thread.
    void FinishAll();

private:
    struct Entry;

    /// Of any project when it is null. None while an export is at work further up the stack.
    Entry* FirstOf(const CProject* project);
    void FinishAllOf(const CProject* project);
    void Work(Entry& entry, std::chrono::steady_clock::time_point deadline);

    std::mutex m_mutex; ///< of the list and its entries' files to delete; only the GUI thread removes entries
    std::list<Entry> m_entries;
    bool m_working = false;
};
