#include "features/web/paint/page_images.h"

#include "common/format.h"
#include "common/time/time_text.h"
#include "engine/devices/io_lists/digital_outputs.h"
#include "engine/project/change/project_copy.h"
#include "engine/project/change/take_over.h"
#include "engine/project/groups/channel_groups.h"
#include "engine/project/model/open_projects.h"
#include "features/batch/file/electronic_record.h"
#include "features/consumption/resource_analysis.h"
#include "support/web_rig.h"

#include <QImage>

#include <gmock/gmock.h>

namespace {

constexpr QRgb ChannelColors[] = {qRgb(255, 0, 255), qRgb(0, 255, 255), qRgb(255, 255, 0)};

class PageImages : public WebRig {
protected:
    PageImages() : WebRig(PaintPageImage)
    {
        for (Channel& channel : project->channels) {
            const QRgb color = ChannelColors[channel.number - 1];
            channel.settings.color = Rgb(qRed(color), qGreen(color), qBlue(color));
            channel.settings.displayLow = -100;
            channel.settings.displayHigh = 400;
        }
    }

    QImage Picture(const QString& markup)
    {
        const WebReply reply = Get(MakeImageSource(MakeImageName(markup, 400, 300)).toUtf8());
        const QImage image = QImage::fromData(reply.body, "PNG");
        EXPECT_TRUE(image.isNull() || image.size() == QSize(400, 300));
        return image;
    }

    static int Count(const QImage& image, QRgb color)
    {
        int count = 0;
        for (int y = 0; y < image.height(); ++y) {
            for (int x = image.width() / 3; x < image.width(); ++x)
                count += image.pixel(x, y) == color;
        }
        return count;
    }

    /// The numbers of the channels whose colours are in it.
    QString Curves(const QString& markup)
    {
        const QImage image = Picture(markup);
        if (image.isNull() || qAlpha(image.pixel(200, 150)) == 0)
            return image.isNull() ? "none" : "frame";
        QString numbers;
        for (int index = 0; index < 3; ++index)
            numbers += Count(image, ChannelColors[index]) > 20 ? QString::number(index + 1) : QString();
        return numbers;
    }
};

} // namespace

TEST_F(PageImages, LampsShowAlarmsAndOutputs)
{
    const auto lamp = [this](const QString& fields) { return Picture("LED;" + fields).pixel(200, 150) & 0xFFFFFF; };
    EXPECT_EQ(lamp("Plant;A1;0;11;22;1"), 0x220000u);
    Measure();
    const auto set = [this](int position, bool active, AckState state) {
        project->channels[position].settings.levels[1].enabled = true;
        project->channels[position].prepared.levels[1].displayColor = 0x66;
        project->channels[position].run.levels[1].active = active;
        project->channels[position].run.levels[1].ackState = state;
    };
    const QString colors = ";11;22;1;33;44;55";
    EXPECT_EQ(lamp(";A1-3;0" + colors), 0x110000u);
    set(1, true, AckState::Unacknowledged);
    EXPECT_EQ(lamp(";A1-3;2" + colors), 0x550000u);
    EXPECT_EQ(lamp(";A1-3;1" + colors), 0x110000u);
    EXPECT_EQ(lamp(";A1,2;0;11;22;1"), 0xFF0000u);
    EXPECT_EQ(lamp(";A2,9;0;11;22;1"), 0x660000u);
    set(1, true, AckState::Acknowledged);
    set(2, false, AckState::Unacknowledged);
    project->channels[1].settings.levels[1].priority = 9;
    project->channels[1].settings.levels[2].enabled = project->channels[1].run.levels[2].active = true;
    project->channels[1].settings.levels[2].priority = 8;
    EXPECT_EQ(lamp(";A1-3;0" + colors), 0x440000u);
    EXPECT_EQ(lamp(";A1,3;0" + colors), 0x330000u);
    EXPECT_EQ(qAlpha(Picture("LED;;A1;0;11;22;8").pixel(0, 0)), 0);

    const QString output = Format("ADC - %d: DO1", device.Record().specifier);
    EXPECT_EQ(lamp(output + ";D;FF00;0;FF0000;1"), 0x0000FFu);
    Post("$SENDCMD.TXT", "SDO:" + output.toUtf8());
    EXPECT_EQ(lamp(output + ";D;FF00;1;FF0000;0"), 0x00FF00u);
}

