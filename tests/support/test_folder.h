#pragma once

#include <QByteArray>
#include <QString>

/// The running test's own empty folder, without a trailing slash. It is removed when the test ends.
QString TestFolder();

/// A path inside TestFolder().
QString TestPath(const QString& name);

/// Plain file access that shares no code with the program. Writing creates the folders on the way.
QByteArray ReadTestFile(const QString& path);
void WriteTestFile(const QString& path, const QByteArray& content);

/// Where the build put the programs and the stand-in libraries.
QString ProgramFolderOfBuild();
QString StandInFolder();
#define STANDIN_DIR StandInFolder()

/// Gives every test its folder and keeps settings and temporary files inside it. Called by main().
void InstallTestFolders();
