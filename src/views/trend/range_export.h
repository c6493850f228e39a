#pragma once

#include "common/time/calendar.h"

#include <QString>

class CProject;

/// Exports what lies between a trend's cursors: `Connected<RangeExport>()`. Unconnected, its buttons are disabled.
/// GUI thread.
class RangeExport {
public:
    virtual ~RangeExport() = default;

    /// An empty file name stands for all files that the range touches.
    virtual void ExportProjectData(CProject&, TimeRange, const QString& /*dataFile*/) {}
    virtual void ExportLimitExceedings(CProject&, TimeRange) {}
};
