#pragma once

#include "drivers/kit/device_channels.h"
#include "drivers/kit/driver_with_settings.h"
#include "drivers/kit/thermal/camera_session.h"
#include "drivers/kit/thermal/camera_settings.h"
#include "engine/devices/table/scan_record.h"

#include <map>

/// What all cameras share: their zones are their channels, they show live images, and projects record those. Derive
/// from `CameraDriver`, below.
class CameraFunctions {
protected:
    ~CameraFunctions() = default;

    /// Begins images from the opened device, for a measurement or a window. It may set the image's size and encoding in
    /// `settings`. Null when the camera cannot be used.
    virtual std::unique_ptr<FrameSource> OpenSource(const DriverCall& call, CameraSettings& settings) = 0;
    /// In the order of the scan record; by default the measuring zones.
    virtual std::vector<DeviceChannelInfo> ChannelsOf(const CameraSettings& settings) const;
    /// Puts the values of an image into the scan record; by default those of the zones.
    virtual void WriteValues(CameraSession& session, ScanRecord record) const;
    /// Whether images recorded with one of them can be continued with the other.
    virtual bool HasSameImages(const CameraSettings& settings, const CameraSettings& other) const;

    virtual CameraSettings& CameraSettingsOf(const DriverState& own) const = 0;
    virtual std::unique_ptr<CameraSettings> ReadSettings(const QByteArray& lines) const = 0;

    /// The session of the measurement; null outside one.
    static CameraSession* SessionOf(const DriverState& own);

    DriverAnswer NameChannels(const DriverCall& call);
    DriverAnswer DescribeChannels(const DriverCall& call);
    DriverAnswer Prepare(const DriverCall& call);
    DriverAnswer Poll(const DriverCall& call);
    /// The commands of windows and recordings.
    DriverAnswer ServeImages(const DriverCall& call);
    void DropView(int device) { m_views.erase(device); }

private:
    DriverAnswer TakeOverZones(const DriverCall& call);

    DriverAnswer Connect(const DriverCall& call);
    DriverAnswer GetFrame(const DriverCall& call);
    DriverAnswer Disconnect(const DriverCall& call);

    DriverAnswer StartRecording(const DriverCall& call);
    DriverAnswer AnswerRange(const DriverCall& call);
    DriverAnswer CheckSettings(const DriverCall& call);

    /// A window that edits the zones of a camera. GUI thread.
    struct LiveView {
        std::unique_ptr<CameraSession> session; ///< none while a measurement has the camera
        bool isRequested = false;
        std::uint64_t lastFrame = 0;
    };
    std::map<int, LiveView> m_views;
};

/// Base of a camera's driver. `Record` holds its settings.
template <LocalSettings Record>
requires std::derived_from<Record, CameraSettings>
class CameraDriver : public DriverWithSettings<Record>, protected CameraFunctions {
public:
    CameraDriver(const QString& name, const std::vector<DeviceType>& types) : DriverWithSettings<Record>(name, types)
    {
        for (const DeviceType type : types)
            RegisterThermalSettingsReader(type, MakeSettings);
    }

protected:
    DriverAnswer FreeDeviceData(const DriverCall& call) override
    {
        DropView(call.index);
        // The program may end while a window still has the camera open.
        this->Close(call);
        return DriverWithSettings<Record>::FreeDeviceData(call);
    }
    DriverAnswer GetChannelNames(const DriverCall& call) override { return NameChannels(call); }
    DriverAnswer GetDeviceInfo(const DriverCall& call) override { return DescribeChannels(call); }
    DriverAnswer PrepareMeasurement(const DriverCall& call) override { return Prepare(call); }
    DriverAnswer GetData(const DriverCall& call) override { return Poll(call); }
    DriverAnswer EndMeasurement(const DriverCall& call) override { return CloseAndFreeScanRecords(call); }
    /// A driver with commands of its own passes the others on.
    DriverAnswer OtherCommand(const DriverCall& call) override { return ServeImages(call); }

    CameraSettings& CameraSettingsOf(const DriverState& own) const final { return this->SettingsOf(own); }
    std::unique_ptr<CameraSettings> ReadSettings(const QByteArray& lines) const final { return MakeSettings(lines); }

private:
    static std::unique_ptr<Record> MakeSettings(const QByteArray& lines)
    {
        auto settings = std::make_unique<Record>();
        LocalLinesReader reader(lines);
        settings->Read(reader);
        return settings;
    }
};
