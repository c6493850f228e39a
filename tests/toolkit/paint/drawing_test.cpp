#include "canvas.h"
#include "support/test_folder.h"
#include "toolkit/paint/fonts.h"
#include "toolkit/paint/gauges/analog_meter.h"
#include "toolkit/paint/gauges/bar_gauge.h"
#include "toolkit/paint/images.h"
#include "toolkit/paint/primitives.h"
#include "toolkit/paint/text_drawing.h"

#include <QPdfWriter>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

TEST(Primitives, LinesLeaveOutTheirEndAndOutlinesDoNot)
{
    Canvas canvas(20, 20);
    canvas.painter.setPen(Qt::red);
    DrawLine(canvas.painter, 15, 12, 10, 12);
    EXPECT_EQ(canvas.Count({0, 12, 20, 13}, Red), 5);
    EXPECT_EQ(canvas.At(10, 12), 0u);
    DrawRectOutline(canvas.painter, 0, 0, 9, 9);
    EXPECT_EQ(canvas.Count({0, 0, 11, 11}, Red), 36);
    EXPECT_EQ(canvas.At(9, 9), Red);
}

TEST(TextDrawing, APositiveFontHeightIsThatOfALine)
{
    Canvas canvas(1, 1);
    canvas.painter.setFont(MakeFont("Verdana", 40));
    EXPECT_NEAR(GetTextHeight(canvas.painter), 40, 1);
    EXPECT_EQ(MakeFont("Tahoma", -13).pixelSize(), 13);
    EXPECT_EQ(GetDecimalAlignedX(canvas.painter, 100, "12.5"), GetDecimalAlignedX(canvas.painter, 100, "42"));
}

TEST(Images, EveryFormatIsWrittenAndReadBack)
{
    Canvas canvas(32, 16);
    FillRectColor(canvas.painter, {0, 0, 16, 16}, Red);
    const std::pair<int, const char*> signatures[] = {{0, "BM"},  {1, "\xFF\xD8"}, {2, "GIF8"},
                                                      {3, "II*"}, {4, "\x89PNG"},  {-1, "\x89PNG"}};
    for (const auto& [format, signature] : signatures) {
        SCOPED_TRACE(format);
        ASSERT_TRUE(CaptureDCToImage(canvas.image, TestPath("picture"), {.format = ImageFormat(format)}));
        EXPECT_TRUE(ReadTestFile(TestPath("picture")).startsWith(signature));
        const QImage image = LoadImageFileToBitmap(TestPath("picture"));
        ASSERT_EQ(image.size(), QSize(32, 16));
        EXPECT_GT(image.pixelColor(4, 4).red(), 240);
        EXPECT_LT(image.pixelColor(28, 4).red(), 16);
    }
}

TEST(Images, FailuresAreReportedAndChangeNothing)
{
    const Canvas canvas(4, 4);
    QByteArray buffer = "old";
    EXPECT_FALSE(CaptureDCToImage(canvas.image, buffer, {.format = ImageFormat(5)}));
    EXPECT_EQ(buffer, "old");
    EXPECT_FALSE(CaptureDCToImage(canvas.image, TestPath("no/such/folder.png")));
}

TEST(Images, OnlyPureWhiteTurnsTransparent)
{
    Canvas canvas(2, 1);
    FillRectColor(canvas.painter, {0, 0, 1, 1}, Rgb(255, 255, 255));
    FillRectColor(canvas.painter, {1, 0, 2, 1}, Rgb(254, 255, 255));
    QByteArray bytes;
    ASSERT_TRUE(CaptureDCToImage(canvas.image, bytes, {.format = ImageFormat::Jpeg, .whiteTransparent = true}));
    const QImage image = QImage::fromData(bytes, "PNG");
    EXPECT_EQ(image.pixelColor(0, 0).alpha(), 0);
    EXPECT_EQ(image.pixelColor(1, 0).alpha(), 255);
}

