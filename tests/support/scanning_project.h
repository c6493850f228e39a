#pragma once

#include "engine/project/scan/scan_devices.h"
#include "support/test_devices.h"
#include "support/test_project.h"

/// A channel for the 1-based input of the device.
inline Channel& AddDeviceChannel(CProject& project, const ScriptedDevice& device, int input)
{
    Channel& channel = AddTestChannel(project, device.Record().Id());
    channel.settings.inputName = QString::number(input);
    return channel;
}

/// A project with a channel for each input of the device, and its scan layout.
inline std::shared_ptr<CProject> MakeProjectOn(const ScriptedDevice& device, const QString& name = "Plant")
{
    std::shared_ptr<CProject> project = MakeTestProject(0, name);
    for (int input = 1; input <= device.Record().channels; ++input)
        AddDeviceChannel(*project, device, input);
    InitScanDevices(*project);
    return project;
}
