#pragma once

#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_types.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/project.h"
#include "support/test_folder.h"

#include <memory>

// Projects for tests. They hold settings only: a test that needs the scan layout or compiled formulas calls
// `InitScanDevices` or `InitMath` itself.

inline constexpr DeviceId TestDeviceId{DeviceType::MODBUS, 1};

/// Appends an active device with the inputs "1" to `inputs` to the device table. Returns its index.
inline int AddTestDevice(int inputs, DeviceId id = TestDeviceId)
{
    const int index = DeviceCount();
    DeviceInterfaceData& device = GetDevice(index);
    SetDeviceIdentity(device, id);
    device.active = true;
    device.channels = inputs;
    SetDeviceCount(index + 1);
    SetDefaultChannelNames(index, inputs);
    return index;
}

/// Appends channel n with the input "n", the tag "Tag n", the unit "V" and the unique id n. The device need not exist.
inline Channel& AddTestChannel(CProject& project, DeviceId device = TestDeviceId)
{
    Channel& channel = project.channels.Append({});
    channel.settings.deviceType = device.type;
    channel.settings.specifier = device.specifier;
    channel.settings.uniqueId = channel.number;
    channel.settings.inputName = QString::number(channel.number);
    channel.settings.tag = "Tag " + channel.settings.inputName;
    channel.settings.unit = "V";
    return channel;
}

/// `type` is MATH or MathSave.
inline Channel& AddTestMathChannel(CProject& project, const QString& formula, DeviceType type = DeviceType::MATH)
{
    Channel& channel = AddTestChannel(project, {type, 1});
    channel.settings.inputName.clear();
    channel.settings.options.Set(ChannelOption::MathOn);
    ChangeMathString(channel, formula);
    return channel;
}

inline AlarmLevelSettings& SetTestAlarm(Channel& channel, int level, AlarmType type, const QString& limit)
{
    AlarmLevelSettings& settings = channel.settings.levels.at(static_cast<std::size_t>(level));
    settings.enabled = true;
    settings.type = type;
    settings.valueText = limit;
    return settings;
}

/// A hidden project that scans every second and is named `name`.pro in the test's folder. No file is written.
inline std::shared_ptr<CProject> MakeTestProject(int channelCount = 3, const QString& name = "Plant")
{
    std::shared_ptr<CProject> project = MakeProject();
    project->files.path = TestPath(name + ".pro");
    project->files.displayPath = project->files.path;
    project->settings.interval = {.value = 1, .unit = IntervalUnit::Seconds, .seconds = 1};
    project->run.condition.Clear(ProjectState::NeverSaved);
    for (int added = 0; added < channelCount; ++added)
        AddTestChannel(*project);
    return project;
}