TEST(Images, DisabledStripsAreGreyAndKeepTheirMask)
{
    Canvas strip(48, 16);
    FillRectColor(strip.painter, {16, 0, 32, 16}, Rgb(255, 255, 255));
    FillRectColor(strip.painter, {32, 0, 48, 16}, TransparentColor);
    const std::vector<QImage> images = CreateImageListFromBitmap(strip.image, true);
    ASSERT_EQ(images.size(), 3u);
    EXPECT_EQ(images[0].pixel(0, 0), qRgb(136, 136, 136));
    EXPECT_EQ(images[1].pixel(0, 0), qRgb(210, 210, 210));
    EXPECT_EQ(images[2].pixelColor(0, 0).alpha(), 0);
}

TEST(BarGauge, TheBarSpansItsShareOfTheWell)
{
    const struct {
        Flags<BarGaugeFlag> flags;
        float minimum, maximum, value;
        int status;
        double from, to; // shares of the well, from its bottom
    } cases[] = {
        {{}, -50, 50, 30, 0, 0, 0.8},
        {BarGaugeFlag::FromZero, -50, 50, 30, 0, 0.5, 0.8},
        {BarGaugeFlag::FromZero, -50, 50, -25, 0, 0.25, 0.5},
        {BarGaugeFlag::FromZero, -50, 50, -60, 0, 0, 0.5},
        {BarGaugeFlag::Logarithmic, 0, 3, 100, 0, 0, 2.0 / 3},
        {BarGaugeFlag::Logarithmic, -3, 0, 0, 0, 0, 0},
        {{}, 0, 10, 1e30f, 0, 0, 1},
        {{}, 0, 10, -1, 0, 0, 0},
        {{}, 0, 10, 5, 2, 0, 0},
        {{}, 5, 5, 5, 0, 0, 0},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(&test - cases);
        Canvas canvas(160, 300);
        const BarGauge gauge{.rect = {0, 0, 160, 300},
                             .value = test.value,
                             .status = test.status,
                             .scaleMin = test.minimum,
                             .scaleMax = test.maximum,
                             .barColor = Rgb(0, 0, 255),
                             .flags = test.flags};
        gauge.Draw(canvas.painter);
        const Rect well = gauge.WellRect(canvas.painter);
        std::vector<int> rows;
        for (int y = 0; y < 300; ++y) {
            if (const Color color = canvas.At(well.left + 5, y); BlueOf(color) == 255 && RedOf(color) < 60)
                rows.push_back(y);
        }
        EXPECT_NEAR(rows.size(), (test.to - test.from) * well.Height(), test.to == 0 ? 0 : 2);
        if (!rows.empty()) {
            EXPECT_NEAR(rows.front(), well.bottom - test.to * well.Height(), 1.5);
        }
    }
}

TEST(BarGauge, TheScaleColumnFollowsTheSize)
{
    Canvas canvas(1, 1);
    for (const auto [width, height, column] :
         {std::array{100, 200, 40}, {200, 200, 50}, {400, 200, 65}, {200, 75, 5}, {8, 200, 0}})
        EXPECT_EQ((BarGauge{.rect = {0, 0, width, height}}.WellRect(canvas.painter).left), column);
}

TEST(BarGauge, LongNumbersOfTheScaleStayOutOfTheBar)
{
    constexpr Rect Size{0, 0, 80, 190};
    const auto wellOf = [&](float maximum) {
        Canvas canvas(Size.right, Size.bottom);
        const BarGauge gauge{.rect = Size, .scaleMax = maximum, .backgroundColor = Rgb(200, 200, 200)};
        gauge.Draw(canvas.painter);
        const Rect well = gauge.WellRect(canvas.painter);
        return canvas.image.copy(well.left, 0, well.Width(), Size.bottom);
    };
    EXPECT_EQ(wellOf(1.5e6f), wellOf(5));
}

