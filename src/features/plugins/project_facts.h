#pragma once

#include "engine/project/model/project.h"

#include <QString>

// What several entries of the plug-in are told of a project. Any thread.

inline int ModeOf(const CProject& project)
{
    return project.settings.customMode;
}

inline int OriginOf(const CProject& project)
{
    return static_cast<int>(project.settings.origin);
}

/// Of its batch file, or of the first batch of its unit.
QString BatchTextOf(const CProject& project);
/// Of the first batch of its unit; 0 for none.
int BatchNumberOf(const CProject& project);
/// The name of the input mask that a unit of the batch session uses.
QString InputMaskOf(int unit);
