#include "support/test_folder.h"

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

class FolderPerTest : public testing::EmptyTestEventListener {
    void OnTestStart(const testing::TestInfo&) override { QDir().mkpath(TestFolder()); }
    void OnTestEnd(const testing::TestInfo&) override { QDir(TestFolder()).removeRecursively(); }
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
    testing::UnitTest::GetInstance()->listeners().Append(new FolderPerTest);
}
