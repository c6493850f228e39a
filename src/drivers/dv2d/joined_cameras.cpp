#include "drivers/dv2d/joined_cameras.h"

#include "engine/devices/commands/command_processor.h"
#include "engine/devices/commands/device_wide_commands.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_types.h"
#include "engine/devices/table/driver_settings.h"

#include <cstring>

namespace {

/// Another device that combines images is none.
std::vector<int> CamerasOf(const DV2DSettings& settings)
{
    std::vector<int> cameras;
    for (const DV2DInputDeviceInfo& input : settings.inputs) {
        const int device = FindDevice(input.device.type, input.device.specifier);
        if (IsConfiguredDevice(device) && input.device.type != DeviceType::DV2D && GetDeviceSettingsRecord(device))
            cameras.push_back(device);
    }
    return cameras;
}

/// The place of each camera in the joined image.
class Tiles {
public:
    explicit Tiles(const DV2DSettings& settings)
        : m_width(settings.image.sensorWidth), m_height(settings.image.sensorHeight),
          m_pixelSize(settings.image.bytesPerPixel)
    {
        int left = 0;
        for (const int device : CamerasOf(settings)) {
            const int width = GetDeviceSettingsRecord(device)->width;
            m_tiles.push_back({device, left, std::min(width, m_width - left)});
            left += m_tiles.back().width;
        }
    }

    struct Tile {
        int device;
        int left;
        int width;
    };
    const std::vector<Tile>& All() const { return m_tiles; }

    /// False when the camera has no image of that kind.
    bool Copy(const Tile& tile, std::span<std::byte> target) const
    {
        bool isCopied = false;
        const ThermoViewSettings& camera = *GetDeviceSettingsRecord(tile.device);
        camera.frameBuffer->Read([&](const ThermalFrame& frame) {
            const std::size_t rowSize = std::size_t(frame.width) * m_pixelSize;
            if (frame.pixels.empty() || frame.pixels.size() != rowSize * frame.height)
                return;
            const int rows = std::min(frame.height, m_height);
            const std::size_t copied = std::size_t(std::min(frame.width, tile.width)) * m_pixelSize;
            for (int row = 0; row < rows; ++row)
                std::memcpy(&target[OffsetOf(tile.left, row)], &frame.pixels[row * rowSize], copied);
            // Below a lower image is none.
            Fill(tile, rows, static_cast<std::int16_t>(InvalidTenths), std::numeric_limits<float>::quiet_NaN(), target);
            isCopied = true;
        });
        return isCopied;
    }

    void Blank(const Tile& tile, std::span<std::byte> target) const
    {
        Fill(tile, 0, std::numeric_limits<std::int16_t>::max(), NoTemperature, target);
    }

private:
    void Fill(const Tile& tile, int firstRow, std::int16_t tenths, float degrees, std::span<std::byte> target) const
    {
        for (int row = firstRow; row < m_height; ++row) {
            for (int column = tile.left; column < tile.left + tile.width; ++column) {
                std::byte* const pixel = &target[OffsetOf(column, row)];
                if (m_pixelSize == sizeof(tenths))
                    std::memcpy(pixel, &tenths, sizeof(tenths));
                else
                    std::memcpy(pixel, &degrees, sizeof(degrees));
            }
        }
    }

    std::size_t OffsetOf(int column, int row) const { return (std::size_t(row) * m_width + column) * m_pixelSize; }

    const int m_width;
    const int m_height;
    const int m_pixelSize;
    std::vector<Tile> m_tiles;
};

class MeasuredCameras final : public CombinedFrames {
public:
    MeasuredCameras(int device, const DV2DSettings& settings) : m_device(device), m_tiles(settings) {}

    DeviceStatus Take(std::span<std::byte> frame) override
    {
        for (const Tiles::Tile& tile : m_tiles.All()) {
            const InputState state = StateOfInput(tile.device, m_device);
            if (state == InputState::Waiting)
                return DEV_STATUS_BUSY;
            if (state == InputState::NotMeasured)
                return DEV_STATUS_ERROR;
        }
        m_hasGaps = false;
        for (const Tiles::Tile& tile : m_tiles.All()) {
            if (StateOfInput(tile.device, m_device) == InputState::Delivered && m_tiles.Copy(tile, frame))
                continue;
            m_tiles.Blank(tile, frame);
            m_hasGaps = true;
        }
        return DEV_STATUS_DONE;
    }

