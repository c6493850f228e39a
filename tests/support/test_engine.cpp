#include "support/test_engine.h"

#include "common/log/log.h"
#include "common/system/program_folders.h"
#include "common/system/thread_rules.h"
#include "engine/acquisition/alarms/alarm_action_queue.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/project/file/file_names.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/runtime/project_jobs.h"
#include "engine/project/saving/save_manager.h"
#include "engine/project/scan/scan_devices.h"
#include "support/test_project.h"

#include <cmath>

void UseTestFolderForProgram()
{
    ProgramFolders folders;
    folders.program = folders.work = folders.projects = folders.math = TestFolder() + '/';
    SetProgramFolders(folders);
    SetLogFiles(TestFolder(), "test");
}

void AddDeviceChannels(CProject& project, int deviceIndex)
{
    const DeviceInterfaceData& device = GetDevice(deviceIndex);
    for (const QString& input : device.channelNames)
        AddTestChannel(project, device.Id()).settings.inputName = input;
}

std::shared_ptr<CProject> MakeDeviceProject(int deviceIndex, const QString& name)
{
    std::shared_ptr<CProject> project = MakeTestProject(0, name);
    project->document.openKind = OpenKind::Frameless;
    AddDeviceChannels(*project, deviceIndex);
    MakeDataFileName(*project);
    AddProjectDocument(project);
    return project;
}

StartResult StartTestProject(CProject& project, StartOptions options)
{
    InitScanDevices(project);
    return TheDAManager().Start({.project = &project, .options = options});
}

TestEngine::TestEngine()
{
    UseTestFolderForProgram();
}

TestEngine::~TestEngine()
{
    services.Stop();
    for (const auto& project : ProjectDocuments())
        DropProjectDocument(*project);
}

void TestEngine::Stop(CProject& project)
{
    TheDAManager().RemoveProject(project);
    TheSaveManager().Drain();
}

void TestEngine::Pass()
{
    {
        const MeasurementThreadMark mark;
        services.RunMeasurementPass();
    }
    TheAlarmActionQueue().RunCycle();
    TheSaveManager().RunPass();
    RunProjectTick();
}

void TestEngine::Run(double seconds, double step)
{
    for (long passes = std::lround(seconds / step); passes > 0; --passes) {
        clock.Advance(step);
        Pass();
    }
}
