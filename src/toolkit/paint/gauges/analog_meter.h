#pragma once

#include "common/flags.h"
#include "common/geometry/color.h"
#include "common/geometry/rect.h"

#include <QString>

#include <vector>

class QPainter;

enum class AnalogMeterFlag : int {
    NoAlarmBands = 0x1,
    Logarithmic = 0x2, ///< the range is in decades
};

struct AnalogMeterAlarmInfo {
    enum class Kind {
        Lower = 0,
        Upper = 1
    };

    float limit = 0;
    Color color = 0;
    Kind kind = Kind::Upper;
    /// In degrees, clockwise from pointing right; the scale runs from 135 to 405. Set for the bands.
    float startAngle = 0;
    float sweep = 0;
};

/// One value as a round dial with a needle, coloured alarm bands and the value's text. One thread at a time.
class AnalogMeter {
public:
    /// Call it after changing the limits or the range. The first Draw calls it by itself.
    void PrepareAlarmBands();
    void Draw(QPainter& painter, int offsetX = 0, int offsetY = 0, float scale = 1);
    /// The same in two steps, for a caller that keeps the dial as a picture: it does not depend on the value.
    QRectF Area(int offsetX = 0, int offsetY = 0, float scale = 1) const;
    void DrawDial(QPainter& painter, const QRectF& area);
    void DrawReading(QPainter& painter, const QRectF& area) const;
    /// What Draw writes below the centre.
    QString ValueText() const;

    Rect rect; ///< drawn at 80 by 80 pixels at least
    float value = 0;
    int status = 1; ///< anything but 0 shows the status text and no needle
    float minimum = 0;
    float maximum = 100;
    int decimals = 2;
    QString unitText;
    Flags<AnalogMeterFlag> flags;
    std::vector<AnalogMeterAlarmInfo> alarmLimits;

    // Computed from the limits, each from its end of the scale inwards.
    std::vector<AnalogMeterAlarmInfo> lowerBands;
    std::vector<AnalogMeterAlarmInfo> upperBands;
    float normalArcStart = 135;
    float normalArcSweep = 270;

private:
    void ComputeBandAngles();

    bool m_bandsPrepared = false;
};
