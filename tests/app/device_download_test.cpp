#include "app/core/device_download.h"

#include "engine/devices/table/device_table.h"
#include "engine/project/file/project_text.h"
#include "engine/project/model/open_projects.h"
#include "support/audit_lines.h"
#include "support/made_up_driver.h"
#include "support/scripted_prompts.h"
#include "support/test_project.h"
#include "support/ui/running_program.h"

#include <gtest/gtest.h>

TEST(DeviceDownload, OnlyAProjectThatWasMadeAndOpenedIsAudited)
{
    const RunningProgram program;
    ScriptedPrompts user;
    TheAuditTrail().SetActive(true);
    QString made;
    MadeUpDriver::Register().on[DEV_CMD_DOWNLOAD] = [&made](const DriverCall& call) -> DriverAnswer {
        if (!made.isEmpty())
            call.block.text = made;
        return DEV_STATUS_DONE;
    };
    const int device = DeviceCount();
    SetDeviceIdentity(GetDevice(device), {MadeUpDriver::Type, 1});
    SetDeviceCount(device + 1);
    const auto download = [device](const QString& request) {
        DeviceCommandBlock block(DEV_CMD_DOWNLOAD, device);
        block.text = request;
        return RunDeviceDownload(block);
    };

    EXPECT_FALSE(download({}));
    EXPECT_FALSE(download("24 hours"));
    EXPECT_TRUE(user.shown.isEmpty());
    made = TestPath("Memory.pro");
    EXPECT_FALSE(download({}));
    EXPECT_TRUE(AuditLines(AuditAction::DataImported).isEmpty());

    WriteTestFile(made, FormatProjectFile(*MakeTestProject(), QUuid::createUuid()));
    const std::shared_ptr<CProject> project = download("24 hours");
    ASSERT_TRUE(project);
    EXPECT_EQ(project->files.path.Get(), made);
    EXPECT_EQ(ProjectDocuments().size(), 2u);
    EXPECT_EQ(AuditLines(AuditAction::DataImported), QStringList{GetDevice(device).name});
}
