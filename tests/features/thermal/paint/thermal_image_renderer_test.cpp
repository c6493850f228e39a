#include "features/thermal/paint/thermal_image_renderer.h"

#include "common/numbers/number_text.h"
#include "features/thermal/paint/profile_chart.h"
#include "toolkit/paint/qt_geometry.h"

#include <QPainter>

#include <cstring>

#include <gtest/gtest.h>

namespace {

constexpr Rect Area{0, 0, 400, 300};

/// A renderer with an image of its own.
template <class Pixel>
ThermoImageRenderer Renderer(int width, int height, const std::vector<Pixel>& pixels, PixelFormat format)
{
    ThermoImageRenderer renderer;
    renderer.record.pixelFormat = format;
    renderer.record.bytesPerPixel = sizeof(Pixel);
    renderer.record.SetImageSize(width, height);
    renderer.frozen = true;
    renderer.frame = {
        .width = width, .height = height, .pixels = std::vector<std::byte>(pixels.size() * sizeof(Pixel))};
    std::memcpy(renderer.frame.pixels.data(), pixels.data(), renderer.frame.pixels.size());
    return renderer;
}

QImage Draw(ThermoImageRenderer& renderer, ThermalOutput output = ThermalOutput::Screen)
{
    QImage picture(Area.right, Area.bottom, QImage::Format_RGB32);
    picture.fill(Qt::white);
    QPainter painter(&picture);
    renderer.Draw(painter, Area, output);
    return picture;
}

QColor ColorAt(const QImage& picture, const ThermoImageRenderer& renderer, double column, double row)
{
    const Rect& image = renderer.imageRect;
    return picture.pixelColor(image.left + 1 + int(column * image.Width() / renderer.record.width),
                              image.top + int(row * image.Height() / renderer.record.height));
}

} // namespace

TEST(ThermalImage, TheColorScaleFollowsTheImage)
{
    using enum ThermalDisplayFlag;
    struct Case {
        std::vector<float> pixels;
        Flags<ThermalDisplayFlag> flags;
        float low, high;
    };
    for (const auto& [pixels, flags, low, high] :
         {Case{{21.3f, 87.6f}, AutomaticScaling, 20, 90}, Case{{20, 20}, AutomaticScaling, 10, 30},
          Case{{-15, -3}, AutomaticScaling, -20, 0}, Case{{-25, -12}, AutomaticScaling, -30, 0},
          Case{{-0.65f, -0.1f}, AutomaticScaling, -0.7f, 0}, Case{{20.02f, 20.61f}, AutomaticScaling, 20, 20.7f},
          Case{{20, 7000}, AutomaticScaling, 10, 30}, Case{{40, 60}, ScaleAroundAverage, 40, 60}}) {
        ThermoImageRenderer renderer = Renderer(2, 1, pixels, PixelFormat::Celsius);
        renderer.record.displayFlags = flags | FitToWindow;
        renderer.Init();
        Draw(renderer);
        EXPECT_NEAR(renderer.record.scaleMin, low, 1e-4) << pixels[0];
        EXPECT_NEAR(renderer.record.scaleMax, high, 1e-4) << pixels[0];
        EXPECT_NE(FloatToString(renderer.record.scaleMax), "-0") << pixels[0];
    }

    ThermoImageRenderer held = Renderer<float>(2, 1, {20, 40}, PixelFormat::Celsius);
    held.record.displayFlags = HoldExtremes;
    held.Init();
    Draw(held);
    const float next[] = {30, 58};
    std::memcpy(held.frame.pixels.data(), next, sizeof(next));
    Draw(held);
    EXPECT_EQ(std::pair(held.record.scaleMin, held.record.scaleMax), std::pair(20.0f, 60.0f));
}

TEST(ThermalImage, PixelsGetTheirColorAtTheirPlace)
{
    // Frost, the two ends of the scale and an invalid pixel, in tenths.
    ThermoImageRenderer renderer = Renderer<std::int16_t>(2, 2, {-50, 0, 999, 30000}, PixelFormat::Tenths);
    const ThermalPalette& gray = GetThermalPalette(4);
    renderer.record.paletteIndex = 4;
    renderer.record.scaleMin = -100;
    renderer.record.scaleMax = 100;
    renderer.record.displayFlags = {ThermalDisplayFlag::ScaleGiven, ThermalDisplayFlag::FitToWindow};
    renderer.Init();
    const QImage plain = Draw(renderer);
    EXPECT_EQ(ColorAt(plain, renderer, 0.5, 0.5), ToQColor(gray[121]));
    EXPECT_EQ(ColorAt(plain, renderer, 1.5, 0.5), ToQColor(gray[128]));
    EXPECT_EQ(ColorAt(plain, renderer, 0.5, 1.5), ToQColor(gray[255]));

    renderer.record.mirrorFlags = {ThermalMirrorFlag::Horizontal, ThermalMirrorFlag::Vertical};
    const QImage turned = Draw(renderer);
    EXPECT_EQ(ColorAt(turned, renderer, 1.5, 1.5), ToQColor(gray[121]));
    EXPECT_EQ(ColorAt(turned, renderer, 1.5, 0.5), ToQColor(gray[255]));

    // Among converted counts, one marks what the camera could not measure. Those above it are frost.
    ThermoImageRenderer counts = Renderer<std::uint16_t>(2, 1, {60001, 65486}, PixelFormat::Counts);
    counts.record.invalidPixelColor = 0xFF00FF;
    counts.Init();
    const QImage counted = Draw(counts);
    EXPECT_EQ(ColorAt(counted, counts, 0.5, 0.5), QColor(255, 0, 255));
    EXPECT_NE(ColorAt(counted, counts, 1.5, 0.5), QColor(255, 0, 255));

    // An image that was cut short is drawn as far as it goes.
    renderer.frame.pixels.resize(3);
    Draw(renderer);
}

