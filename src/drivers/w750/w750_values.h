#pragma once

#include "drivers/w750/w750_settings.h"
#include "engine/devices/table/scan_record.h"

/// How a QORN controller marks a value that it does not have.
ValueStatus W750StatusOfValue(float value);
/// Two registers, the low word first.
float DecodeW750Float(QByteArrayView registers);
QByteArray EncodeW750Float(float value);

/// Turns what a device sends into the values of a scan record. The areas may be shorter than announced; what is missing
/// has no value.
class W750Conversion {
public:
    /// `scalings` are by channel of the record.
    W750Conversion(W750DeviceInfo& settings, const std::vector<W750Scaling>& scalings, ScanRecord record)
        : m_settings(settings), m_scalings(scalings), m_record(record)
    {
    }

    // The areas of a QORN controller.
    void TakeAnalogArea(QByteArrayView data);
    void TakeDigitalInputs(QByteArrayView data);
    void TakeCounterArea(QByteArrayView data);
    /// The values of all power modules come in two halves.
    void TakePowerArea(QByteArrayView data, int half);
    void TakeMathArea(QByteArrayView data);
    void TakeMarkers(QByteArrayView data);

    /// The input process image, but for the power modules.
    void TakeProcessImage(QByteArrayView image);
    /// Of the process image, what a power module shows at present: one quantity of all phases, which is noted in its
    /// `state`, or for the larger modules four quantities of one phase.
    void TakePowerMeter(QByteArrayView image, WPCInfo& clamp, int phase, int half);

private:
    void TakeModule(const W750ModuleInfo& module, QByteArrayView image, int position);
    void TakeAnalogInput(const W750ModuleInfo& module, int channel, int raw);
    void TakeCounter(const W750ModuleInfo& module, QByteArrayView data);
    void TakeVibration(const W750ModuleInfo& module, QByteArrayView data);
    void TakeSmallPowerMeter(const W750ModuleInfo& module, QByteArrayView data, WPCInfo& clamp);
    void TakeLargePowerMeter(const W750ModuleInfo& module, QByteArrayView data, int phase, int half);

    void Set(int channel, ValueStatus status, double value) const;
    void SetScaled(int channel, ValueStatus status, double value) const;
    void SetEnergy(int channel, double raw, double factor) const;

    W750DeviceInfo& m_settings;
    const std::vector<W750Scaling>& m_scalings;
    const ScanRecord m_record;
};
