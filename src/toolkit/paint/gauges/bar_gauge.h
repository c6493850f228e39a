#pragma once

#include "common/flags.h"
#include "common/geometry/color.h"
#include "common/geometry/rect.h"

#include <QString>

#include <array>

class QPainter;

enum class BarGaugeFlag : int {
    NoName = 0x01,
    NoValue = 0x02,
    NoFrame = 0x04,
    NoMarks = 0x08,
    NoBackground = 0x10,
    Logarithmic = 0x20, ///< the scale ends are decimal exponents
    FromZero = 0x40,    ///< the bar starts at the value 0, not at the bottom of the scale
};

enum class BarGaugePart : int {
    Fixed = 0x1, ///< the name, the scale and the frames
    Live = 0x2,  ///< the value, its bar and the marks across that
};

/// An alarm limit across the bar. One outside the scale is not drawn.
struct BarGaugeMark {
    bool enabled = false;
    float level = 0; ///< in value units, also on a logarithmic scale
    Color color = 0;
    QString text;

    bool operator==(const BarGaugeMark&) const = default;
};

/// One channel as a vertical bar with its name, value, scale and alarm marks. A small gauge drops the mark texts, then
/// the scale, then the text rows. Any thread that owns the painter.
struct BarGauge {
    Rect rect; ///< before zoom and offset
    float value = 0;
    int status = 1; ///< anything but 0 draws no bar
    float scaleMin = 0;
    float scaleMax = 100;
    int tickCount = 5;
    Color barColor = 0;
    Color backgroundColor = 0;
    QString name;
    QString valueText;     ///< with its unit
    int nameFontSize = 0;  ///< pixels; 0 to suit the gauge
    int valueFontSize = 0; ///< likewise
    Flags<BarGaugeFlag> flags;
    std::array<BarGaugeMark, 8> marks;

    void Draw(QPainter& painter, int offsetX = 0, int offsetY = 0, float zoom = 1,
              Flags<BarGaugePart> parts = {BarGaugePart::Fixed, BarGaugePart::Live}) const;
    /// Without what is live, so that gauges are equal whose fixed parts look the same.
    BarGauge FixedPart() const;
    bool operator==(const BarGauge&) const = default;
    /// The sunken well that holds the bar, as Draw would place it.
    Rect WellRect(QPainter& painter, float zoom = 1) const;
};
