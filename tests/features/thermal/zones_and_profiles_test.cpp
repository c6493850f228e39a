#include "features/thermal/profile_settings.h"
#include "features/thermal/zone_editing.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {

ThermoViewSettings Image(int width, int height)
{
    ThermoViewSettings image;
    image.pixelFormat = PixelFormat::Celsius;
    image.bytesPerPixel = 4;
    image.SetImageSize(width, height);
    return image;
}

std::vector<int> LeftEdges(const ThermoViewSettings& image)
{
    std::vector<int> edges;
    for (const ZoneInfo& zone : image.zones)
        edges.push_back(static_cast<int>(zone.x1));
    return edges;
}

} // namespace

TEST(ZoneEditing, NewZonesShareTheImageAsStripesOrStandInItsCorner)
{
    ThermoViewSettings image = Image(160, 120);
    EXPECT_EQ(InsertZones(image, 3, 0), -1);
    EXPECT_THAT(LeftEdges(image), ElementsAre(0, 54, 108));
    EXPECT_EQ(image.zones[2].x2, 160);
    InsertZones(image, 2, 1);
    EXPECT_THAT(LeftEdges(image), ElementsAre(81, 0, 0, 54, 108));
    EXPECT_EQ(InsertZones(image, 1, 7), 5);
    EXPECT_EQ(image.zones[5].x1, 140);
    for (const int refused : {0, 100, -1})
        EXPECT_EQ(InsertZones(image, refused, 0), -1);
    EXPECT_EQ(image.zones.size(), 6u);
}

TEST(ZoneEditing, TypedNumbersStayInTheImageAndKeepTheEndsInOrder)
{
    using enum ZoneField;
    const ThermoViewSettings image = Image(100, 50);
    ZoneInfo zone;
    zone.SetRect(10, 5, 20, 15);
    EXPECT_EQ(ZoneFieldValue(image, zone, Y1), 44);
    SetZoneField(image, zone, X1, 500);
    EXPECT_EQ(std::pair(zone.x1, zone.x2), std::pair(20.0f, 99.0f));
    SetZoneField(image, zone, Y1, 0); // the lowest row
    EXPECT_EQ(std::pair(zone.y1, zone.y2), std::pair(15.0f, 49.0f));
    SetZoneField(image, zone, Emissivity, 5);
    EXPECT_EQ(zone.emissivity, 1);
    SetZoneField(image, zone, Emissivity, 0);
    EXPECT_EQ(zone.emissivity, 0.01f);

    zone.kind = ZoneKind::Line;
    zone.SetRect(10, 5, 20, 15);
    SetZoneField(image, zone, X1, 30);
    EXPECT_EQ(std::pair(zone.x1, zone.y1), std::pair(20.0f, 15.0f));
    EXPECT_EQ(std::pair(zone.x2, zone.y2), std::pair(30.0f, 5.0f));
}

TEST(ZoneEditing, ScaledNumbersStayAsTyped)
{
    ThermoViewSettings image = Image(100, 50);
    image.imageFlags.Set(ThermalImageFlag::UserAxes);
    image.yAxisFirst = 100;
    image.yAxisLast = 200;
    ZoneInfo zone;
    zone.SetRect(0, 0, 99, 49);
    for (const auto& [field, value] : {std::pair(ZoneField::X1, 2.5), {ZoneField::X2, 10}, {ZoneField::Y2, 140}}) {
        SetZoneField(image, zone, field, value);
        EXPECT_NEAR(ZoneFieldValue(image, zone, field), value, 1e-4);
    }
    EXPECT_EQ(std::pair(zone.x1, zone.y2), std::pair(24.0f, 30.0f));
}

TEST(Profiles, FollowTheirLineWithoutIgnoredPixels)
{
    ThermoViewSettings image = Image(10, 4);
    image.zones.resize(2);
    image.zones[0].kind = ZoneKind::Line;
    image.zones[0].SetRect(0, 1, 9, 1);
    image.zones[1].computation = ZoneComputation::Ignore;
    image.zones[1].SetRect(3, 0, 5, 4);

    ThermalFrame frame{.width = 10, .height = 4, .pixels = std::vector<std::byte>(image.FrameSize())};
    for (int x = 0; x < 10; ++x)
        image.StorePixel(frame.pixels, x, 1, static_cast<float>(20 + x));
    TVPWZoneInfo line = MakeProfileLine(image, 0);
    ASSERT_EQ(line.samples.size(), 10u);
    FeedProfileFrame(line, frame, image);
    for (int x = 0; x < 10; ++x) {
        const ProfileSample& sample = line.samples[static_cast<std::size_t>(x)];
        EXPECT_EQ(sample.value, 20 + x);
        EXPECT_EQ(sample.state, x == 3 || x == 4 ? ProfileSampleState::Excluded : ProfileSampleState::Valid) << x;
    }
    frame.pixels.resize(8); // cut short
    FeedProfileFrame(line, frame, image);
    EXPECT_EQ(line.samples[9].value, 29);
    EXPECT_TRUE(MakeProfileLine(image, 7).samples.empty());
}
