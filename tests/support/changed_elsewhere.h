#pragma once

#include "engine/project/file/foreign_setup.h"
#include "engine/project/file/project_text.h"
#include "engine/project/model/project.h"
#include "platform/file_system.h"
#include "support/test_folder.h"

/// Changes a stored project as another program does that has it open, too.
template <class Change>
void ChangeElsewhere(const QString& path, const Change& change)
{
    const auto stored = ReadStoredSetup(path);
    change(*stored);
    WriteTestFile(path, FormatProjectFile(*stored, stored->settings.guid));
    // The last save may have been in this very millisecond.
    static std::int64_t time = 0;
    platform::SetFileModifiedTime(path, ++time);
}
