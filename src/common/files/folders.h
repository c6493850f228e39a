#pragma once

#include "common/files/file_result.h"

#include <QString>
#include <QStringList>

// Folders, temporary files and listings. Any thread. Paths may hold macros, backslashes and the wrong case.

/// Sets the folder at which relative paths start (the program's own, not the process's).
FileResult ChangeCurrentDirectory(const QString& path);
QString MakeAbsolutePath(const QString& path);

/// Creates all missing folders, but none below a drive that is yet to be mounted; with `pathHasFileName` the last name
/// is not one of them.
bool EnsureDirectoryExists(const QString& path, bool pathHasFileName = false);
/// Subfolders stay.
void DeleteAllFilesInDirectory(const QString& folder);
/// Bytes; 0 when the query fails.
double GetFreeDiskSpace(const QString& folder);
/// Leaves the empty test file in the folder.
bool TestDirectoryWritable(const QString& folder, const QString& fileName = {});

/// Ends with a separator. The system's temporary folder until another is set.
QString GetTempDirectory();
void SetTempDirectory(const QString& folder);
/// Creates an empty file ZELxxxx.TMP there; an empty text when that fails.
QString MakeTempFileName();
/// A name in the temporary folder that does not exist yet.
QString MakeTempFileNameWithExt(const QString& extension);

enum class FileSort {
    None = 0,
    OldestFirst = 1,
    ByName = 2
};

struct FileSearch {
    bool recurse = false;
    bool clear = true; ///< false keeps the entries of the list that still exist
    FileSort sort = FileSort::None;
    bool foldersOnly = false;
};

/// Adds the full paths of the matches to the list and returns its length; 0 when the folder cannot be entered.
/// Finds in subfolders are not sorted. The folder becomes the current one.
int GetSpecificFiles(QStringList& list, const QString& folder, const QString& pattern, const FileSearch& search = {});
/// The same for a path whose last name is the pattern.
int GetFilesByPattern(QStringList& list, const QString& pathPattern, const FileSearch& search = {});
