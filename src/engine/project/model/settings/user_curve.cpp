#include "engine/project/model/settings/user_curve.h"

#include "common/files/text_cursor.h"
#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "common/numbers/stored_number.h"
#include "common/strings/stored_text.h"
#include "common/time/calendar.h"
#include "common/time/time_zone.h"
#include "engine/settings/stored_lines.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "common/formula/exact_faults.h"

namespace {

using Table = std::vector<UserCurvePointInfo>;

/// Stands where older files have the point count of every table.
constexpr int CountLinesFollow = -1;

std::span<const Table> TablesInUse(const UserCurveInfo& curve)
{
    return std::span(curve.tables).first(curve.timeReference == CurveTimeReference::Weekly ? UserCurveTableCount : 1);
}

double Interpolate(double from, double to, double elapsed, double length)
{
    return length > 0 ? from + (to - from) * elapsed / length : from;
}

double SegmentLength(const UserCurvePointInfo& point)
{
    return std::max(0.0, point.time);
}

UserCurveSample RelativeValue(const UserCurveInfo& curve, double elapsed)
{
    const Table& points = curve.tables.front();
    elapsed = std::max(0.0, elapsed);
    if (curve.repeat) {
        double cycle = 0;
        for (const UserCurvePointInfo& point : points)
            cycle += SegmentLength(point);
        if (cycle > 0)
            elapsed = std::fmod(elapsed, cycle);
    }
    for (std::size_t index = 0; index < points.size(); ++index) {
        const UserCurvePointInfo& point = points[index];
        if (elapsed < SegmentLength(point)) {
            const bool moves = curve.interpolation && (curve.repeat || index + 1 < points.size());
            const float next = points[(index + 1) % points.size()].value;
            return {moves ? Interpolate(point.value, next, elapsed, point.time) : point.value, point.display};
        }
        elapsed -= SegmentLength(point);
    }
    return {points.back().value, points.back().display};
}

/// A point of a daily or weekly curve, timed from the midnight that began the day in question.
struct PlacedPoint {
    double time = 0;
    double value = 0;
    bool display = true;
};

PlacedPoint Place(const UserCurvePointInfo& point, int daysLater = 0)
{
    return {point.time + daysLater * SecondsPerDay, point.value, point.display};
}

/// The nearest point on another day: the last one of an earlier day, or the first one of a later day. A daily curve
/// is a cycle of one day. Some day has a point.
PlacedPoint PointOfNeighbouringDay(std::span<const Table> days, int today, int direction)
{
    const int dayCount = static_cast<int>(days.size());
    for (int distance = direction;; distance += direction) {
        const Table& table = days[(today + distance + dayCount) % dayCount];
        if (!table.empty()) {
            const UserCurvePointInfo& point = direction < 0 ? table.back() : table.front();
            return Place(point, distance);
        }
    }
}

UserCurveSample CalendarValue(const UserCurveInfo& curve, TimeValue time)
{
    const std::span<const Table> days = TablesInUse(curve);
    const int today = days.size() > 1 ? GetWeekdayIndex(time) : 0;
    const double timeOfDay = time - TruncateToDay(time);

    const Table& table = days[today];
    const auto later = std::ranges::upper_bound(table, timeOfDay, {}, &UserCurvePointInfo::time);
    const PlacedPoint current =
        later != table.begin() ? Place(*std::prev(later)) : PointOfNeighbouringDay(days, today, -1);
    if (!curve.interpolation)
        return {current.value, current.display};
    const PlacedPoint next = later != table.end() ? Place(*later) : PointOfNeighbouringDay(days, today, 1);
    return {Interpolate(current.value, next.value, timeOfDay - current.time, next.time - current.time),
            current.display};
}

void WriteCurve(const UserCurveInfo& curve, QByteArray& text)
{
    text += FormatStored("%d,%d,%d,%d,%d,%d,%d,%d,%d,0,0\n%s\n", CountLinesFollow, curve.repeat, curve.interpolation,
                         curve.showInTrend, curve.scalingChannel, curve.hideWithChannel,
                         static_cast<std::int32_t>(curve.color), static_cast<int>(curve.timeReference),
                         UserCurveTableCount, OneLine(curve.name));
    for (const Table& table : curve.tables) {
        text += FormatBytes("%d,0,0,0\n", static_cast<int>(table.size()));
        for (const UserCurvePointInfo& point : table)
            text += FormatBytes("%lf,%s,%d,0,0,0\n", point.time, StoredNumber(point.value), !point.display);
    }
}

/// Moves past the line only when it begins with a number. So a count that is too high ends at the next key of a
/// project file, or at the trailer of a curve file, instead of making points of what follows.
template <typename... Fields>
bool ReadNumberLine(TextCursor& cursor, Fields&... fields)
{
    if (ScanNumbers(cursor.ScanToken(), fields...) == 0)
        return false;
    cursor.SkipLine();
    return true;
}

std::optional<Table> ReadTable(TextCursor& cursor, int count)
{
    if (count < 0 && !ReadNumberLine(cursor, count))
        return std::nullopt;
    Table table;
    for (; count > 0; --count) {
        UserCurvePointInfo point;
        bool hidden = false;
        if (!ReadNumberLine(cursor, point.time, point.value, hidden))
            break;
        point.display = !hidden;
        table.push_back(point);
    }
    return table;
}

std::optional<UserCurveInfo> ReadCurve(TextCursor& cursor)
{
    UserCurveInfo curve;
    int pointCount = 0;
    int tableCount = 0;
    if (!ReadNumberLine(cursor, pointCount, curve.repeat, curve.interpolation, curve.showInTrend, curve.scalingChannel,
                        curve.hideWithChannel, curve.color, curve.timeReference, tableCount))
        return std::nullopt;
    curve.name = cursor.TakeText();

    // Surplus tables are read to get past them. Those of an older file without points take no lines.
    tableCount = pointCount == 0 ? 1 : std::max(tableCount, 1);
    for (int index = 0; index < tableCount; ++index) {
        std::optional<Table> table = ReadTable(cursor, pointCount);
        if (!table || (pointCount > 0 && table->empty()))
            break;
        if (index < UserCurveTableCount)
            curve.tables[index] = std::move(*table);
    }
    return curve;
}

} // namespace

