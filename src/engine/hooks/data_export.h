#pragma once

#include "common/time/calendar.h"

#include <QString>

class CProject;

enum class ExportSource {
    RecordedData,
    ReferenceFile
};

/// The exports that the user starts, each with its dialog: `Connected<DataExport>()`. Unconnected, their commands
/// are disabled. True when something was exported. GUI thread only.
class DataExport {
public:
    virtual ~DataExport() = default;

    virtual bool ExportProjectData(CProject&, ExportSource) { return false; }
    virtual bool ExportLimitExceedings(CProject&) { return false; }

    /// What lies between a trend's cursors. An empty file name stands for all files that the range touches.
    virtual void ExportRange(CProject&, TimeRange, const QString& /*dataFile*/) {}
    virtual void ExportLimitExceedingsInRange(CProject&, TimeRange, const QString& /*dataFile*/) {}
};
