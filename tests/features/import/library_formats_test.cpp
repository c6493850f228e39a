#include "recorder_import_test.h"

#include "common/time/time_text.h"
#include "engine/devices/table/device_types.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/tokens/variables.h"
#include "support/file_size_limit.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

class LibraryFormats : public RecorderImportTest {
protected:
    static void Install()
    {
        for (const QString name :
             {"DllDXADVFileAccess", "DllFX1KFileAccess", "DllDXPFileAccess", "DllGXFileAccess", "DLLMXFILEACCESS"})
            ASSERT_TRUE(QFile::copy(StandInFolder() + "/librecorder_libraries.so", TestPath(name + ".so")));
    }

    QString Variable(const QString& name) const
    {
        return GetVariable(*project, name).value_or(VariableValue()).data.toString();
    }
    static QString At(double seconds) { return FormatDateTime(RecordingTime + seconds); }
};

TEST_F(LibraryFormats, EachSaysWhichLibraryIsMissing)
{
    const std::pair<const char*, const char*> files[] = {
        {"DXA", "a.dad"}, {"u@DXP", "b"}, {"GX", "c.gev"}, {"MX unit", "d"}};
    for (const auto& [content, name] : files) {
        EXPECT_FALSE(Import(content, name));
        EXPECT_EQ(Header(content, name), "none");
    }
    QStringList starts;
    for (const QString& message : user.shown)
        starts += message.section(' ', 0, 1);
    EXPECT_THAT(starts, ElementsAre("DX Advanced", "FX1000 runtime", "DXP import", "GX/GP runtime", "MX runtime"));
}

TEST_F(LibraryFormats, AFullDiskGivesNoProjectAndLeavesNoFile)
{
    Install();
    const QStringList sources{Source("DXA", "a.dae"), Source("FX", "b.dse"), Source("u@ DXP", "c"),
                              Source("GX", "d.gev"), Source("MX unit two", "e")};
    const FileSizeLimit full(20);
    for (const QString& source : sources)
        EXPECT_FALSE(ImportDataFile(source, target)) << qPrintable(source);
    EXPECT_THAT(OutputFiles(), IsEmpty());
}

TEST_F(LibraryFormats, DxAdvancedFileKeepsAnAlarmStartForEachChannelAndLevel)
{
    Install();
    ASSERT_TRUE(Import("DXA unreadable", "in.dae"));
    EXPECT_EQ(Type(), DeviceType::DX1000);
    EXPECT_THAT(Scans(), ElementsAre("!0.5: 1.5 20 3.16228", "2.5: #1 #1 0.01", "4.5: #1 -10 1000"));
    EXPECT_THAT(Channels(), ElementsAre("10|Oven||K|-10..50", "2|||V|0..30", "3|||Pa|-2..3"));
    EXPECT_EQ(project->channels[0].settings.color, 0x123456u);
    EXPECT_THAT(Alarms(), ElementsAre("1 HE2 Oven 1..3", "2 LE2 2..0", "3 E 4 0.5..4"));
    EXPECT_THAT(Events(), ElementsAre("1.5 Door open anna"));
    EXPECT_THAT(Information(), ElementsAre("File header:\tKiln", "Batch:\tB7", "Lot number:\t12", "Title2:\tSteel",
                                           "Text2:\tS235", "Comment1:\tFine"));
    EXPECT_THAT(project->settings.importInfo.entries, testing::Contains(IdentifierInfo{"Date1", At(0)}));
    EXPECT_EQ(Variable("~STARTUSER") + Variable("~STOPUSER"), "annaben");

    ASSERT_TRUE(Import("DXA pairs", "in.dad"));
    EXPECT_EQ(Type(), DeviceType::DX2000);
    EXPECT_THAT(Channels().first(2), ElementsAre("10|Oven|Min|K|-10..50", "10|Oven|Max|K|-10..50"));
    EXPECT_TRUE(Scans().last().startsWith("4.5: -3238.2 -3238.1 -10 -9.99"));
    EXPECT_EQ(Alarms().first(), "1 HE2 Oven 1..3");
    EXPECT_THAT(GetGroupChannels(*project, "Hall"), ElementsAre(2, 3));
    EXPECT_EQ(project->settings.groupManager.variableWidth, 240) << "the normal width";
    EXPECT_FALSE(FindGroupByPath(*project, "Hidden"));

    EXPECT_FALSE(Import("DXA empty", "in.dae") || Import("DXA wild", "in.dae"));
    ASSERT_TRUE(UseTimeZone("Europe/Berlin"));
    EXPECT_EQ(Header("DXA", "in.dae"), "S5A1 7200.5..7204.5");
    EXPECT_THAT(user.shown, IsEmpty());
}

