#pragma once

#include "common/time/calendar.h"

#include <QStringList>

struct CombineEntry {
    QString path;
    TimeRange recorded = {};
};

/// -1, 0 or 1: by first time, with an unknown one last.
int CompareCombineEntries(const CombineEntry& first, const CombineEntry& second);

struct CombineOptions {
    QString target = {}; ///< empty: the user is asked
    bool silent = false; ///< no access check, message, progress or audit record
    bool imported = false;
};

/// Joins recorded projects with the same channels into a new one that has the settings of the earliest. The sources
/// stay as they are. Returns its path; empty when none was made. GUI thread, or any thread when silent.
QString CombineProject(const QStringList& files, const CombineOptions& options = {});