TEST(Gauges, SmallNumbersOfTheScaleAreNotRounded)
{
    AnalogMeter meter;
    meter.rect = {0, 0, 300, 300};
    meter.maximum = 0.02f;
    const BarGauge bar{.rect = {0, 0, 160, 300}, .scaleMax = 0.0002f};
    Recorder recorder;
    QPainter painter(&recorder);
    meter.Draw(painter);
    bar.Draw(painter);
    EXPECT_THAT(recorder.texts, testing::IsSupersetOf({"0.004", "0.016", "0.00012", "0.00016"}));
}

TEST(AnalogMeter, ALogarithmicScaleHasNoPlaceForZero)
{
    const auto dialOf = [](float value) {
        AnalogMeter meter;
        meter.rect = {0, 0, 300, 300};
        meter.flags = AnalogMeterFlag::Logarithmic;
        meter.minimum = -3;
        meter.maximum = 3;
        meter.value = value;
        meter.status = 0;
        Canvas canvas(300, 300);
        meter.Draw(canvas.painter);
        return canvas.image.copy(0, 0, 300, 200);
    };
    const QImage outside = dialOf(1e6f);
    EXPECT_EQ(dialOf(0), outside);
    EXPECT_EQ(dialOf(-5), outside);
    EXPECT_NE(dialOf(1), outside);
}

TEST(AnalogMeter, BandsFollowEachOtherFromBothEnds)
{
    using Kind = AnalogMeterAlarmInfo::Kind;
    AnalogMeter meter;
    meter.alarmLimits = {{.limit = 20, .kind = Kind::Lower}, {.limit = 10, .kind = Kind::Lower},
                         {.limit = -5, .kind = Kind::Lower}, {.limit = 80, .color = Green},
                         {.limit = 90, .color = Red},        {.limit = 100}};
    meter.rect = {0, 0, 300, 300};
    Canvas canvas(300, 300);
    meter.Draw(canvas.painter);

    ASSERT_EQ(meter.lowerBands.size(), 2u);
    ASSERT_EQ(meter.upperBands.size(), 2u);
    EXPECT_FLOAT_EQ(meter.lowerBands[1].startAngle, 162);
    EXPECT_FLOAT_EQ(meter.lowerBands[1].sweep, 27);
    EXPECT_FLOAT_EQ(meter.upperBands[0].startAngle, 378);
    EXPECT_FLOAT_EQ(meter.upperBands[1].startAngle, 351);
    EXPECT_GT(canvas.Count({150, 180, 300, 300}, Red), 100);
    EXPECT_EQ(canvas.Count({0, 0, 300, 180}, Red), 0);
}

TEST(Gauges, PaintIntoAPdf)
{
    const auto pdfOf = [](const auto& draw) {
        {
            QPdfWriter pdf(TestPath("gauge.pdf"));
            QPainter painter(&pdf);
            draw(painter);
        }
        return ReadTestFile(TestPath("gauge.pdf"));
    };
    const BarGauge bar{.rect = {0, 0, 800, 2000}, .value = 40, .status = 0};
    AnalogMeter meter;
    meter.rect = {0, 0, 2000, 2000};
    for (const QByteArray& pdf : {pdfOf([&](QPainter& painter) { bar.Draw(painter); }),
                                  pdfOf([&](QPainter& painter) { meter.Draw(painter); })}) {
        EXPECT_TRUE(pdf.contains("DejaVu"));
        EXPECT_TRUE(pdf.contains("/Shading"));
    }
}

TEST(AnalogMeter, TheTextShowsTheRealValue)
{
    AnalogMeter meter;
    meter.status = 0;
    meter.unitText = " Pa";
    meter.value = 2500;
    meter.maximum = 5000;
    EXPECT_EQ(meter.ValueText(), "2.50 E+3 Pa");

    meter.flags = AnalogMeterFlag::Logarithmic;
    meter.maximum = 3;
    meter.value = 100;
    Canvas canvas(100, 100);
    meter.Draw(canvas.painter);
    EXPECT_EQ(meter.ValueText(), "100.00 Pa");
}
