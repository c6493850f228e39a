#include "features/plugins/plugin_devices.h"

#include "common/binary_io.h"
#include "common/numbers/numeric.h"
#include "common/system/utf8.h"
#include "engine/devices/table/device_table.h"

#include <bit>

PluginCall PluginDevices::Call(PluginEntry entry, int device, std::initializer_list<PluginText> texts,
                               std::initializer_list<std::intptr_t> further) const
{
    const DeviceInterfaceData& record = GetDevice(device);
    QVarLengthArray<std::intptr_t, PluginCall::LeastPlaces> values{static_cast<int>(record.type), record.specifier,
                                                                   device};
    values.append(further.begin(), std::ssize(further));
    return m_library.CallWithLists(entry, texts, values);
}

std::optional<PluginHardwareInfo> PluginDevices::DLLGetDeviceHardwareInfo(int device)
{
    ZelkHardwareInfo info{};
    PluginCall call = Call("DLLGetDeviceHardwareInfo", device);
    if (!call.RunWith(&info, &call.requests))
        return std::nullopt;
    call.ProcessPluginRequests(nullptr);
    return PluginHardwareInfo{info.width,
                              info.height,
                              info.bytesPerValue,
                              info.valueEncoding,
                              TruncateToInt(info.lowerLimit),
                              TruncateToInt(info.upperLimit),
                              info.calibrationStep,
                              info.calibrationBase,
                              info.tableFactor,
                              info.tableOffset,
                              call.Text()};
}

bool PluginDevices::DLLAllowDNR(int device)
{
    PluginCall call = Call("DLLAllowDNR", device);
    return call.Run() && call.Value() != 0;
}

std::optional<int> PluginDevices::DLLGetScanData(int device, std::span<std::byte> buffer, int number)
{
    PluginCall call = Call("DLLGetScanData", device, {buffer.data()}, {number});
    return call.Run() ? std::optional(call.Value()) : std::nullopt;
}

std::optional<PluginDeviceData> PluginDevices::DLLGetData(int device, std::span<std::byte> buffer, int number)
{
    constexpr int FirstStateWord = 4;
    DeviceInterfaceData& record = GetDevice(device);
    PluginCall call = Call("DLLGetData", device, {buffer.data(), record.comment},
                           {number, record.pollStep, record.retryCount, record.secondRetryCount});
    if (!call.Run())
        return std::nullopt;
    PluginDeviceData data{.result = call.Value(0), .statusBits = call.Value(1), .dataTime = {}};
    if (const void* time = call.texts[0]; time && time != buffer.data())
        data.dataTime = LoadLe<double>(time);
    record.pollStep = call.Value(FirstStateWord);
    record.retryCount = call.Value(FirstStateWord + 1);
    record.secondRetryCount = call.Value(FirstStateWord + 2);
    call.ProcessPluginRequests(nullptr, device);
    return data;
}

void PluginDevices::DLLDataComputations(int device, std::span<std::byte> data)
{
    PluginCall call = Call("DLLDataComputations", device, {data.data()}, {std::ssize(data)});
    call.values.removeLast();
    call.values.insert(call.values.begin(), reinterpret_cast<std::intptr_t>(data.data()));
    call.Ask(nullptr);
}

QStringList PluginDevices::DLLGetAdditionalDeviceChannels(int device)
{
    PluginCall call = Call("DLLGetAdditionalDeviceChannels2", device);
    if (!call.Exists()) {
        PluginList names;
        Call("DLLGetAdditionalDeviceChannels", device).Run(names.Address());
        return names.Texts();
    }
    QStringList names;
    if (call.Run() && call.texts[0]) {
        for (int index = 0; index < call.Value(); ++index)
            names += DecodeEither(reinterpret_cast<const char* const*>(call.texts[0])[index]);
    }
    return names;
}

void PluginDevices::DLLGetAdditionalDeviceChannelData(int device, std::span<float> values, std::span<int> flags)
{
    Call("DLLGetAdditionalDeviceChannelData", device, {}, {std::ssize(values)}).Run(values.data(), flags.data());
}

std::optional<QString> PluginDevices::DLLAddDO(int device)
{
    PluginCall call = Call("DLLAddDO", device);
    return call.Ask(nullptr) && call.texts[0] ? std::optional(call.Text()) : std::nullopt;
}

void PluginDevices::DLLSetDO(int device, int outputNumber, bool on)
{
    Call("DLLSetDO", device, {}, {outputNumber, on}).Ask(nullptr);
}

void PluginDevices::DLLDeviceZoneInfo(int device, std::span<const PluginZone> zones, int width, int height)
{
    std::vector<int> corners, computations, kinds;
    for (const PluginZone& zone : zones) {
        corners.insert(corners.end(), zone.corners.begin(), zone.corners.end());
        computations.push_back(zone.computation);
        kinds.push_back(zone.kind);
    }
    Call("DLLDeviceZoneInfo", device, {corners.data(), computations.data(), kinds.data()},
         {std::ssize(zones), width, height})
        .Run();
}

void PluginDevices::DLLDV2DZoneInfo(int device, std::span<const PluginZone> zones)
{
    std::vector<float> list;
    for (const PluginZone& zone : zones) {
        for (const int corner : zone.corners)
            list.push_back(std::bit_cast<float>(corner));
        list.insert(list.end(), {static_cast<float>(zone.computation), 0, 0});
    }
    Call("DLLDV2DZoneInfo", device, {list.data()}, {std::ssize(zones)}).Ask(nullptr);
}

PluginField PluginDevices::DLLF2D(std::span<const int, 5> numbers, std::span<float> inputs, std::span<float> field)
{
    PluginCall call = m_library.Call("DLLF2D");
    std::ranges::copy(numbers, call.values.begin());
    return static_cast<PluginField>(call.Ask(nullptr, inputs.data(), field.data()));
}

bool PluginDevices::DLLF2DInfo(int device, std::span<int, 2> values)
{
    PluginCall call = Call("DLLF2DInfo", device);
    call.values.insert(call.values.begin(), values.size(), 0);
    std::ranges::copy(values, call.values.begin());
    if (!call.Run(static_cast<void*>(GetDevice(device).driverSettings.get())))
        return false;
    values[0] = call.Value(0);
    values[1] = call.Value(1);
    return true;
}
