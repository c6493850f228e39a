#pragma once

#include "drivers/kit/driver_call.h"

#include <memory>
#include <optional>
#include <vector>

class GapDownloader;
struct GapRules;

/// A driver's status, or `NotHandled`, which leaves the default work to the sender.
using DriverAnswer = std::optional<DeviceStatus>;
inline constexpr DriverAnswer NotHandled = std::nullopt;

/// Base of the drivers: it claims their types and turns the common commands into calls. One object serves all devices
/// of its types and is called on the sender's thread; what belongs to one device lies in that device's record.
class Driver {
public:
    Driver(QString name, std::vector<DeviceType> types);
    Driver(const Driver&) = delete;
    Driver& operator=(const Driver&) = delete;
    virtual ~Driver();

    const QString& Name() const { return m_name; }
    /// The driver's entry.
    void Process(DeviceCommandBlock& block);

protected:
    // Settings. GUI thread; see `DriverWithSettings`.
    virtual DriverAnswer SetDefaults(const DriverCall&) { return NotHandled; }
    virtual DriverAnswer FreeDeviceData(const DriverCall&) { return NotHandled; }
    virtual DriverAnswer ReadLocalConfig(const DriverCall&) { return NotHandled; }
    virtual DriverAnswer WriteLocalConfig(const DriverCall&) { return NotHandled; }
    virtual DriverAnswer CopySettings(const DriverCall&, DeviceInterfaceData& /*target*/) { return NotHandled; }
    virtual DriverAnswer GetChannelNames(const DriverCall&) { return NotHandled; }

    // The connection. Unhandled, the device layer uses the port of the device's interface.
    /// With a `parameter`, it must not wait: `DEV_STATUS_BUSY` while it is still connecting.
    virtual DriverAnswer Open(const DriverCall&) { return NotHandled; }
    /// It may wait. When a `SteppedPoll` has to reconnect, the kit calls it on a thread of its own.
    virtual DriverAnswer Login(const DriverCall&) { return NotHandled; }
    virtual DriverAnswer Close(const DriverCall&) { return NotHandled; }
    virtual DriverAnswer TestDevice(const DriverCall&) { return NotHandled; }

    // A measurement.
    virtual DriverAnswer GetDeviceInfo(const DriverCall&) { return NotHandled; }
    virtual DriverAnswer PrepareMeasurement(const DriverCall&) { return NotHandled; }
    /// Measurement thread. It must not wait: see `SteppedPoll`.
    virtual DriverAnswer GetData(const DriverCall&) { return NotHandled; }
    virtual DriverAnswer KeepAlive(const DriverCall&) { return NotHandled; }
    virtual DriverAnswer EndMeasurement(const DriverCall&) { return NotHandled; }

    // Inputs and outputs; see io_points.h and output_driver.h.
    virtual DriverAnswer ListDigitalInputs(const DriverCall&) { return NotHandled; }
    virtual DriverAnswer ReadDigitalInputs(const DriverCall&) { return NotHandled; }
    virtual DriverAnswer ListDigitalOutputs(const DriverCall&) { return NotHandled; }
    virtual DriverAnswer SwitchDigitalOutputs(const DriverCall&) { return NotHandled; }
    virtual DriverAnswer ListAnalogOutputs(const DriverCall&) { return NotHandled; }
    virtual DriverAnswer WriteOutputValue(const DriverCall&) { return NotHandled; }
    virtual DriverAnswer WriteOutputs(const DriverCall&) { return NotHandled; }

    /// Every other command for a device. Unhandled, a dialog that is entered for it follows (driver_dialogs.h).
    virtual DriverAnswer OtherCommand(const DriverCall&) { return NotHandled; }
    /// The commands that address a device type instead of a device.
    virtual DriverAnswer TypeCommand(DeviceCommandBlock&) { return NotHandled; }

    /// In the constructor of a driver that fills gaps. It then only has to queue them: the download list, the end of
    /// a measurement and the shutdown are taken care of.
    void EnableGapDownloads(GapRules rules);
    GapDownloader& Gaps() const { return *m_gaps; }

private:
    DriverAnswer Dispatch(DeviceCommandBlock& block);
    DriverAnswer DispatchToDevice(const DriverCall& call);
    void StopBackgroundWork(const DriverCall& call);
    DriverAnswer LogInNowOrLater(const DriverCall& call);

    QString m_name;
    std::vector<DeviceType> m_types;
    std::unique_ptr<GapDownloader> m_gaps;
    std::atomic<bool> m_hasLogin = false;
};

/// The registry keeps the driver. Returns its index.
int RegisterDriver(std::shared_ptr<Driver> driver);