    bool HasGaps() const override { return m_hasGaps; }

private:
    const int m_device;
    const Tiles m_tiles;
    bool m_hasGaps = false;
};

class ShownCameras final : public FrameSource {
public:
    ShownCameras() = default;
    ShownCameras(const ShownCameras&) = delete;
    ShownCameras& operator=(const ShownCameras&) = delete;
    ~ShownCameras() override
    {
        for (const int device : m_connected)
            SendDeviceCommand(DEV_CMD_IR_DISCONNECT, device);
    }

    /// Only then the size of their images is certain.
    bool Connect(DV2DSettings& settings)
    {
        for (const int device : CamerasOf(settings)) {
            if (SendDeviceCommand(DEV_CMD_IR_CONNECT, device) != DEV_STATUS_CONTINUE)
                return false;
            m_connected.push_back(device);
            SendDeviceCommand(DEV_CMD_IR_SET_PARAMETERS, device);
        }
        if (!JoinImageFormats(settings))
            return false;
        m_tiles.emplace(settings);
        return true;
    }

    void Request() override { m_missing = m_connected; }

    DeviceStatus Take(std::span<std::byte> frame) override
    {
        while (!m_missing.empty()) {
            const DeviceStatus status = SendDeviceCommand(DEV_CMD_IR_GET_FRAME, m_missing.back());
            if (status != DEV_STATUS_DONE)
                return status;
            m_missing.pop_back();
        }
        for (const Tiles::Tile& tile : m_tiles->All()) {
            if (!m_tiles->Copy(tile, frame))
                m_tiles->Blank(tile, frame);
        }
        return DEV_STATUS_DONE;
    }

private:
    std::optional<Tiles> m_tiles;
    std::vector<int> m_connected;
    std::vector<int> m_missing; ///< their images, of this round
};

} // namespace

bool JoinImageFormats(DV2DSettings& settings)
{
    ThermoViewSettings& image = settings.image;
    std::optional<ChannelRange> first;
    int width = 0;
    int height = 0;
    for (const int device : CamerasOf(settings)) {
        ChannelRange range;
        GetChannelRangeDefaults(device, range);
        if (!first)
            first = range;
        else if (range.bytesPerValue != first->bytesPerValue || range.valueEncoding != first->valueEncoding)
            return false;
        width += range.width;
        height = std::max(height, range.height);
    }
    // The cameras have turned their raw values into temperatures: tenths or floats.
    const auto encoding = first ? static_cast<PixelFormat>(first->valueEncoding) : PixelFormat::Thousandths;
    const bool isFloat = encoding == PixelFormat::Celsius || encoding == PixelFormat::Kelvin;
    if (!first || first->bytesPerValue != static_cast<int>(isFloat ? sizeof(float) : sizeof(std::int16_t)))
        return false;
    image.bytesPerPixel = first->bytesPerValue;
    image.pixelFormat = isFloat ? PixelFormat::Celsius : PixelFormat::Tenths;
    ResizeImage(image, width, height);
    image.rangeMin = static_cast<float>(first->lowerLimit);
    image.rangeMax = static_cast<float>(first->upperLimit);
    image.calibrationBase = image.rangeMin;
    constexpr int Steps = ThermalCalibration::TableSize;
    image.calibrationStep = static_cast<float>((first->upperLimit - first->lowerLimit + Steps - 1) / Steps);
    for (int entry = 0; entry < Steps; ++entry) {
        const int value = first->lowerLimit + entry * static_cast<int>(image.calibrationStep);
        image.calibrationTable[entry] = static_cast<std::uint16_t>(value);
    }
    return image.FrameSize() > 0;
}

std::unique_ptr<FrameSource> MeasureCameras(int device, const DV2DSettings& settings)
{
    return std::make_unique<MeasuredCameras>(device, settings);
}

std::unique_ptr<FrameSource> ShowCameras(DV2DSettings& settings)
{
    for (const int device : CamerasOf(settings)) {
        if (!CheckDeviceCommunication(device, TestReport::OnFailure))
            return nullptr;
    }
    auto cameras = std::make_unique<ShownCameras>();
    return cameras->Connect(settings) ? std::move(cameras) : nullptr;
}
