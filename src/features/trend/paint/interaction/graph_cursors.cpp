#include "features/trend/paint/interaction/graph_cursors.h"

#include "engine/project/model/project.h"
#include "engine/project/recording/reading/clock_set_back.h"
#include "engine/project/recording/reading/recorded_data_reader.h"
#include "features/trend/paint/state/data_sources.h"
#include "features/trend/paint/state/graph_axes.h"
#include "features/trend/paint/state/graph_state.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr int JumpsPerSpan = 40;
constexpr int GrabDistance = 10;
constexpr std::array<double, 2> FirstPlaces = {1 / 2.0, 1 / 1.5}; ///< of the plot's width

RecordedDataReader* OpenCursorReader(const GraphState& state, GraphCursor& cursor)
{
    if (!cursor.reader)
        cursor.reader = MakeCursorReader(state);
    return cursor.reader && cursor.reader->HasData() ? cursor.reader.get() : nullptr;
}

void TakeChannelValue(GraphCursor& cursor)
{
    const bool known = cursor.channel >= 1 && cursor.channel <= std::ssize(cursor.scan);
    const ScanChannelInfo value =
        known ? cursor.scan[cursor.channel - 1] : ScanChannelInfo::WithStatus(ValueStatus::NoData);
    cursor.value = value.value;
    cursor.status = value.status;
}

/// Takes the scan that the reader has sought, or only its time while the formulas have far to go.
bool ReadCursorScan(const GraphState& state, GraphCursor& cursor)
{
    RecordedDataReader& reader = *cursor.reader;
    const bool ready = reader.CatchUp(std::chrono::steady_clock::now() + state.slice);
    if (ready && !reader.Next() && !reader.Previous()) {
        cursor.reader.reset();
        return false;
    }
    cursor.computing = !ready;
    cursor.time = ready ? reader.Time() : reader.UpcomingTime().value_or(cursor.time);
    cursor.block = ready ? reader.BlockNumber() : cursor.block;
    cursor.scan.clear();
    for (const ComputedValue& value : ready ? reader.Values() : std::span<const ComputedValue>())
        cursor.scan.push_back(value.AsSlot());
    TakeChannelValue(cursor);
    return true;
}

bool StepCursor(GraphState& state, int index, bool forward)
{
    GraphCursor& cursor = state.cursors.at(index);
    if (forward ? cursor.time >= state.endTime : cursor.time <= state.startTime)
        return false;
    if (!cursor.reader && !MoveCursorTo(state, index, cursor.time))
        return false;
    RecordedDataReader& reader = *cursor.reader;
    if (forward ? cursor.computing && !reader.SeekBlock(cursor.block + 1) : !reader.SeekPrevious())
        return false;
    cursor.block += forward ? 1 : -1;
    return ReadCursorScan(state, cursor);
}

TimeValue TimeAtPartOfPlot(const GraphState& state, double part)
{
    const Rect& plot = state.screens.front().Plot();
    return PixelToTime(state, plot.left + std::floor(plot.Width() * part));
}

} // namespace

TimeValue PixelToTime(const GraphState& state, double x)
{
    return AxisToTime(state, PixelToAxis(state, x));
}

BitBuffer ShownChannels(const GraphState& state, std::optional<int> screen)
{
    BitBuffer shown = AllocBitBuffer(state.project.channels.Count());
    for (int each = screen.value_or(0); each <= screen.value_or(state.screenCount - 1); ++each) {
        for (const Channel& channel : state.project.channels) {
            if (ScreenShowsChannel(state, channel, each))
                SetBit(shown, channel.number - 1);
        }
    }
    return shown;
}