TEST_F(PageImages, GaugesFollowTheirFields)
{
    EXPECT_EQ(Curves("BAR;Plant;1"), "frame");
    Measure();
    EXPECT_EQ(Curves("BAR;;4"), "frame");
    EXPECT_EQ(Curves("ANALOG;Other;1"), "frame");
    EXPECT_EQ(Picture("BAR;;2"), Picture("BAR;;2;-100;400"));
    EXPECT_EQ(Picture("ANALOG;;2;7;7"), Picture("ANALOG;;2;-100;400"));
    for (const char* other : {"BAR;;2;0;25", "BAR;;2;;;FF", "BAR;;2;;;;FF00", "BAR;;2;;;;;3", "BAR;;3"})
        EXPECT_NE(Picture(other), Picture("BAR;;2")) << other;
    EXPECT_NE(Picture("ANALOG;;2;0;25"), Picture("ANALOG;;2"));
    EXPECT_TRUE(Picture("BAR;;2;0;100;;;;8").hasAlphaChannel() && Picture("ANALOG;;2;0;0;0;8").hasAlphaChannel());
    EXPECT_FALSE(Picture("ANALOG;;2;;;;8").hasAlphaChannel());
    for (const char* odd :
         {"BAR;;1;1e300;-1e300;;;FF", "ANALOG;;1;nan;inf;2", "ANALOG;;1;0;1e-40", "BAR;;1;0;1e30;;;20"})
        EXPECT_FALSE(Picture(odd).isNull()) << odd;

    ChannelSettings& decades = project->channels[2].settings;
    decades.display.Set(DisplayFlag::Logarithmic);
    decades.displayLow = -2;
    decades.displayHigh = 2;
    EXPECT_EQ(Picture("BAR;;3"), Picture("BAR;;3;-2;2;;;20"));
    EXPECT_EQ(Picture("ANALOG;;3"), Picture("ANALOG;;3;-2;2;2"));
}

TEST_F(PageImages, TrendsShowTheChosenChannelsThatTheUserMaySee)
{
    FindOrCreateGroup(*project, "Boilers");
    SetGroupChannels(*project, "Boilers", std::vector{1});
    Measure(80);
    const QString before = ExpandTimePlaceholders(GetLocalTimeSeconds() - 120, ";$D.$M.$Y $H:$I:$S");
    const QString now = ExpandTimePlaceholders(GetLocalTimeSeconds(), ";$D.$M.$Y $H:$I:$S");
    const std::pair<QString, const char*> cases[] = {{"TREND;Plant", "123"},
                                                     {"TREND;;60;1,9#3;2;1#3;20", "13"},
                                                     {"TREND;Other;60", "frame"},
                                                     {"PROFILE;;1,3;1", "3"},
                                                     {"GRAPHIC;;60;", "123"},
                                                     {"GRAPHIC;;60;0Boilers", "2"},
                                                     {"GRAPHIC;;1;3;1" + before + now, "3"},
                                                     {"RA;Plant", "none"}};
    for (const auto& [markup, curves] : cases)
        EXPECT_EQ(Curves(markup), curves) << qPrintable(markup);
    EXPECT_NE(Picture("PROFILE;;1-3;1;1;0;1000"), Picture("PROFILE;;1-3;1"));
    EXPECT_EQ(Picture("TREND;;60;1##2,3;1;1##3"), Picture("TREND;;60;1#2,3;1;1#3"));
    EXPECT_NE(Picture("TREND;;60;1#2,3;1;1#3"), Picture("TREND;;60;1#2,3;1;1#2"));
    for (const char* odd : {"TREND;;0", "TREND;;-5;1", "TREND;;2147483647;1;0;;FFFFFFFF",
                            "GRAPHIC;;9;1;0;x;99.99.99999", "PROFILE;;1;7;0;5;5;C99"})
        EXPECT_EQ(Get(MakeImageSource(MakeImageName(odd, 1, 1)).toUtf8()).Status(), 200) << odd;

    RequireLogin();
    ChangeUsers([](UserAdministration& all) { all.users[0].groupPath = "Users\001Boilers\001"; });
    ChangeSettings([](BaseConfigInfo& settings) { settings.web.channelAccessByGroup = true; });
    ASSERT_TRUE(LogIn("Ann"));
    EXPECT_EQ(Curves("TREND;Plant"), "2");
    EXPECT_EQ(Curves("GRAPHIC;;60;1-3"), "2");
    EXPECT_EQ(Curves("PROFILE;;1#2"), "none");
    EXPECT_EQ(Curves("BAR;;1"), "frame");
    project->settings.owners.creatorName = "Eve";
    EXPECT_EQ(Curves("TREND;Plant"), "frame");
}

