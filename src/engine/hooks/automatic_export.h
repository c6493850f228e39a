#pragma once

#include "common/flags.h"
#include "common/time/calendar.h"

#include <QStringList>

#include <vector>

class CProject;

/// Scripts pass the numbers.
enum class ExportFlag : std::uint32_t {
    WholeFile = 0x1, ///< a file of reference measurements: no range, no reduction, values as stored
    Silent = 0x2,    ///< trouble goes to the log
    NoProgress = 0x4,
    HideRange = 0x8,
};

/// Which recorded data is exported, and where to.
struct ExportRequest {
    TimeRange range = {};    ///< an end that is 0 is that end of the data file
    QString dataFile = {};   ///< empty for the project's data
    QString outputFile = {}; ///< empty for a name of the data file and the time, in the export folder
    Flags<ExportFlag> flags = {};
    std::vector<int> channels = {}; ///< numbers from 1; empty for those that are marked for export
    int everyNth = 0;               ///< above 1 it replaces the reduction of the settings
};

/// Exports without a dialog, by the saved default settings. Unconnected, nothing is exported.
class AutomaticExport {
public:
    virtual ~AutomaticExport() = default;

    /// Waits until the project's queued data is on disk, then exports. True when the file was written. GUI thread.
    virtual bool ExportProjectDataWhenIdle(CProject&, const ExportRequest&) { return false; }

    /// Leaves the export of a whole data file to the main tick; an empty name is the project's. Any thread.
    virtual void QueueExport(CProject&, const QString& /*dataFile*/) {}
    /// True when an export of the data file is queued: `files` are then deleted after it. Any thread.
    virtual bool DeleteAfterExport(const QString& /*dataFile*/, const QStringList& /*files*/) { return false; }
    /// The data file is being replaced: a queued export must not take the new one for it, nor delete it. Any thread.
    virtual void DropExports(const QString& /*dataFile*/) {}

    // GUI thread.
    /// For the main tick: works on the queue for a moment.
    virtual void ServeExports() {}
    /// Completes the queued exports of the project, before it closes or its data changes.
    virtual void FinishExports(const CProject&) {}
};
