#include "drivers/dv2d/dv2d_settings.h"

#include "common/strings/stored_text.h"

#include <algorithm>
#include <mutex>

namespace {

constexpr int FirstSide = 256;
constexpr int DefaultPointsPerSide = 5;

std::mutex optionsMutex;

QByteArray StoredLine(QString text)
{
    return ToStoredText(text.replace('\r', ' ').replace('\n', ' ')) + '\n';
}

} // namespace

DV2DSettings::DV2DSettings()
{
    image.bytesPerPixel = sizeof(float);
    image.pixelFormat = PixelFormat::Celsius;
    image.SetImageSize(FirstSide, FirstSide);
}

void DV2DSettings::Clamp()
{
    mode = static_cast<DV2DMode>(std::clamp(static_cast<int>(mode), 0, static_cast<int>(DV2DMode::DLL)));
    isolineCount = std::clamp(isolineCount, 0, MostIsolines);
    isolineDistance = std::clamp(isolineDistance, LeastIsolineDistance, LargestIsolineDistance);
    averageValue = std::clamp(averageValue, 1, MostAverages);
    matrixM = std::clamp(matrixM, 1, MostPointsPerSide);
    matrixN = std::clamp(matrixN, 1, MostPointsPerSide);
}

void DV2DSettings::TakeWhileMeasured(const DV2DSettings& other)
{
    if (other.mode != mode || other.matrixM != matrixM || other.matrixN != matrixN)
        return;
    const std::scoped_lock lock(optionsMutex);
    static_cast<FieldOptions&>(*this) = other;
}

FieldOptions DV2DSettings::OptionsWhileMeasured() const
{
    const std::scoped_lock lock(optionsMutex);
    return *this;
}

void DV2DSettings::Read(LocalLinesReader& reader)
{
    if (reader.AtEnd())
        return;
    identifier = reader.TakeText();
    int zoneCount = 0;
    int inputCount = 0;
    int extraCount = 0;
    int storedMode = static_cast<int>(mode);
    double unused = 0;
    reader.TakeNumbers(image.sensorWidth, image.sensorHeight, zoneCount, inputCount, unused, unused, isolineCount,
                       isolineDistance, storedMode, spareValue, extraCount, averageValue, unused, unused, matrixM,
                       matrixN);
    reader.SkipLine();
    mode = static_cast<DV2DMode>(storedMode);
    for (int* const points : {&matrixM, &matrixN})
        *points = *points == 0 ? DefaultPointsPerSide : *points;
    Clamp();
    image.ParseSettingsText(reader, zoneCount);
    image.SetImageSize(image.sensorWidth, image.sensorHeight);

    inputs.resize(reader.LimitCount(inputCount, 2));
    for (DV2DInputDeviceInfo& input : inputs) {
        int type = 0;
        reader.TakeNumbers(type, input.device.specifier);
        input.device.type = static_cast<DeviceType>(type);
        input.channelName = reader.TakeText();
    }
    extraChannelNames.clear();
    for (int count = reader.LimitCount(extraCount, 2); count > 0; --count) {
        reader.SkipLine();
        extraChannelNames += reader.TakeText();
    }
}

void DV2DSettings::Write(LocalLinesWriter& writer) const
{
    writer.Raw(StoredLine(identifier));
    writer.Line("%d,%d,%d,%d,%f,%f,%d,%g,%d,%d,%d,%d,%f,%f,%d,%d,0,0,0,0", image.sensorWidth, image.sensorHeight,
                static_cast<int>(image.zones.size()), static_cast<int>(inputs.size()), 0.0, 0.0, isolineCount,
                isolineDistance, mode, spareValue, static_cast<int>(extraChannelNames.size()), averageValue, 0.0, 0.0,
                matrixM, matrixN);
    writer.EmptyLines(1);
    writer.Raw(image.FormatSettingsText());
    for (const DV2DInputDeviceInfo& input : inputs) {
        writer.Raw(FormatBytes("%d,%d,0,0\n", input.device.type, input.device.specifier));
        writer.Raw(StoredLine(input.channelName));
    }
    for (const QString& name : extraChannelNames)
        writer.Raw("0,0\n" + StoredLine(name));
}

std::vector<DeviceId> DV2DSettings::InputDevices() const
{
    std::vector<DeviceId> devices;
    for (const DV2DInputDeviceInfo& input : inputs) {
        if (std::ranges::find(devices, input.device) == devices.end())
            devices.push_back(input.device);
    }
    return devices;
}