bool MoveCursorTo(GraphState& state, int index, TimeValue time)
{
    GraphCursor& cursor = state.cursors.at(index);
    RecordedDataReader* reader = OpenCursorReader(state, cursor);
    if (!reader) {
        cursor.reader.reset();
        return false;
    }
    time = std::max(std::min(time, state.endTime), state.startTime);
    if (!reader->SeekBlock(cursor.block) || reader->UpcomingTime() != time)
        cursor.block = FindNearestPass(reader->Blocks(), time);
    if (!reader->SeekBlock(cursor.block))
        reader->SeekPrevious();
    return ReadCursorScan(state, cursor);
}

bool MoveCursor(GraphState& state, int index, CursorMove move)
{
    const TimeValue before = state.cursors.at(index).time;
    const double jump = VisibleRange(state).Span() * SecondsPerAxisUnit(state) / JumpsPerSpan;
    switch (move) {
    case CursorMove::Left:
    case CursorMove::Right:
        return StepCursor(state, index, move == CursorMove::Right);
    case CursorMove::JumpRight:
        return MoveCursorTo(state, index, before + jump);
    case CursorMove::JumpLeft:
        return MoveCursorTo(state, index, before - jump) &&
               (state.cursors[index].time != before || StepCursor(state, index, false));
    }
    return false;
}

bool CenterCursor(GraphState& state, int index)
{
    return MoveCursorTo(state, index, TimeAtPartOfPlot(state, FirstPlaces.front()));
}

bool SwitchCursorOn(GraphState& state, int index, int channelNumber, std::optional<TimeValue> time)
{
    GraphCursor& cursor = state.cursors.at(index);
    if (!time && !cursor.on)
        time = TimeAtPartOfPlot(state, FirstPlaces[index]);
    if (time && !MoveCursorTo(state, index, *time))
        return false;
    cursor.on = true;
    cursor.channel = channelNumber;
    TakeChannelValue(cursor);
    return true;
}

void PlaceCursorsAtRect(GraphState& state, int left, int right)
{
    const std::vector<int> shown = BitsToIntList(ShownChannels(state, 0), state.project.channels.Count(), 1);
    if (shown.empty())
        return;
    int channelNumber = shown.front();
    for (const int index : {0, 1}) {
        if (state.cursors[index].on)
            channelNumber = state.cursors[index].channel;
        SwitchCursorOn(state, index, channelNumber, PixelToTime(state, index == 0 ? left : right));
    }
}

void SwitchCursorOff(GraphState& state, int index)
{
    state.cursors.at(index).on = state.cursors[index].computing = false;
    state.cursors[index].reader.reset();
}

void AllCursorsOff(GraphState& state)
{
    SwitchCursorOff(state, 0);
    SwitchCursorOff(state, 1);
}

void RefreshCursors(GraphState& state)
{
    CloseCursorReaders(state);
    for (const int index : {0, 1}) {
        if (state.cursors[index].on)
            MoveCursorTo(state, index, state.cursors[index].time);
    }
    CloseIdleCursorReaders(state);
}

bool ComputeCursorValues(GraphState& state)
{
    for (const int index : {0, 1}) {
        GraphCursor& cursor = state.cursors[index];
        if (cursor.computing &&
            !(cursor.reader ? ReadCursorScan(state, cursor) : MoveCursorTo(state, index, cursor.time)))
            cursor.computing = false;
    }
    return std::ranges::none_of(state.cursors, &GraphCursor::computing);
}

void CloseIdleCursorReaders(GraphState& state)
{
    for (GraphCursor& cursor : state.cursors) {
        if (!cursor.computing)
            cursor.reader.reset();
    }
}

void CloseCursorReaders(GraphState& state)
{
    for (GraphCursor& cursor : state.cursors)
        cursor.reader.reset();
}

std::optional<int> FindCursorAt(const GraphState& state, int x)
{
    if (!state.cursors.front().on || !state.HasTimeAxis())
        return std::nullopt;
    for (const int index : {0, 1}) {
        const GraphCursor& cursor = state.cursors[index];
        if (cursor.on && std::abs(TimeToPixel(state, cursor.time) - x) < GrabDistance)
            return index;
    }
    return std::nullopt;
}
