#include "trend_fixture.h"

#include "common/connector.h"
#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/numbers/bit_buffer.h"
#include "common/prompts.h"
#include "engine/settings/program/settings.h"
#include "features/trend/paint/interaction/graph_cursors.h"
#include "features/trend/paint/output/trend_export.h"
#include "features/trend/paint/output/trend_printing.h"
#include "support/scripted_prompts.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QPdfWriter>
#include <QProcess>
#include <QtEndian>

namespace {

class TrendOutput : public TrendFixture {
protected:
    void SetUp() override
    {
        TrendFixture::SetUp();
        Prepare();
        RecordValues(0, 1501);
    }

    static bool HasColor(const QImage& image, Color color, int top, int bottom)
    {
        for (int y = top; y < bottom; ++y) {
            if (ToColor(image.pixelColor(image.width() / 2, y)) == color)
                return true;
        }
        return false;
    }
};

TEST_F(TrendOutput, ExportsThePictureOfTheWindow)
{
    state.infoBar.text = "Furnace";
    Open();
    Redraw();
    const QImage window = picture.Image();
    ASSERT_TRUE(ExportGraphic(state, GraphicExportKind::Bitmap, TestPath("trend.bmp"), Size));
    EXPECT_EQ(QImage(TestPath("trend.bmp")).convertToFormat(window.format()), window);
}

TEST_F(TrendOutput, WritesAWellFormedMetafile)
{
    ScriptedPrompts prompts;
    Open();
    ASSERT_TRUE(ExportGraphic(state, GraphicExportKind::Metafile, TestPath("trend.emf"), Size));
    EXPECT_EQ(QGuiApplication::clipboard()->image().size(), QSize(1200, 800));

    const QByteArray file = ReadTestFile(TestPath("trend.emf"));
    const auto word = [&](qsizetype at) { return qFromLittleEndian<quint32>(file.constData() + at); };
    EXPECT_EQ(file.mid(40, 4), " EMF");
    EXPECT_EQ(word(48), file.size());
    std::vector<quint32> types;
    bool bluePen = false;
    QFont font;
    for (qsizetype at = 0; at < file.size(); at += word(at + 4)) {
        ASSERT_TRUE(word(at + 4) >= 8 && word(at + 4) % 4 == 0 && at + word(at + 4) <= file.size());
        types.push_back(word(at));
        bluePen |= word(at) == 38 && word(at + 24) == ColorOf(2);
        const auto letters = [&](qsizetype from) { return reinterpret_cast<const char16_t*>(file.constData() + from); };
        if (word(at) == 82) {
            font.setFamily(QString::fromUtf16(letters(at + 40)));
            font.setPixelSize(-static_cast<int>(word(at + 12)));
        } else if (word(at) == 84) {
            const QString text = QString::fromUtf16(letters(at + word(at + 48)), word(at + 44));
            int width = 0;
            for (qsizetype letter = 0; letter < text.size(); ++letter)
                width += word(at + word(at + 72) + 4 * letter);
            EXPECT_NEAR(QFontMetricsF(font).horizontalAdvance(text), width, 2) << qPrintable(text);
        }
    }
    EXPECT_EQ(word(52), types.size());
    EXPECT_EQ(types.back(), 14u);
    EXPECT_THAT(types, testing::IsSupersetOf({7u, 8u, 30u, 84u}));
    EXPECT_TRUE(bluePen);

    EXPECT_FALSE(ExportGraphic(state, GraphicExportKind::Metafile, TestPath("none/trend.emf"), Size));
    EXPECT_EQ(prompts.shown, QStringList{"Cannot create meta file!\nMaybe file in use."});
}

TEST_F(TrendOutput, AValueBesideItsSymbolIsWrittenAsInTheWindows)
{
    ChangeSettings([](BaseConfigInfo& settings) { settings.display.showValueAtMarkers = true; });
    ChannelSettings& pressure = ChannelAt(0).settings;
    pressure.marker = 1;
    pressure.displayHigh = 200000;
    pressure.decimals = 0;
    pressure.numberFormat = NumberFormat::FixedPoint;
    RecordValues(1501, 1500, [](int, int) { return 101325.0f; });
    Open();
    ASSERT_TRUE(ExportGraphic(state, GraphicExportKind::Metafile, TestPath("trend.emf"), Size));
    const QString text = "101325V";
    EXPECT_TRUE(ReadTestFile(TestPath("trend.emf"))
                    .contains(QByteArrayView(reinterpret_cast<const char*>(text.utf16()), 2 * text.size())));
}

TEST_F(TrendOutput, SavesPicturesWithoutAWindow)
{
    QByteArray bytes;
    TrendImageRequest request{{.width = 600, .height = 400, .buffer = &bytes}, Start, Start + 1500};
    request.channels[1] = {0, 2, 3};
    Measure(0, 1501);
    for (const auto save : {SaveTrend, SaveOnlineTrend}) {
        bytes.clear();
        ASSERT_TRUE(save(*project, request));
        const QImage image = QImage::fromData(bytes);
        EXPECT_TRUE(HasColor(image, ColorOf(1), 220, 400));
        EXPECT_TRUE(HasColor(image, ColorOf(2), 0, 200));
        EXPECT_FALSE(HasColor(image, ColorOf(1), 0, 200));
    }
    ASSERT_TRUE(SaveProfileTrend(*project, {{.width = 600, .height = 400, .buffer = &bytes}}));
    EXPECT_FALSE(SaveProfileTrend(*project, {{.width = 600, .height = 400, .fileName = TestPath("none/a.png")}}));
    request.onGuiThread = [this](const std::function<void()>& work) {
        project->document.closing = true;
        work();
    };
    EXPECT_FALSE(SaveTrend(*project, request));
    project->document.closing = false;
    request.onGuiThread = [](auto&&) {};
    EXPECT_FALSE(SaveTrend(*project, request));
    request.width = 0;
    EXPECT_FALSE(SaveTrend(*project, request));
}

TEST_F(TrendOutput, APictureInPiecesLooksLikeOneInOneGo)
{
    RecordValues(1501, 90000, [](int scan, int position) { return 20.0f * position + scan * 7 % 20; });
    Open();
    const QImage whole = RenderTrendImage(state, Size);
    state.slice = {};
    QImage image = NewPicture(Size);
    int pieces = 1;
    for (TrendPieces painting(state, image); painting.PaintNext();)
        ++pieces;
    EXPECT_GT(pieces, 1);
    EXPECT_EQ(image, whole);
}

TEST_F(TrendOutput, WithoutAChannelForGraphicsAllAreShownFromTheBeginning)
{
    for (Channel& channel : project->channels)
        channel.settings.display.Clear(DisplayFlag::Graphic);
    Open();
    EXPECT_EQ(BitsToIntList(ShownChannels(state), 3, 1), (std::vector{1, 2, 3}));
}

TEST_F(TrendOutput, SplitsPagesByTimeAndByCount)
{
    const TrendPrintOptions tenMinutes{.splitMode = GraphicPrintOptions::PageMode::TimePerPage};
    EXPECT_EQ(SplitPrintRange({0, 1500}, tenMinutes, 1), (std::vector<AxisRange>{{0, 600}, {600, 1200}, {1200, 1800}}));
    EXPECT_EQ(SplitPrintRange({0, 0.5}, tenMinutes, 3600).size(), 3u);
    EXPECT_EQ(SplitPrintRange({0, 100}, {.pageCount = 4}, 1).back(), (AxisRange{75, 100}));

    Open();
    Redraw();
    const AxisRange shown = VisibleRange(state);
    std::vector<AxisRange> printed;
    state.paintCursors = [&](QPainter&) { printed.push_back(VisibleRange(state)); };
    state.printOptions.pageCount = 2;
    QPdfWriter pdf(TestPath("trend.pdf"));
    ASSERT_TRUE(PrintTrend(state, pdf));
    const double middle = shown.start + shown.Span() / 2;
    EXPECT_EQ(printed, (std::vector<AxisRange>{{shown.start, middle}, {middle, shown.end}}));
    EXPECT_TRUE(ReadTestFile(TestPath("trend.pdf")).contains("/Count 2"));
    EXPECT_EQ(VisibleRange(state), shown);
    EXPECT_TRUE(state.xAutoScale);
}

TEST_F(TrendOutput, PrintsEachScanUnlessAFastPrintoutIsWished)
{
    RecordValues(1501, 30000, [](int scan, int position) { return scan == 20001 ? 95.0f : Level(0, position); });
    const GraphSettings fastFrame{.print = {.optionBit = true}}; // as a page layout hands it on
    for (const GraphicPrintJobInfo& request :
         {GraphicPrintJobInfo(), GraphicPrintJobInfo{.optionBit = true}, GraphicPrintJobInfo{.settings = fastFrame}}) {
        const auto trend = MakeTrendContent(*project, request);
        QImage page(1000, 700, QImage::Format_RGB32);
        page.fill(Qt::white);
        page.setDotsPerMeterX(10000);
        page.setDotsPerMeterY(10000);
        QPainter painter(&page);
        ASSERT_EQ(trend->Paginate(painter, {page.rect()}, {page.rect()}), 1);
        ASSERT_TRUE(trend->PrintPage(painter, {page.rect()}, 0));
        int spikes = 0;
        for (int x = 250; x < 990; ++x)
            spikes += page.pixelColor(x, 200).red() < 250;
        EXPECT_EQ(spikes > 0, !request.optionBit && !request.settings);
    }
}

TEST_F(TrendOutput, ALongXYDisplayMakesASmallDocument)
{
    std::uint32_t noise = 1;
    RecordValues(1501, 200'000, [&](int, int position) {
        noise = noise * 1664525 + 1013904223;
        return Level(0, position) + static_cast<float>(noise >> 16) / 1000;
    });
    Open();
    SetDisplayType(state, DisplayType::XY);
    QPdfWriter pdf(TestPath("trend.pdf"));
    ASSERT_TRUE(PrintTrend(state, pdf));
    EXPECT_LT(ReadTestFile(TestPath("trend.pdf")).size(), 1'000'000);

