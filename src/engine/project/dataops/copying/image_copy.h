#pragma once

#include "common/time/calendar.h"
#include "engine/project/dataops/copying/range_copy.h"

#include <QStringList>

// The images that thermal cameras have recorded beside the data files of a project.

class CProject;

/// Any thread.
QStringList ListImagesOf(const QStringList& dataFiles);

/// Adds the images of that time to those of the copied project. GUI thread.
CopyResult CopyImages(const CProject& copy, const QStringList& dataFiles, TimeRange range = {0, TimeValueLimit},
                      Flags<CopyFlag> flags = {});
