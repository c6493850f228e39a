#pragma once

#include <QString>

/// A file that the user has named without a folder goes into the export folder. Any thread.
QString InExportFolder(const QString& file);
