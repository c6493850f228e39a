#pragma once

// PPM files: one file packed with PPMd, under a header that holds its name. Any thread, several at once.
// After a failure the target is as it was.

#include <QString>

/// An empty target means the source with ".ppm" appended.
bool CompressFileToPpm(const QString& sourcePath, const QString& targetPath = {});
/// An empty target means the stored file name, without its folders, in the folder of the source.
bool ExpandPpmFile(const QString& sourcePath, const QString& targetPath = {});