    QImage page(1000, 700, QImage::Format_RGB32);
    page.fill(Qt::white);
    QPainter painter(&page);
    PaintTrend(state, painter, ToRect(page.rect()), GraphTarget::Printer);
    EXPECT_TRUE(HasColor(page, ColorOf(2), 0, 700));
}

TEST_F(TrendOutput, ALongXYDisplayKeepsItsColoursWhenItIsScaled)
{
    RecordValues(1501, 1500, [](int scan, int position) {
        return static_cast<float>(50 + 40 * (position == 0 ? std::sin(scan * 0.01) : std::cos(scan * 0.013)));
    });
    project->settings.interval.seconds = 0.02; // as if there were many more scans
    state.channelList = {0b010};
    Open();
    SetDisplayType(state, DisplayType::XY);
    QPdfWriter pdf(TestPath("trend.pdf"));
    ASSERT_TRUE(PrintTrend(state, pdf));
    ASSERT_EQ(
        QProcess::execute("pdftoppm", {"-r", "100", "-png", "-singlefile", TestPath("trend.pdf"), TestPath("trend")}),
        0);
    const QImage page(TestPath("trend.png"));
    const QColor color = ToQColor(state.MainChart().PrintColor(ColorOf(1)));
    double red = 0, green = 0;
    for (int y = page.height() / 4; y < page.height() * 3 / 4; ++y) {
        for (int x = page.width() / 4; x < page.width() * 3 / 4; ++x) {
            red += 255 - page.pixelColor(x, y).red();
            green += 255 - page.pixelColor(x, y).green();
        }
    }
    ASSERT_GT(red, 0);
    EXPECT_NEAR(green / red, (255.0 - color.green()) / (255 - color.red()), 0.05);
}

