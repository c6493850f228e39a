#include "toolkit/paint/fonts.h"

#include <QFontMetricsF>

#include <algorithm>

namespace {

constexpr int DefaultLineHeight = 16;
constexpr int LargestHeight = 10000;

void SetFace(QFont& font, const QString& faceName)
{
    font.setStyleHint(QFont::SansSerif);
    if (faceName.compare("Tahoma", Qt::CaseInsensitive) == 0) {
        font.setFamily("DejaVu Sans");
        font.setStretch(QFont::SemiCondensed);
    } else if (faceName.isEmpty() || faceName.compare("Verdana", Qt::CaseInsensitive) == 0) {
        font.setFamily("DejaVu Sans");
    } else {
        font.setFamily(faceName);
    }
}

int CharacterHeightForLine(QFont font, int lineHeight)
{
    constexpr int Probe = 200;
    font.setPixelSize(Probe);
    return qRound(lineHeight * Probe / std::max(QFontMetricsF(font).height(), 1.0));
}

} // namespace

QFont MakeFont(const LogicalFont& stored)
{
    constexpr int LightestBold = 600;
    QFont font;
    SetFace(font, stored.faceName);
    // Stored weights below normal mean normal: the faces they were chosen for have nothing lighter.
    font.setBold(stored.weight >= LightestBold);
    font.setItalic(stored.italic != 0);
    font.setUnderline(stored.underline != 0);
    font.setStrikeOut(stored.strikeOut != 0);
    const int height =
        stored.height == 0 ? DefaultLineHeight : std::clamp(stored.height, -LargestHeight, LargestHeight);
    font.setPixelSize(std::max(1, height < 0 ? -height : CharacterHeightForLine(font, height)));
    return font;
}

QFont MakeFont(const QString& faceName, int height, int weight)
{
    return MakeFont(LogicalFont{.height = height, .weight = weight, .faceName = faceName});
}

LogicalFont ToLogicalFont(const QFont& font, int dotsPerInch)
{
    const int pixels =
        font.pixelSize() > 0 ? font.pixelSize() : qRound(font.pointSizeF() * dotsPerInch / PointsPerInch);
    return {.height = -pixels,
            .weight = font.weight(),
            .italic = font.italic(),
            .underline = font.underline(),
            .strikeOut = font.strikeOut(),
            .faceName = font.family().left(LogicalFont::MaxFaceNameLength)};
}
