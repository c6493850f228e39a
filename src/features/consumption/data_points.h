#pragma once

#include "common/time/calendar.h"
#include "engine/project/model/settings/consumption_settings.h"

#include <QHash>

#include <span>

class CProject;

// The bars that the analyses have computed, and the ".radp" file, which keeps the finished ones from one run of the
// program to the next. Any thread; these take `RADataPointsLock`, from `RenewDataPoints` on `DataFileLock` before it.

using RADataPointMap = QHash<QString, RADataPointInfo>;

/// By key.
RADataPointMap GetDataPoints(const ResourceAnalysisInfo& analysis);
/// 0 when there is no such bar.
double GetDataPointTotal(const ResourceAnalysisInfo& analysis, const QString& key);

/// Replaces the points of the same keys and appends the others. A long list loses its older half.
void StoreDataPoints(const ResourceAnalysisInfo& analysis, std::span<const RADataPointInfo> points);
void ClearDataPoints(const ResourceAnalysisInfo& analysis);
/// Lets them be computed anew. Those whose scans are gone stay.
void RenewDataPoints(CProject& project, const ResourceAnalysisInfo& analysis);
/// Renews them when a channel has become a counter since they were computed, or is none any more.
void FollowCounters(CProject& project, const ResourceAnalysisInfo& analysis);

/// False when the file is missing or of another kind.
bool LoadRADataPoints(CProject& project);
/// Through the save manager.
void SaveRADataPoints(CProject& project);
/// Drops the points that depend on the scans of the range, and saves the rest.
void InvalidateRADataPoints(CProject& project, TimeRange range);
