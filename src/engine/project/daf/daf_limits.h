#pragma once

// From the reference curves of a dynamic alarm file to its limits, for the alarm pass and the trends. Any thread.

#include "engine/project/model/channels/alarm_level.h"
#include "engine/project/model/settings/daf_info.h"

struct DAFBufferSet;
struct DAFState;

/// In the order in which `DAFState::bands` keeps them.
enum class DAFSide {
    Upper,
    Lower
};
inline constexpr int DAFSideCount = 2;

/// The reference curve that a limit follows: 0 is the lower envelope of the reference runs, or the only curve.
inline int DAFCurveOf(const DAFInfo& file, DAFSide side)
{
    return file.twoReferenceCurves && side == DAFSide::Upper ? 1 : 0;
}

constexpr int DAFLevelOf(DAFSide side)
{
    return side == DAFSide::Upper ? UpperBandLevel : LowerBandLevel;
}

/// The zone in force so many seconds after the start; null beyond the last.
const DAFZoneInfo* FindDAFZone(const DAFInfo& file, double elapsed);
/// Null without a zone, and for a channel that is not checked in it.
const DAFChannelInfo* FindDAFTolerances(const DAFZoneInfo* zone, int position);
float DAFBandValue(const DAFChannelInfo& tolerances, DAFSide side, float reference);

ScanChannelInfo DAFReference(const DAFState& daf, const DAFBufferSet& set, int curve, int sample, int slot);
