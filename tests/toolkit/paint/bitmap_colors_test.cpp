#include "support/test_folder.h"
#include "toolkit/paint/di_bitmap.h"
#include "toolkit/paint/hls_color.h"

#include <QPainter>

#include <gtest/gtest.h>

TEST(HlsColors, ConvertAndShade)
{
    EXPECT_EQ(RgbToHls(Rgb(0, 255, 0)), (Hls{85, 127, 255}));
    EXPECT_EQ(RgbToHls(Rgb(255, 255, 255)), (Hls{0, 255, 0}));
    EXPECT_EQ(HlsToRgb({170, 51, 255}), Rgb(0, 0, 102));
    EXPECT_EQ(TransformHls(Rgb(255, 255, 255), -18, 0), Rgb(209, 209, 209));
    EXPECT_EQ(TransformHls(Rgb(255, 0, 0), 50, -100), Rgb(191, 191, 191));
}

TEST(BitmapFile, LeavesOutExactlyTheTransparentColourAndSurvivesAFailedLoad)
{
    QImage source(2, 1, QImage::Format_RGB32);
    source.setPixel(0, 0, qRgb(10, 20, 30));
    source.setPixel(1, 0, qRgb(30, 20, 10));
    ASSERT_TRUE(source.save(TestPath("picture.dat"), "BMP"));
    CDIBitmap bitmap;
    ASSERT_TRUE(bitmap.Load(TestPath("picture.dat")));
    EXPECT_FALSE(bitmap.Load(TestPath("missing.bmp")));

    QImage target(2, 1, QImage::Format_RGB32);
    target.fill(Qt::white);
    QPainter painter(&target);
    bitmap.DrawTransparent(painter, 0, 0, 0, 0, Rgb(10, 20, 30));
    EXPECT_EQ(target.pixel(0, 0), qRgb(255, 255, 255));
    EXPECT_EQ(target.pixel(1, 0), qRgb(30, 20, 10));
}
