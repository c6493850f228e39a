#pragma once

#include "common/system/thread_rules.h"
#include "engine/project/model/project.h"

/// Only the GUI thread changes a project's configuration. A hidden one that is not measuring belongs to whichever
/// thread made it: importers, gap filling and servers build theirs in the background.
inline void AssertProjectThread(const CProject& project, std::source_location where = std::source_location::current())
{
    if (project.document.openKind != OpenKind::Hidden || project.IsMeasuring())
        AssertGuiThread(where);
}