int UserCurveInfo::PointCount() const
{
    std::size_t count = 0;
    for (const Table& table : TablesInUse(*this))
        count += table.size();
    return static_cast<int>(count);
}

std::optional<double> EvaluateUserCurve(const UserCurveInfo& curve, double time, double start)
{
    const std::optional<UserCurveSample> sample = SampleUserCurve(curve, time, start);
    return sample ? std::optional(sample->value) : std::nullopt;
}

std::optional<UserCurveSample> SampleUserCurve(const UserCurveInfo& curve, double time, double start)
{
    if (curve.PointCount() == 0)
        return std::nullopt;
    if (curve.timeReference == CurveTimeReference::Relative)
        return RelativeValue(curve, ApplyDaylightSavingShift(time, -1) - ApplyDaylightSavingShift(start, -1));
    return CalendarValue(curve, time);
}

QByteArray WriteUserCurvesText(const std::vector<UserCurveInfo>& curves)
{
    QByteArray text = FormatBytes("#~USERCURVES:\n%d,0,0,0,0\n", static_cast<int>(curves.size()));
    for (const UserCurveInfo& curve : curves)
        WriteCurve(curve, text);
    return text;
}

void ReadUserCurvesText(QByteArrayView text, std::vector<UserCurveInfo>& curves)
{
    TextCursor cursor(text);
    cursor.SkipLine();
    int count = 0;
    ReadNumberLine(cursor, count);
    for (; count > 0; --count) {
        std::optional<UserCurveInfo> curve = ReadCurve(cursor);
        if (!curve)
            return;
        curves.push_back(std::move(*curve));
    }
}