TEST_F(LibraryFormats, Fx1000GetsTheFilesThatTheOtherLibraryRefuses)
{
    Install();
    EXPECT_FALSE(Import("FX unreadable", "in.dse"));
    EXPECT_THAT(OutputFiles(), IsEmpty());
    ASSERT_TRUE(Import("FX", "in.dse"));
    EXPECT_EQ(Type(), DeviceType::FX1000);
    EXPECT_THAT(Scans(), ElementsAre("!0.5: 1.5 100 3.16228", "2.5: #1 #1 0.01", "4.5: -3238.2 0.1 1000"));
    EXPECT_EQ(Alarms().size() + Events().size() + Information().size(), 3 + 1 + 6);

    ASSERT_TRUE(Import("FX pairs", "in.dsd"));
    EXPECT_TRUE(Scans().first().startsWith("!0.5: 1.5 1.6 100 "));
    EXPECT_THAT(GetGroupChannels(*project, "Hall"), ElementsAre(2, 3, 4, 5));
    EXPECT_EQ(Header("FX", "in.dse"), "S5A1 0.5..4.5");
}

TEST_F(LibraryFormats, DxpFileBringsItsSignatures)
{
    Install();
    EXPECT_FALSE(Import("u@ DXP corrupt") || Import("u@ no such thing"));
    EXPECT_THAT(user.shown, ElementsAre("Data file corrupt!", "Import error!"));

    ASSERT_TRUE(Import("u@ DXP"));
    EXPECT_EQ(Type(), DeviceType::DX200P);
    EXPECT_THAT(Scans(), ElementsAre("!0: 446.4 70001", "1.5: #1 70001"));
    EXPECT_THAT(Channels(), ElementsAre("5|CH005||°C|-20..80", "2|Sum||l|0..9"));
    EXPECT_THAT(Alarms(), ElementsAre("1 XHE1 CH005 -5..1.5", "2 XLE3 Sum 1..0"));
    EXPECT_THAT(Events(), ElementsAre("1 Hello"));
    EXPECT_THAT(Information().mid(3),
                ElementsAre("Comment1:\t(" + At(0) + ") Fine", "Comment2:", "----------", "Signature1:\t" + At(0),
                            "User:\tanna", "Status:\tNot accepted", "Comment:\tToo hot", "----------", "Signature2:\t",
                            "User:\t", "Status:\t", "Comment:\t"));
    ASSERT_TRUE(Import("u@ DXP", "in.dbd"));
    EXPECT_EQ(Channels().last(), "2|Max Sum||l|0..9");
    EXPECT_EQ(Header("u@ DXP"), "P9 0..1.5");
}

TEST_F(LibraryFormats, GxFileBringsFourSampleTypesAndItsOperationLog)
{
    Install();
    ASSERT_TRUE(Import("GX", "in.gev"));
    EXPECT_EQ(Type(), DeviceType::GP10);
    EXPECT_THAT(Scans(), ElementsAre("!3600.25: 10 0 700 0.5", "3601.25: 10.1 1 700.01 1.5", "3602.25: #2 #3 #4 #1"));
    EXPECT_THAT(Channels().first(2), ElementsAre("0001|Печь||K|0..50", "2||Door||0..2"));
    EXPECT_NEAR(project->channels[2].settings.displayLow, 700, 2);
    EXPECT_THAT(Information(),
                ElementsAre("Batch:\tB7", "Lot number:\t12", "Steel:\tS235", "Comment1:\tFine   (carl)",
                            "Audit trail: " + At(3540) + '-' + At(3602), At(3540) + "\tanna\tStart to record\t",
                            At(3601) + "\tben\tChange title\ta b c "));
    EXPECT_THAT(Alarms(), ElementsAre("1 HE1 Печь 3601..0", "2 LE1 Door 3600.2..3602"));
    EXPECT_THAT(Events(), ElementsAre("3601.5 Door open anna"));
    EXPECT_EQ(Variable("~STARTUSER") + project->settings.importInfo.serialNumber, "anna4711");
    EXPECT_EQ(Header("GX", "in.gev"), "S5T 3600.25..3602.25");

    ASSERT_TRUE(Import("GX pairs", "in.gds"));
    EXPECT_TRUE(Scans().last().startsWith("3602.25: 10.4 10.5 4 5 "));
    EXPECT_THAT(Channels().mid(1, 3), ElementsAre("0001|Печь|Max|K|0..50", "2||Door||0..2", "2||Door||0..2"));
    EXPECT_THAT(GetGroupChannels(*project, "Hall"), ElementsAre(2, 3));

    // More samples than one read takes.
    ASSERT_TRUE(Import("GX long", "in.gev"));
    const QByteArray data = ReadTestFile(project->files.dataFile);
    EXPECT_EQ(data.size(), 270000 * 31);
    EXPECT_EQ(DataFileDecoder({4}).Decode(data.last(31)).blocks.at(0).values[1]->value, 99);
}