TEST_F(PageImages, LargePicturesDoNotHoldUpTheWindows)
{
    project->settings.analyses = {{.name = "Energy"}};
    Measure(80);
    struct Windows : ScriptedPrompts {
        void PaintWindows(bool) override { ++waits; }
        int waits = 0;
    } windows;
    for (const char* markup :
         {"LED;;A1", "BAR;;1", "BAR;;9", "ANALOG;;1", "TREND;", "PROFILE;", "GRAPHIC;", "RA;;Energy"}) {
        const WebReply reply = Get(MakeImageSource(MakeImageName(markup, 1500, 1000)).toUtf8());
        EXPECT_EQ(QImage::fromData(reply.body).size(), QSize(1500, 1000)) << markup;
    }
    EXPECT_EQ(windows.waits, 0);
}

TEST_F(PageImages, APictureIsBegunAnewWhenItsProjectIsChangedMeanwhileButNotForEver)
{
    FindOrCreateGroup(*project, "Boilers");
    SetGroupChannels(*project, "Boilers", std::vector{1});
    Measure(80);
    engine.Stop(*project);
    project->remote.runsOnServer = true;
    const std::shared_ptr<CProject> configuration = CreateCopy(*project);
    SetGroupChannels(*configuration, "Boilers", std::vector{2});
    int changes = 1;
    const auto paint = [&] {
        const PageImage image{PageImageKind::Graphic, "Plant", {"60", "0Boilers"}, 2000, 2000};
        auto painted = std::async(std::launch::async, [&] { return PaintPageImage(image, {}, server.Parts().gui); });
        while (painted.wait_for(std::chrono::seconds(0)) != std::future_status::ready) {
            QCoreApplication::processEvents();
            if (project->document.useCount > 0 && changes > 0) {
                --changes;
                TakeOverConfiguration(*project, *configuration, TakeMath::No, false);
            }
        }
        return painted.get();
    };
    const std::optional<QByteArray> picture = paint();
    EXPECT_EQ(changes, 0);
    EXPECT_TRUE(picture == paint());
    changes = 1000;
    EXPECT_TRUE(paint());
    EXPECT_GT(changes, 0);
}

TEST_F(PageImages, BatchFilesAreReadOnlyInBatchFoldersAndLeaveNoTrace)
{
    project->settings.analyses = {{.name = "Energy"}};
    project->settings.electronicRecords.database = database;
    project->settings.electronicRecords.destinationFolder = folder;
    Measure(30);
    EXPECT_FALSE(Picture("RA;Plant;ener;01.01.1999 00:00:00").isNull());
    EXPECT_EQ(Curves("RA;Plant;Water"), "none");
    engine.Stop(*project);
    QString path;
    ASSERT_TRUE(MakeEresFile(*project, {}, false, nullptr, &path));
    QFile::copy(path, TestPath("outside.baf"));
    WriteTestFile(folder + "/broken.baf", "junk");
    const std::size_t projects = OpenProjects().size();
    Post("$PROJECTDATA.TXT", "");
    prompts.shown.clear();

    engine.Run(SecondsPerHour);
    EXPECT_EQ(Curves("BATCHGRAPHIC;" + path + ";60;1,3"), "13");
    EXPECT_THAT(Curves("BATCHRA;Plant.baf;Energy;01.01.1999"), testing::Not(testing::AnyOf("none", "frame")));
    for (const QString& other : {TestPath("outside.baf"), QString("../outside.baf"), QString("broken.baf"), QString()})
        EXPECT_EQ(Curves("BATCHGRAPHIC;" + other), "frame");
    EXPECT_EQ(OpenProjects().size(), projects);
    EXPECT_EQ(Post("$PROJECTDATA.TXT", ""), "0\n");
    EXPECT_THAT(prompts.shown, testing::IsEmpty());

    ASSERT_TRUE(OpenBatchDatabase(database));
    const BatchFileInfo record = Listed().at(0);
    EXPECT_EQ(Post("$INFODATA.TXT", "cmd=0&name=" + record.name.toUpper().toUtf8()),
              ExpandTimePlaceholders(record.startTime, "$D.$M.$Y $H:$I:$S\n") +
                  ExpandTimePlaceholders(record.endTime, "$D.$M.$Y $H:$I:$S\n"));
    CloseBatchDatabase();
}
