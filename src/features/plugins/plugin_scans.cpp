#include "features/plugins/plugin.h"

#include "common/binary_io.h"
#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "engine/devices/table/device_table.h"
#include "engine/project/model/channels/channel_value.h"
#include "features/plugins/project_facts.h"

#include <cmath>

bool Plugin::DLLAllowScan(CProject& project)
{
    if (!m_library.Has("DLLAllowScan"))
        return true;
    PluginCall call = m_library.Call("DLLAllowScan", {Text::Path(&project), Text::Guid(&project)});
    return !call.Ask(&project) || call.Value() != 0;
}

void Plugin::DLLDeviceInputData(int device)
{
    if (!m_library.Has("DLLDeviceInputData"))
        return;
    DeviceInterfaceData& record = GetDevice(device);
    m_library
        .Call("DLLDeviceInputData", {record.scanValues.data()},
              {device, static_cast<int>(record.type), record.specifier, record.scanChannelCount, record.bytesPerScan,
               record.scanCount, record.statusBytesPerScan, std::ssize(record.scanValues)})
        .Ask(nullptr);
}

std::vector<PluginOutputValue> Plugin::DLLDeviceOutputData(int device)
{
    if (!m_library.Has("DLLDeviceOutputData"))
        return {};
    const DeviceInterfaceData& record = GetDevice(device);
    PluginCall call = m_library.Call("DLLDeviceOutputData", {},
                                     {device, static_cast<int>(record.type), record.specifier, record.channels,
                                      record.analogOutputCount, record.inUse.load()});
    if (!call.Ask(nullptr))
        return {};
    std::vector<PluginOutputValue> outputs;
    for (const QByteArray& line : QByteArray(call.texts[0]).split('\n').mid(0, std::max(call.Value(), 0))) {
        constexpr int FieldsOfALine = 4;
        PluginOutputValue output;
        if (ScanNumbers(line, output.device, output.outputNumber, output.rawWord, output.value) == FieldsOfALine)
            outputs.push_back(output);
    }
    return outputs;
}

std::optional<TimeValue> Plugin::DLLGetDataTime(CProject& project)
{
    if (!m_library.Has("DLLGetDataTime"))
        return std::nullopt;
    const Text path = Text::Path(&project);
    PluginCall call = m_library.Call("DLLGetDataTime", {path, Text::Guid(&project)}, {ModeOf(project)});
    if (!call.Ask(&project) || !call.texts[0] || call.texts[0] == path.Address())
        return std::nullopt;
    return LoadLe<double>(call.texts[0]);
}

bool Plugin::HasValueHook()
{
    return m_library.Has("DLLModifyChannelRawData");
}

void Plugin::DLLModifyChannelRawData(CProject& project, int channelNumber, double& rawValue)
{
    double value = rawValue;
    PluginCall call = m_library.Call("DLLModifyChannelRawData", {Text::Path(&project), Text::Guid(&project), &value},
                                     {ModeOf(project), project.channels.Count(), channelNumber});
    if (call.Ask(&project))
        rawValue = value;
}

void Plugin::ScanComplete(CProject& project, TimeValue scanTime, int blockFlags, std::span<std::byte> values)
{
    if (!m_library.Has("ScanComplete"))
        return;
    const ZelkScanHeader header{static_cast<std::uint8_t>(blockFlags), scanTime};
    PluginCall call = m_library.Call("ScanComplete", {Text::Path(&project), Text::Guid(&project), &scanTime},
                                     {ModeOf(project), project.channels.Count()});
    const std::span channels(reinterpret_cast<ZelkValue*>(values.data()), values.size() / sizeof(ZelkValue));
    call.LendJobs(project);
    call.RunWith(&header, channels.data(), &call.requests);
    call.TakeJobsBack(project);
    for (ZelkValue& channel : channels) {
        if (IsStatusValid(channel.status) && !std::isfinite(channel.value))
            channel = {StatusByte(ValueStatus::Error), 0};
    }
}

bool Plugin::HasChannelAlarmHook()
{
    return m_library.Has("ChannelAlarm");
}

void Plugin::ChannelAlarm(CProject& project, const Channel& channel, int level)
{
    const AlarmLevelState& state = channel.run.levels[level];
    m_library
        .Call("ChannelAlarm", {Text::Path(&project), Text::Guid(&project)},
              {ModeOf(project), channel.number, level, static_cast<int>(channel.settings.levels[level].type),
               static_cast<int>(state.phase), state.active, static_cast<int>(state.ackState)})
        .Run();
}

std::optional<int> Plugin::DLLSetAlarmMask(CProject& project, const Channel& channel)
{
    if (!m_library.Has("DLLSetAlarmMask"))
        return std::nullopt;
    QByteArray lines;
    for (int level = 0; level < StandardLevelCount; ++level) {
        const AlarmLevelSettings& settings = channel.settings.levels[level];
        if (const AlarmLevelState& state = channel.run.levels[level]; state.active)
            lines += FormatBytes("%d,%d,%d,%g\n", settings.enabled, settings.type, state.active, state.limit);
    }
    PluginCall call =
        m_library.Call("DLLSetAlarmMask", {Text::Path(&project), Text::Guid(&project), lines}, {ModeOf(project)});
    return call.Ask(&project) ? std::optional(call.Value()) : std::nullopt;
}
