#include "toolkit/paint/chart/pixel_line.h"

namespace {

/// Moves the end of a line along it, into the range of one coordinate. False when the line lies outside.
bool CutEnd(double& end, double& across, double other, double otherAcross, double lowest, double highest)
{
    if (end >= lowest && end <= highest)
        return true;
    const double bound = end < lowest ? lowest : highest;
    if (end < lowest ? other <= lowest : other >= highest)
        return false;
    across += (otherAcross - across) / (other - end) * (bound - end);
    end = bound;
    return true;
}

} // namespace

bool CutLineToImage(QPointF& from, QPointF& to, QSize image)
{
    /// So far outside the image.
    constexpr int Distance = 1;
    const double right = image.width() + Distance;
    const double bottom = image.height() + Distance;
    double& x1 = from.rx();
    double& y1 = from.ry();
    double& x2 = to.rx();
    double& y2 = to.ry();
    return CutEnd(x1, y1, x2, y2, -Distance, right) && CutEnd(x2, y2, x1, y1, -Distance, right) &&
           CutEnd(y1, x1, y2, x2, -Distance, bottom) && CutEnd(y2, x2, y1, x1, -Distance, bottom);
}
