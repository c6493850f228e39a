#pragma once

// Where batch files lie. Any thread.

#include <QString>
#include <QUuid>

inline constexpr char BatchFileExtension[] = ".baf";

/// The mark that begins the name of an automatic file. No batch has it in its name, or its data would not be found.
inline constexpr QChar AutoFileMark = u'~';
/// For a name that nobody was asked for: the mark becomes '_'.
QString MakeBatchName(QString name);
/// A batch's name as the name of a file: whatever could lead out of a folder, or act as a wildcard or a path macro,
/// becomes '_'.
QString MakeBatchFileTitle(const QString& name);
/// The batch file of that name in the folder.
QString MakeBatchFilePath(const QString& folder, const QString& name);
/// The file that a script has asked for. A bare name goes into the folder, and so does the last name of a path that
/// leads anywhere else.
QString ConfineBatchFilePath(const QString& folder, const QString& wanted);
/// Creates the folder of a batch file. False while its drive is away: under the mount point the file would be hidden
/// once that is back.
bool EnsureBatchFolder(const QString& batchPath);
/// As `MakeNumberedFileName`, for a batch that an earlier attempt may have put there already: then it is that file.
QString FindPlaceOfBatch(const QUuid& batch, const QString& path);

/// With the settings' path replacement for batch files applied.
QString ReplaceBatchRoot(const QString& path);
/// Where a file that a database names is now: at its path, at the replaced one, or in the start-up batch folder.
/// Empty when it is nowhere.
QString FindBatchFile(const QString& storedPath);

/// A project file's name in the temporary folder that nobody else has. The file exists, and is empty.
QString MakeTemporaryProjectFile();
