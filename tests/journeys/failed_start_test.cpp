#include "support/example_folder.h"

#include <QDir>

#include <gmock/gmock.h>

namespace {

using testing::HasSubstr;

/// Runs the built program without a display, in an empty home folder.
class FailedStart : public testing::Test {
protected:
    void Start(const QStringList& arguments)
    {
        QProcessEnvironment environment;
        environment.insert("HOME", home);
        environment.insert("TMPDIR", TestFolder());
        program.setProcessEnvironment(environment);
        program.start(ProgramFolderOfBuild() + "/zelk", arguments);
    }

    int Run(const QStringList& arguments)
    {
        Start(arguments);
        return program.waitForFinished(-1) ? program.exitCode() : -1;
    }

    std::string Errors() { return program.readAllStandardError().toStdString(); }

    const QString home = TestPath("home");
    QProcess program;
};

TEST_F(FailedStart, TheCommandLineIsAnsweredBeforeAnyFolderIsMade)
{
    const std::tuple<QStringList, int, const char*> cases[] = {
        {{"--help"}, 0, "--ini FILE"},
        {{"--version"}, 0, "ZELK 9."},
        {{"-SERVICE", "--servce"}, 2, "--servce"},
        {{"-SERVICE", "--ini"}, 2, "--ini needs"},
        {{"--ini=" + TestPath("gone.ini"), "-SERVICE"}, 2, "gone.ini"},
        {{"--ini", TestFolder(), "-SERVICE"}, 2, "key file"}};
    for (const auto& [arguments, status, words] : cases) {
        EXPECT_EQ(Run(arguments), status) << words;
        EXPECT_THAT(status == 0 ? program.readAllStandardOutput().toStdString() : Errors(), HasSubstr(words));
    }
    EXPECT_FALSE(QDir(home).exists());
}

TEST_F(FailedStart, TheServiceSaysWhyItCannotStart)
{
    const ExampleFolder example("0.1");
    WriteTestFile(example.Path("program.cfg"), "garbage");
    EXPECT_EQ(Run({"--ini", example.keyFile, "-SERVICE"}), 1);
    EXPECT_THAT(Errors(), HasSubstr("program.cfg"));

    WriteTestFile(TestPath("blocked.ini"), "#WORKDIR:\n" + example.Path("program.cfg/work").toUtf8() + '\n');
    EXPECT_EQ(Run({"--ini", TestPath("blocked.ini"), "-SERVICE"}), 1);
    EXPECT_THAT(Errors(), HasSubstr("Cannot write working directory"));
}

TEST_F(FailedStart, TheServiceNamesAMissingProjectAndEndsWhenItCanWriteNothing)
{
    const ExampleFolder example("0.1");
    ASSERT_TRUE(QFile::remove(example.Path("Demo.pro")));
    // Permissions would not hold root back.
    ASSERT_TRUE(QDir().mkdir(example.Path("writetest.txt")));
    EXPECT_EQ(Run({"--ini", example.keyFile, "-SERVICE"}), 1);
    EXPECT_THAT(Errors(), testing::ContainsRegex("Project load error.*Demo.pro.*Nothing can be written"));
}

} // namespace
