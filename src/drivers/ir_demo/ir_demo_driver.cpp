#include "drivers/ir_demo/ir_demo_driver.h"

#include "common/strings/identifiers.h"
#include "common/strings/stored_text.h"
#include "engine/devices/table/device_types.h"

#include <QUuid>

#include <numeric>

namespace {

constexpr int DefaultWidth = 320;
constexpr int DefaultHeight = 240;

/// Delivers the images of a sequence again and again.
class IDFReplay : public FrameSource {
public:
    IDFReplay(QByteArray blocks, const IDFHeader& header) : m_blocks(std::move(blocks)), m_header(header) {}

    DeviceStatus Take(std::span<std::byte> frame) override
    {
        if (!CopyNext(frame)) {
            m_next = 0;
            if (!CopyNext(frame))
                return DEV_STATUS_ERROR;
        }
        return DEV_STATUS_DONE;
    }

private:
    bool CopyNext(std::span<std::byte> frame)
    {
        const std::int64_t length = m_header.FrameLength();
        const std::int64_t start = (m_header.headerLength + length) * m_next + m_header.headerLength;
        if (start + length > m_blocks.size() || length != std::ssize(frame))
            return false;
        std::memcpy(frame.data(), m_blocks.data() + start, length);
        ++m_next;
        return true;
    }

    const QByteArray m_blocks;
    const IDFHeader m_header;
    std::int64_t m_next = 0;
};

} // namespace

IRDemoSettings::IRDemoSettings()
{
    image.bytesPerPixel = sizeof(float);
    image.pixelFormat = PixelFormat::Celsius;
    image.calibrationStep = 1;
    std::iota(image.calibrationTable.begin(), image.calibrationTable.end(), 0);
    image.SetImageSize(DefaultWidth, DefaultHeight);
}

void IRDemoSettings::Read(LocalLinesReader& reader)
{
    int zoneCount = 0;
    reader.TakeNumbers(image.sensorWidth, image.sensorHeight, zoneCount);
    fileName = reader.TakeText();
    reader.SkipLine();
    image.ParseSettingsText(reader, zoneCount);
    image.SetImageSize(image.sensorWidth, image.sensorHeight);
}

void IRDemoSettings::Write(LocalLinesWriter& writer) const
{
    writer.Line("%d,%d,%d,0,0,0,0,0,0", image.sensorWidth, image.sensorHeight, static_cast<int>(image.zones.size()));
    writer.Raw(ToStoredText(fileName) + "\n\n");
    writer.Raw(image.FormatSettingsText());
}

bool IRDemoSettings::ReadHeader()
{
    const std::optional<IDFHeader> found = fileName.isEmpty() ? std::nullopt : ReadIDFHeader(IDFFilePath(fileName));
    if (!found)
        return false;
    header = *found;
    image.scaleMin = static_cast<float>(header.scaleMin);
    image.scaleMax = static_cast<float>(header.scaleMax);
    ResizeImage(image, header.width, header.height);
    image.displayFlags.Clear({ThermalDisplayFlag::HideColorBar, ThermalDisplayFlag::AutomaticScaling});
    image.displayFlags.Set(ThermalDisplayFlag::ScaleGiven);
    return true;
}

IRDemoDriver::IRDemoDriver() : CameraDriver("IRDEMO", {DeviceType::IRDEMO}) {}

DriverAnswer IRDemoDriver::SetDefaults(const DriverCall& call)
{
    CameraDriver::SetDefaults(call);
    AddWholeImageZone(SettingsOf(call.own).image);
    call.ChangeSettings().serial = FormatGuid(QUuid::createUuid());
    call.ChangeSettings().interfaceType = InterfaceType::INTERN;
    call.ChangeSettings().channels = 1;
    return DEV_STATUS_CONTINUE;
}

DriverAnswer IRDemoDriver::TestDevice(const DriverCall&)
{
    return DEV_STATUS_CONTINUE;
}

std::unique_ptr<FrameSource> IRDemoDriver::OpenSource(const DriverCall&, CameraSettings& settings)
{
    auto& own = static_cast<IRDemoSettings&>(settings);
    if (!own.ReadHeader())
        return nullptr;
    return std::make_unique<IDFReplay>(ReadIDFFrames(IDFFilePath(own.fileName)), own.header);
}
