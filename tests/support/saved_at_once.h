#pragma once

#include "engine/project/file/project_file.h"
#include "engine/project/model/project.h"

#include <gtest/gtest.h>

/// Has the project in that file save each scan when its interval is over, which does not wait for others. Else the data
/// file grows every ten seconds.
inline void SaveEachScanAtOnce(const QString& path)
{
    const std::shared_ptr<CProject> project = MakeProject();
    ASSERT_EQ(OpenProject(*project, path), ProjectOpenResult::Opened);
    project->settings.reduction = {.type = ReductionType::Controlled,
                                   .intervalSaving = true,
                                   .interval = static_cast<float>(project->settings.interval.seconds)};
    ASSERT_EQ(SaveProjectFile(*project), SaveResult::Saved);
}
