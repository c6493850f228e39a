#include "toolkit/paint/chart/pixel_cover.h"

#include <QPainter>

#include <gmock/gmock.h>

#include <random>
#include <ranges>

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
        for (int round = 0; round < 1'000; ++round) {
            const QLine line(end(), end());
            cover.Begin(Size);
            cover.BeginCurve(Rect::FromQRect(QRect(line.p1(), QSize(1, 1)) | QRect(line.p2(), QSize(1, 1))));
            cover.AddLine(line.p1(), line.p2());
            std::vector<QLine> covered;
            cover.TakeLines(covered);
            ASSERT_EQ(Draw(Size, covered), Draw(Size, {line}))
                << line.x1() << "," << line.y1() << " " << line.x2() << "," << line.y2();
        }
    }
}

/// Three curves of two colours each, so dense that most lines add nothing.
TEST(PixelCover, LeavesOutWhatLiesBelow)
{
    constexpr QSize Size(200, 120);
    std::mt19937 random(1);
    std::normal_distribution<double> noise(0, 25);
    std::array<std::array<std::vector<QLine>, 2>, 3> curves;
    for (std::size_t curve = 0; curve < curves.size(); ++curve) {
        QPoint last(20, 20);
        for (int line = 0; line < 20'000; ++line) {
            const QPoint at(static_cast<int>(40 + line / 150 + noise(random)),
                            static_cast<int>(20 * curve + noise(random)));
            if (at != last)
                curves[curve][random() % 2].emplace_back(last, at);
            last = at;
        }
    }
    constexpr std::array Colors{Qt::red, Qt::green, Qt::blue, Qt::cyan, Qt::magenta, Qt::yellow};
    const auto draw = [&] {
        QImage image(Size, QImage::Format_RGB32);
        image.fill(Qt::black);
        QPainter painter(&image);
        for (std::size_t layer = 0; layer < Colors.size(); ++layer) {
            const std::vector<QLine>& lines = curves[layer / 2][layer % 2];
            painter.setPen(Colors[layer]);
            painter.drawLines(lines.data(), static_cast<int>(lines.size()));
        }
        return image;
    };
    const QImage whole = draw();
    PixelCover cover;
    cover.Begin(Size);
    std::size_t count = 0;
    for (auto& colors : std::views::reverse(curves)) {
        cover.BeginCurve({-1000, -1000, 1000, 1000});
        for (std::vector<QLine>& lines : colors) {
            for (const QLine& line : lines)
                cover.AddLine(line.p1(), line.p2());
            lines.clear();
            cover.TakeLines(lines);
            count += lines.size();
        }
    }
    EXPECT_EQ(draw(), whole);
    EXPECT_LT(count, 3'000u);
}

/// The same curves, one colour each, in four pieces. What one piece has filled spares lines of the next.
TEST(PixelCover, GoesOnWhereAnEarlierPieceHasFilledTheImage)
{
    constexpr QSize Size(200, 120);
    constexpr std::array Colors{Qt::red, Qt::green, Qt::blue};
    std::mt19937 random(1);
    std::normal_distribution<double> noise(0, 15);
    std::array<std::vector<QLine>, Colors.size()> lines;
    std::array<std::vector<QLine>, Colors.size()> covered;
    std::array<Rect, Colors.size()> full;
    std::array<int, 4> pixels{};
    for (int& count : pixels) {
        PixelCover cover;
        cover.Begin(Size);
        for (std::size_t curve = Colors.size(); curve-- > 0;) {
            cover.BeginCurve({-1000, -1000, 1000, 1000}, full[curve]);
            QPoint last(60, 60);
            for (int line = 0; line < 5'000; ++line) {
                const QPoint at(static_cast<int>(60 + 30 * curve + noise(random)),
                                static_cast<int>(60 + noise(random)));
                lines[curve].emplace_back(last, at);
                cover.AddLine(last, at);
                last = at;
            }
            const std::size_t before = covered[curve].size();
            cover.TakeLines(covered[curve]);
            full[curve] = cover.FullOfCurve();
            for (const QLine& row : std::span(covered[curve]).subspan(before))
                count += row.dx() + 1;
        }
    }
    const auto draw = [&](const auto& curves) {
        QImage image(Size, QImage::Format_RGB32);
        image.fill(Qt::black);
        QPainter painter(&image);
        for (std::size_t curve = 0; curve < Colors.size(); ++curve) {
            painter.setPen(Colors[curve]);
            painter.drawLines(curves[curve].data(), static_cast<int>(curves[curve].size()));
        }
        return image;
    };
    EXPECT_EQ(draw(covered), draw(lines));
    EXPECT_LT(pixels.back(), pixels.front() * 3 / 4);
}
