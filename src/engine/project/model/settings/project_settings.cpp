#include "engine/project/model/settings/project_settings.h"

#include "common/system/program_folders.h"
#include "common/time/clock.h"

namespace {

constexpr int DefaultRunSeconds = 60;
constexpr Color NoUserColor = 0xFFFFFFFF;

} // namespace

ProjectSettings::ProjectSettings() : guid(QUuid::createUuid())
{
    autoStart.time = GetLocalTimeSeconds();
    autoStop.time = autoStart.time + DefaultRunSeconds;
    electronicRecords.destinationFolder = GetProgramFolders().batches;
    userColors.fill(NoUserColor);
}