TEST_F(LibraryFormats, SeveralMxFilesMakeAProjectForEachScanInterval)
{
    Install();
    const QStringList files{Source("MX unit two", "a.mxd"), Source("MX unit two", "b.mxd")};
    const QString path = ImportFilesIntoProject({.files = files, .targetProjectPath = target}).path;
    EXPECT_EQ(path, TestPath("out/Out_100ms.pro"));
    EXPECT_TRUE(ImportFilesIntoProject({files, TestPath("out/Out_1s.pro"), target}).failed)
        << "no fitting base project";
    ASSERT_TRUE(Open(path));
    EXPECT_EQ(Scans().size(), 500);
    ASSERT_TRUE(Open(TestPath("out/Out_1s.pro")));
    EXPECT_THAT(Scans(), ElementsAre("!1: 0", "2: 1", "!1: 0", "2: 1"));

    // The user has chosen another name, so he is asked about these.
    for (const QStringList& again : {files, files.first(1)}) {
        user.files = {{target}};
        user.answers = {REQ_CANCEL};
        EXPECT_TRUE(ImportFilesIntoProject({.files = again}).failed);
        ASSERT_TRUE(Open(path));
        EXPECT_EQ(Scans().size(), 500);
    }
    user.files = {{target}};
    user.answers = {REQ_CONFIRMED, REQ_CONFIRMED};
    EXPECT_EQ(ImportFilesIntoProject({.files = files.first(1)}).path, path);
    EXPECT_THAT(QDir(QDir::tempPath()).entryList({"ZEL*"}, QDir::Files), IsEmpty());
}

TEST_F(LibraryFormats, MxFileMakesAProjectForEachFifo)
{
    Install();
    EXPECT_FALSE(Import("MX") || Import("MX unit two unstarted"));
    EXPECT_THAT(user.shown + OutputFiles(), ElementsAre("Cannot open file"));

    ASSERT_TRUE(Import("MX unit two"));
    EXPECT_EQ(project->files.path.Get(), TestPath("out/Out_100ms.pro"));
    EXPECT_THAT(Channels(), ElementsAre("60|Oven|Top|K|-5..40", "A01|Sum||l|0..9"));
    const QStringList scans = Scans();
    ASSERT_EQ(scans.size(), 250);
    EXPECT_THAT((QStringList{scans[0], scans[11], scans[199], scans[249]}),
                ElementsAre("!0.1: 0 0", "1.2: #2 11", "20: 19.9 199", "25: 24.9 #4"));
    EXPECT_THAT(Alarms(), ElementsAre("1 E 1 OvenTop 1..1.1", "1 E 2 OvenTop 1..1.1", "1 E 4 OvenTop 25..0"));

    ASSERT_TRUE(Open(TestPath("out/Out_1s.pro")));
    EXPECT_THAT(Scans(), ElementsAre("!1: 0", "2: 1"));
    EXPECT_FALSE(OutputFiles().contains("Out_1s.alm"));
    EXPECT_THAT(ProjectDocuments(), IsEmpty());

    ASSERT_TRUE(Import("MX unit MW"));
    EXPECT_EQ(project->files.path.Get(), target);
    EXPECT_EQ(project->channels[1].settings.inputName, "A001");
    EXPECT_EQ(Header("MX unit two"), "M7 0..25");
}

} // namespace
