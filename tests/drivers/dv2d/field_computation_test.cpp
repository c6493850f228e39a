#include "drivers/dv2d/field_computation.h"

#include <gmock/gmock.h>

#include <cmath>

using testing::Each;
using testing::SizeIs;

namespace {

constexpr int Width = 90;
constexpr int Height = 61;

/// `temperature` takes places from 0 to 1.
template <class Temperature>
PointMatrix Sample(int columns, int rows, Temperature temperature)
{
    PointMatrix points{columns, rows, {}};
    for (int row = 0; row < rows; ++row) {
        for (int column = 0; column < columns; ++column)
            points.values.push_back(temperature(column / (columns - 1.f), row / (rows - 1.f)));
    }
    return points;
}

float Warped(float x, float y)
{
    return 20 - 30 * x + 50 * y + 40 * x * y;
}

float Hill(float x, float y)
{
    return 100 - 200 * std::hypot(x - 0.5f, y - 0.5f);
}

} // namespace

TEST(FieldComputation, FollowsTheFieldBetweenItsPoints)
{
    std::vector<float> pixels(Width * Height);
    ASSERT_TRUE(InterpolateField(Sample(4, 3, Warped), Width, Height, pixels));
    for (int row = 0; row < Height; ++row) {
        for (int column = 0; column < Width; ++column)
            ASSERT_NEAR(pixels[row * Width + column], Warped(column / (Width - 1.f), row / (Height - 1.f)), 1e-3);
    }
}

TEST(FieldComputation, APointWithoutValueSpoilsOnlyItsSurroundings)
{
    PointMatrix points = Sample(3, 3, Warped);
    points.values[0] = std::numeric_limits<float>::quiet_NaN();
    std::vector<float> pixels(Width * Height);
    EXPECT_FALSE(InterpolateField(points, Width, Height, pixels));
    EXPECT_EQ(pixels.front(), NoTemperature);
    EXPECT_FLOAT_EQ(pixels[Width - 1], Warped(1, 0));
    EXPECT_FLOAT_EQ(pixels.back(), Warped(1, 1));
    points.values.pop_back();
    EXPECT_FALSE(InterpolateField(points, Width, Height, pixels));
    EXPECT_THAT(pixels, Each(NoTemperature));
    EXPECT_THAT(TraceIsolines(points, Width, Height, {10, 5}), SizeIs(0));
}

TEST(FieldComputation, IsolinesLieWhereTheirTemperatureIs)
{
    // From 20 to 80 degrees, but for the limits: lines at 30, 40, 50, 60 and 70.
    const std::vector<IsoInfo> slope =
        TraceIsolines(Sample(2, 2, [](float, float y) { return 20 + 60 * y; }), Width, Height, {20, 10});
    ASSERT_THAT(slope, SizeIs(5));
    for (const IsoInfo& line : slope) {
        EXPECT_TRUE(line.openLine);
        EXPECT_EQ(std::abs(line.points.front().x - line.points.back().x), Width);
        for (const Point& point : line.points)
            ASSERT_NEAR(20 + 60.0 * point.y / Height, line.level, 1);
    }

    const std::vector<IsoInfo> rings = TraceIsolines(Sample(41, 41, Hill), 200, 200, {20, 20});
    int closed = 0;
    for (const IsoInfo& line : rings) {
        for (const Point& point : line.points)
            ASSERT_NEAR(Hill(point.x / 200.f, point.y / 200.f), line.level, 2.5) << point.x << ' ' << point.y;
        closed += !line.openLine;
        // Whoever draws it closes it.
        const Point gap = {line.points.front().x - line.points.back().x, line.points.front().y - line.points.back().y};
        EXPECT_TRUE(line.openLine || std::hypot(gap.x, gap.y) < 4);
    }
    // 20, 40, 60 and 80 go around the top; 0 touches the edge in its middle, and lower ones cut the corners.
    EXPECT_GE(closed, 4);
    EXPECT_THAT(TraceIsolines(Sample(41, 41, Hill), 200, 200, {2, 20}),
                Each(testing::Field(&IsoInfo::level, testing::Lt(0))));
}

TEST(FieldComputation, LinesTurnWithTheImage)
{
    ThermoViewSettings image;
    image.bytesPerPixel = 4;
    std::vector<IsoInfo> lines(1);
    using enum ThermalImageFlag;
    const auto turned = [&](Flags<ThermalImageFlag> flags) {
        image.imageFlags = flags;
        image.SetImageSize(100, 60);
        lines[0].points = {{10, 20}};
        OrientIsolines(image, lines);
        return lines[0].points[0];
    };
    EXPECT_EQ(turned(FlipHorizontal), (Point{90, 20}));
    EXPECT_EQ(turned(FlipVertical), (Point{10, 40}));
    EXPECT_EQ(turned(RotateLeft), (Point{20, 90}));
    EXPECT_EQ(turned(RotateRight), (Point{40, 10}));
}
