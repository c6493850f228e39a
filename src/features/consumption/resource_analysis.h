#pragma once

#include "features/consumption/periods.h"

#include <QStringList>

#include <optional>

class CProject;

enum class RAComputation {
    Quiet,
    WithProgress,
    ListOnly, ///< only the bars that are known already
};

/// Computes the bars of the range that are not finished yet, and gives the keys of all that have data. Nothing when
/// there are none, when the analysis is being computed already and when the project closes meanwhile. It keeps the
/// windows alive, so the analysis is taken as a copy. GUI thread.
std::optional<QStringList> ResourceAnalysis(CProject& project, ResourceAnalysisInfo analysis, TimeRange range,
                                            RAComputation mode = RAComputation::Quiet);

/// The first of that name; null for none. The list may change whenever events are handled. GUI thread.
ResourceAnalysisInfo* FindAnalysis(CProject& project, const QString& name,
                                   Qt::CaseSensitivity sensitivity = Qt::CaseSensitive);
/// The one that `copy` was taken from or, when the list was replaced, its namesake.
ResourceAnalysisInfo* FindAnalysis(CProject& project, const ResourceAnalysisInfo& copy);
