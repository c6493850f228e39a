#include "support/test_folder.h"

#include "common/system/program_folders.h"

#include <QCoreApplication>
#include <QDir>
#include <QFile>
#include <QTemporaryDir>

#include <gtest/gtest.h>

namespace {

QTemporaryDir& ProcessFolder()
{
    static QTemporaryDir folder(QDir::tempPath() + "/zelk-test-XXXXXX");
    return folder;
}

/// For what the program writes by itself. Apart from the test's own, in which a test may count the files.
QString ProgramFolder()
{
    return ProcessFolder().filePath("program");
}

class FolderPerTest : public testing::EmptyTestEventListener {
    void OnTestStart(const testing::TestInfo&) override
    {
        QDir().mkpath(TestFolder());
        QDir().mkpath(ProgramFolder());
        SetProgramFolders({.work = ProgramFolder()});
        ClearPathSubstitutions();
    }
    void OnTestEnd(const testing::TestInfo&) override
    {
        QDir(TestFolder()).removeRecursively();
        QDir(ProgramFolder()).removeRecursively();
    }
};

} // namespace

QString TestFolder()
{
    return ProcessFolder().filePath("work");
}

QString TestPath(const QString& name)
{
    return TestFolder() + '/' + name;
}

QByteArray ReadTestFile(const QString& path)
{
    QFile file(path);
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}

void WriteTestFile(const QString& path, const QByteArray& content)
{
    QDir().mkpath(QFileInfo(path).path());
    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.write(content) == content.size()) << qPrintable(path);
}

QString ProgramFolderOfBuild()
{
    return QCoreApplication::applicationDirPath();
}

QString StandInFolder()
{
    return QDir::cleanPath(ProgramFolderOfBuild() + "/../standins");
}

void InstallTestFolders()
{
    for (const char* variable : {"HOME", "TMPDIR", "XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_RUNTIME_DIR"}) {
        const QString folder = ProcessFolder().filePath(QString(variable).toLower());
        QDir().mkdir(folder, QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
        qputenv(variable, QFile::encodeName(folder));
    }
    // ODBC would make this file in the home folder of the account.
    qputenv("ODBCINI", QFile::encodeName(ProcessFolder().filePath("odbc.ini")));
    testing::UnitTest::GetInstance()->listeners().Append(new FolderPerTest);
}
