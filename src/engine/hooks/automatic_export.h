#pragma once

#include "common/time/time_value.h"

#include <QString>

#include <vector>

class CProject;

/// What a script sets in place of the project's export settings. Empty and 0 leave each as it is.
struct ExportOverrides {
    QString outputFile = {};
    std::vector<unsigned> channels = {}; ///< numbers
    int everyNthScan = 0;
    int flags = 0;
};

/// Exports by a project's automation settings. Unconnected, nothing is exported.
class AutomaticExport {
public:
    virtual ~AutomaticExport() = default;

    /// Waits until the project's queued data is on disk, then exports the data file without any dialog. Times of 0
    /// mean all of the file, an empty name the project's data as a whole. True when it was exported.
    virtual bool ExportProjectDataWhenIdle(CProject&, TimeValue /*from*/, TimeValue /*to*/, const QString& /*dataFile*/,
                                           const ExportOverrides& = {})
    {
        return false;
    }
};
