#pragma once

#include "common/flags.h"
#include "common/geometry/color.h"
#include "common/numbers/axis_scale.h"

#include <QString>

#include <cstdint>

enum class CurveOption : std::uint8_t {
    NoAxis = 0x1, ///< scaled and listed, but given no axis slot
    NoDecimals = 0x2,
};

/// One curve of a chart with its value axis.
struct XCrossMarker {
    /// The scale flag of a logarithmic axis, whose values are decimal logarithms.
    static constexpr int Logarithmic = AxisScaleFlag::UnitDivisions;
    static constexpr int Linear = AxisScaleFlag::FixedDivisions;

    // Set by the owner.
    bool drawn = false; ///< drawn, and listed in the legend of a stacked chart
    int channelNumber = 1;
    double rangeMinimum = 0; ///< as the user chose it
    double rangeMaximum = 0;
    int scaleFlags = Linear; ///< AxisScaleFlag bits
    QString name;
    QString shortName; ///< for an axis without room for the other one
    QString unitText;
    Color color = 0;
    Flags<CurveOption> options;
    int maxDecimals = 6;
    int labelEvery = 1; ///< divisions from one label to the next, at least

    // Wished by the owner; every layout replaces them by the rounded ones.
    double axisMinimum = 0;
    double axisMaximum = 0;
    int divisions = 10;

    // Set by the chart.
    int listIndex = 0;
    int exponent = 0;      ///< the power of ten that the labels leave out
    double firstLabel = 0; ///< divided by that power, like the step
    double labelStep = 0;
    int decimals = 0;
    double unitsPerPixel = 1;

    bool IsLogarithmic() const { return (scaleFlags & Logarithmic) != 0; }
};

/// A vertical line that bounds a numbered section of the x range.
struct XCrossMarkerInfo {
    double position = 0;
    int number = 0;
};