TEST_F(TrendOutput, APrintJobKeepsTheWindowsAlive)
{
    struct Windows : Prompts {
        PumpResult PumpEvents() override
        {
            files.lastFinishedFile = "Plant~2.dat";
            files.recordName = "2";
            return {};
        }
        AutoFileState& files;
        explicit Windows(CProject& project) : files(project.autoFiles) {}
    } windows(*project);
    const Connection<Prompts> connection(windows);
    QPdfWriter pdf(TestPath("trend.pdf"));
    EXPECT_TRUE(PrintTrendJob(*project, {}, pdf));
    EXPECT_EQ(project->autoFiles.recordName.Get(), "2") << "of a file that was completed meanwhile";
}

TEST_F(TrendOutput, TellsHowFarItIsAndLeavesNothingWhenCancelled)
{
    RecordValues(1501, 30000);
    Open();
    state.displayFlags.Set(GraphDisplayFlag::FastDisplay);
    state.slice = {};
    std::vector<double> steps;
    double cancelAt = 0.5;
    state.reportOutput = [&](double done) {
        steps.push_back(done);
        return done < cancelAt;
    };
    EXPECT_FALSE(ExportGraphic(state, GraphicExportKind::Bitmap, TestPath("trend.bmp"), Size));
    EXPECT_FALSE(FileExists(TestPath("trend.bmp")));
    EXPECT_GT(steps.size(), 2u);
    EXPECT_LT(steps.back(), 0.8);

    steps.clear();
    state.outputCancelled = false;
    cancelAt = 2;
    state.printOptions.pageCount = 3;
    QPdfWriter pdf(TestPath("trend.pdf"));
    EXPECT_TRUE(PrintTrend(state, pdf));
    EXPECT_TRUE(std::ranges::is_sorted(steps));
    EXPECT_DOUBLE_EQ(steps.back(), 1);

    state.reportOutput = [&](double done) {
        project->document.closing = done > 0.3;
        return true;
    };
    EXPECT_FALSE(PrintTrend(state, pdf));
    EXPECT_TRUE(state.outputCancelled) << "the project closed after the first page";
}

TEST_F(TrendOutput, DeletesTheFileOnlyAfterItWasPrinted)
{
    const GraphicPrintJobInfo request{.deleteAfterPrint = true};
    QPdfWriter broken(TestPath("none/trend.pdf"));
    EXPECT_FALSE(PrintTrendJob(*project, request, broken));
    EXPECT_TRUE(FileExists(dataFile));
    QPdfWriter pdf(TestPath("trend.pdf"));
    {
        const File recorder = OpenFileShared(TestPath(QString(".%1.lock").arg(GetFileBaseName(project->files.path))),
                                             OpenMode::OpenOrCreate, Share::DenyAll);
        EXPECT_TRUE(PrintTrendJob(*project, request, pdf));
        EXPECT_TRUE(FileExists(dataFile)) << "the service is writing it";
    }
    project->remote.runsOnServer = true;
    EXPECT_TRUE(PrintTrendJob(*project, request, pdf));
    EXPECT_TRUE(FileExists(dataFile)) << "a network folder does not show the server's lock";
    project->remote.runsOnServer = false;
    EXPECT_TRUE(PrintTrendJob(*project, request, pdf));
    EXPECT_FALSE(FileExists(dataFile));
}

} // namespace
