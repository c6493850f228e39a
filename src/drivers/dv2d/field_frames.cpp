#include "drivers/dv2d/field_frames.h"

#include "common/connector.h"
#include "common/log/log.h"
#include "common/time/clock.h"
#include "drivers/dv2d/dv2d_driver.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/scan_record.h"
#include "engine/hooks/plugin_device_hooks.h"
#include "engine/project/model/project.h"

#include <cmath>
#include <cstring>

namespace {

constexpr float NoValue = std::numeric_limits<float>::quiet_NaN();

bool IsFirstAfterPause(int device)
{
    return std::ranges::any_of(*TheEngine().RunningProjects(), [device](const auto& project) {
        return project->run.requests.Has(ScanRequest::MarkPauseEnd) &&
               std::ranges::find(project->scanDevices, device, &ScanDeviceEntry::deviceIndex) !=
                   project->scanDevices.end();
    });
}

class FieldFrames final : public CombinedFrames {
public:
    FieldFrames(int device, const DV2DSettings& settings) : m_device(device), m_settings(settings) { FindPoints(); }

    DeviceStatus Take(std::span<std::byte> frame) override
    {
        FieldOptions& options = m_settings;
        if (FieldOptions wanted = DV2DDriver::SettingsOf(GetDevice(m_device)).OptionsWhileMeasured();
            wanted != options) {
            options = std::move(wanted);
            FindPoints();
        }
        std::vector<float> values;
        values.reserve(m_points.size());
        for (const auto& [device, channel] : m_points) {
            const InputState state = StateOfInput(device, m_device);
            if (state == InputState::Waiting)
                return DEV_STATUS_BUSY;
            if (state == InputState::NotMeasured)
                return DEV_STATUS_ERROR;
            values.push_back(state == InputState::Delivered ? NewestValue(device, channel) : NoValue);
        }
        if (IsFirstAfterPause(m_device))
            m_averages = {};
        values = m_averages.Add(std::move(values), m_settings.averageValue);
        if (ComputeField(m_settings, std::move(values), false, m_field) == FieldResult::Failed ||
            std::span(m_field.pixels).size_bytes() != frame.size())
            return DEV_STATUS_ERROR;
        std::memcpy(frame.data(), m_field.pixels.data(), frame.size());
        return DEV_STATUS_DONE;
    }

    void Complete(ThermalFrame& frame) override
    {
        frame.isotherms = m_field.isolines;
        OrientIsolines(m_settings.image, frame.isotherms);
    }

    bool HasGaps() const override { return m_field.hasGaps; }

private:
    struct PointInput {
        int device;
        int channel;
    };

    void FindPoints()
    {
        m_points.clear();
        for (const DV2DInputDeviceInfo& input : m_settings.inputs) {
            const int device = FindDevice(input.device.type, input.device.specifier);
            const qsizetype channel =
                IsConfiguredDevice(device) ? GetDevice(device).channelNames.indexOf(input.channelName) : -1;
            m_points.push_back({device, static_cast<int>(channel)});
        }
    }

    static float NewestValue(int device, int channel)
    {
        DeviceInterfaceData& input = GetDevice(device);
        const ConstScanRecord record = GetScanRecord(input, input.scanCount - 1);
        const DeviceScanValue value = GetScanValue(record, channel);
        return value.status == ValueStatus::Valid ? value.value : NoValue;
    }

    const int m_device;
    DV2DSettings m_settings;
    std::vector<PointInput> m_points;
    PointAverages m_averages;
    FieldImage m_field;
};

/// Its last poll failed, and the next has lasted a whole interval. To wait for its time-out would cost others scans.
bool IsSilent(const DeviceInterfaceData& input, double interval)
{
    return input.errorStart != 0 && input.engineRunMark != PollState::Ready &&
           GetLocalTimeSeconds() - input.callStart >= interval;
}

} // namespace

float CombinedFrames::InvalidFrom(PixelFormat format)
{
    constexpr float HighestTenths = 3276;
    return format == PixelFormat::Celsius ? InvalidPixelLimit : HighestTenths;
}

FieldResult ComputeField(const DV2DSettings& settings, std::vector<float> values, bool isReplay, FieldImage& field)
{
    const ThermoViewSettings& image = settings.image;
    field.pixels.assign(std::size_t(image.sensorWidth) * image.sensorHeight, NoTemperature);
    field.isolines.clear();
    field.hasGaps = true;

    PointMatrix points{settings.matrixM, settings.matrixN, std::move(values)};
    std::vector<float> inputs = points.values;
    std::ranges::replace_if(
        inputs, [](float value) { return std::isnan(value); }, 0.0f);
    std::vector<float> replaced(std::size_t(points.columns) * points.rows);
    const std::array numbers = {image.deviceType, image.deviceSpecifier, points.columns, points.rows, int{isReplay}};
    switch (Connected<PluginDeviceHooks>().DLLF2D(numbers, inputs, replaced)) {
    case PluginField::NotHandled:
        break;
    case PluginField::Failed:
        return FieldResult::Failed;
    case PluginField::Skip:
        return FieldResult::Skipped;
    default:
        points.values = std::move(replaced);
    }
    if (!points.IsComplete()) {
        WriteTrace("FEM not enough data points");
        return FieldResult::Skipped;
    }
    field.hasGaps = !InterpolateField(points, image.sensorWidth, image.sensorHeight, field.pixels);
    field.isolines =
        TraceIsolines(points, image.sensorWidth, image.sensorHeight, {settings.isolineCount, settings.isolineDistance});
    return FieldResult::Computed;
}

std::vector<float> PointAverages::Add(std::vector<float> values, int scans)
{
    if (!m_scans.empty() && m_scans.front().size() != values.size())
        m_scans.clear();
    m_scans.push_back(std::move(values));
    while (std::ssize(m_scans) > std::max(scans, 1))
        m_scans.pop_front();

    std::vector<float> means = m_scans.back();
    for (std::size_t point = 0; point < means.size(); ++point) {
        double sum = 0;
        int count = 0;
        for (const std::vector<float>& scan : m_scans) {
            if (!std::isnan(scan[point])) {
                sum += scan[point];
                ++count;
            }
        }
        if (!std::isnan(means[point]))
            means[point] = static_cast<float>(sum / count);
    }
    return means;
}

std::unique_ptr<FrameSource> MeasureField(int device, const DV2DSettings& settings)
{
    return std::make_unique<FieldFrames>(device, settings);
}

InputState StateOfInput(int device, int field)
{
    if (!IsConfiguredDevice(device))
        return InputState::Missing;
    const DeviceInterfaceData& input = GetDevice(device);
    const PollState state = input.engineRunMark;
    if (state == PollState::Unused || input.suspendAtStart != SuspendMode::Running)
        return Connected<PluginDeviceHooks>().DLLAllowDNR(device) ? InputState::Missing : InputState::NotMeasured;
    // One that samples by itself does not do so for this scan. Projects take its newest values, too.
    if (state != PollState::Answered && input.autoRun.autoRunMode == AutoRunMode::Off)
        return IsSilent(input, GetDevice(field).sampleInterval) ? InputState::Missing : InputState::Waiting;
    const DeviceStatus status = input.lastStatus;
    const bool hasValues = status != DEV_STATUS_ERROR && status != DEV_STATUS_NOT_AVAILABLE &&
                           status != DEV_STATUS_PENDING && !TheEngine().channelsUnknown[device];
    return hasValues ? InputState::Delivered : InputState::Missing;
}
