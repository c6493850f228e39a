#pragma once

#include "common/time/calendar.h"

#include <QString>

class CProject;

// The smaller operations of the dialog "Project data operations", and which of all are on offer. GUI thread.

struct DataOperationRules {
    bool copy = false;
    bool combineProjects = false;
    bool removeProjects = false;
    bool deleteLogFiles = false;
    bool deleteData = false;
    bool combineAutoFiles = false;
    bool deleteAutoFiles = false;
    bool combineWithOriginal = false;
    bool checkData = false;
    bool fillGaps = false;
    // These are hidden rather than disabled.
    bool createIndex = false;
    bool createEmptyFile = false;
    bool updateCloud = false;
    bool updateSql = false;
    bool deleteZeroMeasurement = false;
};

/// By the user's rights and the state of the project, which may be null.
DataOperationRules GetDataOperationRules(const CProject* project);

/// Here or, for a remote view, on its server.
bool IsRunningAnywhere(const CProject& project);

/// False when an index could not be built.
bool CreateIndexFiles(CProject& project);

/// Widens what is still to be sent again so that it covers `range`.
void WidenReupload(CProject& project, TimeRange& pending, TimeRange range);

/// Its files, its records and the values taken from it. Does not save the project.
bool RemoveZeroMeasurement(CProject& project);
