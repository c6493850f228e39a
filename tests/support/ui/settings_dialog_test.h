#pragma once

#include "features/project_editor/ui/project/project_settings_dialogs.h"
#include "support/test_project.h"
#include "support/ui/dialog_driver.h"
#include "support/ui/list_driver.h"

#include <gtest/gtest.h>

/// A project of three channels, whose settings a user with all rights edits.
class SettingsDialogTest : public testing::Test {
protected:
    std::shared_ptr<CProject> project = MakeTestProject();
    ProjectSettings& settings = project->settings;
    SettingsAccess access{*project, *project, true};
    ProjectSettingsDialogs dialogs;
    DialogDriver user;
};
