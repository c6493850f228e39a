#include "engine/project/model/state/auto_file_state.h"

#include "common/log/service_message.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/texts.h"

bool SelectAutoFile(CProject& project, const AFInfo& file, bool silent)
{
    if (!file.IsUsable()) {
        if (!silent)
            ServiceMessage(text::DataFileCorrupt);
        return false;
    }
    std::scoped_lock lock(AutoFileListLock());
    project.autoFiles.selected = file;
    project.autoFiles.selectedIndex = 1;
    return true;
}