TEST(ThermalImage, ASmallPictureHasItsScaleAndTheWholeImage)
{
    for (const double scaling : {1.0, 0.5}) {
        ThermoImageRenderer renderer =
            Renderer(128, 96, std::vector<float>(std::size_t{128} * 96, 20), PixelFormat::Celsius);
        renderer.Init();
        QImage picture(int(128 * scaling) + 90, int(96 * scaling) + 50, QImage::Format_RGB32);
        picture.fill(Qt::white);
        QPainter painter(&picture);
        renderer.Draw(painter, {0, 0, picture.width(), picture.height()}, ThermalOutput::PictureFile);
        EXPECT_GT(renderer.imageRect.left, 80);
        EXPECT_LE(renderer.imageRect.right, picture.width());
        EXPECT_LE(renderer.imageRect.bottom, picture.height());
        EXPECT_GT(renderer.imageRect.Width(), 50);
    }
}

TEST(ThermalImage, ZonesComeBackFromTheScreen)
{
    ThermoImageRenderer renderer = Renderer(160, 120, std::vector<float>(160 * 120, 20), PixelFormat::Celsius);
    renderer.Init();
    Draw(renderer);
    ZoneInfo zone;
    zone.SetRect(40, 30, 80, 90);
    ZoneInfo back;
    renderer.ScreenRectToZone(renderer.ZoneScreenRect(zone), back);
    EXPECT_NEAR(back.x1, 40, 1);
    EXPECT_NEAR(back.y1, 30, 1);
    EXPECT_NEAR(back.x2, 80, 1);
    EXPECT_NEAR(back.y2, 90, 1);
    renderer.ScreenRectToZone({-500, -500, 5000, 5000}, back);
    EXPECT_EQ(std::pair(back.x1, back.x2), std::pair(0.0f, 159.0f));
    EXPECT_FALSE(renderer.PixelAt({1, 1}));
}

TEST(ThermalImage, TheUsersLibraryWritesOverIt)
{
    const std::optional<OverlayCommands> commands =
        ParseOverlayCommands("10,20,30,40,5\r\n-100,7,0\r\nOven, left\r\n3,-8,1\nDoor");
    ASSERT_TRUE(commands);
    EXPECT_EQ(commands->margins, QMargins(10, 20, 30, 40));
    EXPECT_EQ(commands->refreshSeconds, 5);
    ASSERT_EQ(commands->items.size(), 2u);
    EXPECT_EQ(commands->items[0].x, -100);
    EXPECT_EQ(commands->items[0].text, "Oven, left");
    EXPECT_EQ(commands->items[1].y, -8);
    EXPECT_FALSE(ParseOverlayCommands({}));
}

TEST(ProfileChart, ScalesAndCondensesItsLines)
{
    ProfileChart chart;
    TVPWZoneInfo line{.penWidth = 3};
    for (int x = 0; x < 250; ++x)
        line.samples.push_back({x, 0, 21.3f + static_cast<float>(x) * 0.266f, ProfileSampleState::Valid});
    line.samples[100].state = ProfileSampleState::Excluded;
    chart.settings.zones = {line};
    chart.settings.points = 100;
    chart.SetUp();
    QImage picture(Area.right, Area.bottom, QImage::Format_RGB32);
    picture.fill(Qt::white);
    {
        QPainter painter(&picture);
        chart.Draw(painter, Area, nullptr, 25, false);
    }
    EXPECT_EQ(std::pair(chart.settings.scaleMin, chart.settings.scaleMax), std::pair(20.0f, 90.0f));
    // The curve rises from the lower left to the upper right.
    const auto isDrawn = [&](double across, double up) {
        const QPoint at(chart.plotRect.left + int(across * chart.plotRect.Width()),
                        chart.plotRect.bottom - int(up * chart.plotRect.Height()));
        const QImage part = picture.copy(at.x() - 4, at.y() - 4, 9, 9).convertToFormat(QImage::Format_Grayscale8);
        int darkest = 255;
        for (int y = 0; y < part.height(); ++y)
            darkest = std::min<int>(darkest, *std::min_element(part.constScanLine(y), part.constScanLine(y) + 9));
        return darkest < 128;
    };
    EXPECT_TRUE(isDrawn(0.25, 0.26));
    EXPECT_TRUE(isDrawn(0.75, 0.73));
    EXPECT_FALSE(isDrawn(0.25, 0.73));
}
