#include "common/geometry/color.h"
#include "common/geometry/pixel_grid.h"
#include "common/geometry/rect.h"

#include <gtest/gtest.h>

namespace {

TEST(Geometry, ShiftsColours)
{
    EXPECT_EQ(AdjustColor(Rgb(250, 250, 10), 10, -300, 0, 40), 0x2828FFu);
    EXPECT_EQ(ColorToHtml(0x0A0B0C), "#0C0B0A");
    EXPECT_EQ(MakeColorVariants(Rgb(128, 129, 0)).at(2345), Rgb(151, 145, 25));
}

TEST(Geometry, CentresRectanglesAndWalksLines)
{
    EXPECT_EQ(CenterRect({10, 10, 110, 60}, {0, 0, 21, 10}), (Rect{49, 30, 70, 40}));
    EXPECT_EQ(CenterRect({10, 10, 110, 60}, {0, 0, 21, 10}, Qt::Vertical), (Rect{0, 30, 21, 40}));
    Rect line{5, 1, 2, 3};
    NormalizeRectPoints(line, true);
    NormalizeRectPoints(line, true);
    EXPECT_EQ(line, (Rect{2, 3, 5, 1}));

    EXPECT_EQ(GetLinePoints({0, 0}, {4, 2}), (std::vector<Point>{{0, 0}, {1, 0}, {2, 1}, {3, 1}, {4, 2}}));
    EXPECT_EQ(GetLinePoints({0, 3}, {2, 0}), (std::vector<Point>{{0, 3}, {0, 2}, {1, 1}, {2, 0}}));
    EXPECT_EQ(GetLinePoints({0, 2}, {4, 0}), (std::vector<Point>{{0, 2}, {1, 2}, {2, 1}, {3, 1}, {4, 0}}));
    EXPECT_EQ(GetLinePoints({2, 5}, {2, 5}), (std::vector<Point>{{2, 5}}));
}

TEST(Geometry, FlipsAndRotatesGrids)
{
    const auto changed = [](auto operation, auto how, int height = 2) {
        std::string grid = "aAbBcCdDeEfF";
        operation(std::as_writable_bytes(std::span(grid)), 3, height, 2, how);
        return grid;
    };
    EXPECT_EQ(changed(FlipGrid, GridFlip::LeftRight), "cCbBaAfFeEdD");
    EXPECT_EQ(changed(FlipGrid, GridFlip::TopBottom), "dDeEfFaAbBcC");
    EXPECT_EQ(changed(FlipGrid, GridFlip::HalfTurn), "fFeEdDcCbBaA");
    EXPECT_EQ(changed(RotateGrid90, true), "dDaAeEbBfFcC");
    EXPECT_EQ(changed(RotateGrid90, false), "cCfFbBeEaAdD");
    EXPECT_EQ(changed(RotateGrid90, true, 3), "aAbBcCdDeEfF");
}

} // namespace
