#include "engine/project/recording/reading/checkpoints.h"

#include "common/numbers/numeric.h"
#include "engine/project/math/math_preparation.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"

#include <algorithm>
#include <ranges>

namespace {

constexpr int SmallestSpacing = 10;
constexpr int CheckpointsPerRecording = 1000;
constexpr std::size_t MostCheckpoints = 2000;

bool CopyState(const MathStateSet& source, MathStateSet& target)
{
    if (!CopyCheckpointState(source, target))
        return false;
    target.controllers = source.controllers;
    return true;
}

} // namespace

int ComputeCheckpointSpacing(CProject& project)
{
    const std::scoped_lock lock(DataFileLock());
    RecordedData& recorded = project.recorded;
    if (recorded.checkpointSpacing == 0) {
        const double duration = recorded.totalRange.last - recorded.totalRange.first;
        recorded.checkpointSpacing = std::max(SmallestSpacing, TruncateToInt(duration / CheckpointsPerRecording));
    }
    return recorded.checkpointSpacing;
}

bool StoreScanCheckpoint(CProject& project, TimeValue time, std::int64_t position, const MathStateSet& math,
                         const RecordedChannels& channels)
{
    const std::scoped_lock lock(DataFileLock());
    const std::int64_t second = TruncateToInt64(time);
    if (static_cast<double>(second % ComputeCheckpointSpacing(project)) >= project.settings.interval.seconds ||
        project.document.closing)
        return false;
    std::vector<FastDataAccessScanInfo>& checkpoints = project.recorded.checkpoints;
    if (!checkpoints.empty() && checkpoints.front().math.formulas != math.formulas)
        checkpoints.clear();
    const auto secondOf = [](const FastDataAccessScanInfo& old) { return TruncateToInt64(old.time); };
    const auto place = std::ranges::lower_bound(checkpoints, second, {}, secondOf);
    if (place != checkpoints.end() && secondOf(*place) == second)
        return false;

    FastDataAccessScanInfo& checkpoint = *checkpoints.emplace(place);
    checkpoint.time = time;
    checkpoint.position = position;
    CopyState(math, checkpoint.math);
    for (const RecordedChannel& channel : channels) {
        checkpoint.decodedValues.push_back(channel.recorded.decoded);
        checkpoint.values.push_back({channel.recorded.status, static_cast<float>(channel.recorded.value)});
    }
    if (checkpoints.size() > MostCheckpoints) {
        checkpoints.clear();
        project.recorded.checkpointSpacing = 0;
    }
    return true;
}

std::optional<FastDataAccessScanInfo> FindScanCheckpoint(CProject& project, TimeValue from, TimeValue to)
{
    const std::scoped_lock lock(DataFileLock());
    ComputeCheckpointSpacing(project);
    const std::vector<FastDataAccessScanInfo>& checkpoints = project.recorded.checkpoints;
    const auto after = std::ranges::upper_bound(checkpoints, to, {}, &FastDataAccessScanInfo::time);
    const bool found = after != checkpoints.begin() && std::prev(after)->time >= from;
    return found ? std::optional(*std::prev(after)) : std::nullopt;
}

bool RestoreScanCheckpoint(const FastDataAccessScanInfo& checkpoint, MathStateSet& math, RecordedChannels& channels)
{
    if (checkpoint.values.size() != channels.size() || !CopyState(checkpoint.math, math))
        return false;
    for (std::size_t position = 0; position < channels.size(); ++position) {
        RecordedChannelState& recorded = channels[position].recorded;
        recorded.decoded = checkpoint.decodedValues[position];
        recorded.status = checkpoint.values[position].status;
        recorded.value = checkpoint.values[position].value;
    }
    return true;
}

void ForgetRecordedPositions(CProject& project)
{
    const std::scoped_lock lock(DataFileLock());
    project.recorded.segments.clear();
    project.recorded.searchedFiles.clear();
    project.recorded.checkpoints.clear();
    project.recorded.checkpointSpacing = 0;
}
