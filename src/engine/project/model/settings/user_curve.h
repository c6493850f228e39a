#pragma once

#include "common/geometry/color.h"

#include <QByteArray>
#include <QByteArrayView>
#include <QString>

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

struct UserCurvePointInfo {
    /// Seconds: in a relative table the length of the segment that starts here, else the time of day.
    double time = 10;
    float value = 0;
    bool display = true; ///< trends draw the segment

    bool operator==(const UserCurvePointInfo&) const = default;
};

enum class CurveTimeReference : std::int32_t {
    Relative,
    Daily,
    Weekly
};

inline constexpr int UserCurveTableCount = 7;

/// A set-point profile, for alarm limits, formulas and trends. Others name it by its 0-based index.
struct UserCurveInfo {
    QString name;
    bool repeat = false;        ///< a relative table starts again after its last point
    bool interpolation = false; ///< else a point's value holds for its segment
    bool showInTrend = false;
    bool hideWithChannel = false; ///< not drawn while `scalingChannel` is not shown
    int scalingChannel = 1;       ///< the channel number whose axis scales it
    Color color = 0xFF0000;
    Color displayColor = 0; ///< the unique shade; not stored
    CurveTimeReference timeReference = CurveTimeReference::Relative;
    /// Monday to Sunday for a weekly curve; the others use the first. Times of day ascend.
    std::array<std::vector<UserCurvePointInfo>, UserCurveTableCount> tables;

    /// In the tables that are in use.
    int PointCount() const;

    bool operator==(const UserCurveInfo&) const = default;
};

/// The curve's value at a clock time; none without points. A relative curve begins at `start`.
std::optional<double> EvaluateUserCurve(const UserCurveInfo& curve, double time, double start);

struct UserCurveSample {
    double value = 0;
    bool displayed = true; ///< of the segment that holds it
};
/// The same for trends.
std::optional<UserCurveSample> SampleUserCurve(const UserCurveInfo& curve, double time, double start);

/// The block "#~USERCURVES:" of project files and ".udc" files.
QByteArray WriteUserCurvesText(const std::vector<UserCurveInfo>& curves);

/// Appends the curves of a block; `text` starts at its key line and may go on after it. Of a damaged block it takes
/// what is there.
void ReadUserCurvesText(QByteArrayView text, std::vector<UserCurveInfo>& curves);
