#include "toolkit/paint/chart/pixel_cover.h"

#include <QPainter>

#include <gmock/gmock.h>

#include <random>

namespace {

QImage Draw(QSize size, const std::vector<QLine>& lines)
{
    QImage image(size, QImage::Format_RGB32);
    image.fill(Qt::black);
    QPainter painter(&image);
    painter.setPen(Qt::red);
    painter.drawLines(lines.data(), static_cast<int>(lines.size()));
    return image;
}

} // namespace

/// Each line by itself, for many together would hide a pixel that one has too few.
TEST(PixelCover, CoversWhatQPainterDraws)
{
    constexpr QSize Size(200, 120);
    std::mt19937 random(1);
    for (const int reach : {0, 20, 10'000}) {
        const auto end = [&] {
            return QPoint(std::uniform_int_distribution(-reach, Size.width() - 1 + reach)(random),
                          std::uniform_int_distribution(-reach, Size.height() - 1 + reach)(random));
        };
        PixelCover cover;
        for (int round = 0; round < 5'000; ++round) {
            const QLine line(end(), end());
            cover.Begin(Size, Rect::FromQRect(QRect(line.p1(), QSize(1, 1)) | QRect(line.p2(), QSize(1, 1))));
            cover.AddLine(line.p1(), line.p2());
            std::vector<QLine> covered;
            cover.TakeLines(covered);
            ASSERT_EQ(Draw(Size, covered), Draw(Size, {line}))
                << line.x1() << "," << line.y1() << " " << line.x2() << "," << line.y2();
        }
    }
}
