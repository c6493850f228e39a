#pragma once

// The registers of a particle counter, which keeps a queue of timed samples. The functions wait for the instrument; the
// device is open.

#include "common/time/time_value.h"
#include "drivers/modbus/modbus_exchange.h"
#include "drivers/pms/pms_settings.h"
#include "engine/project/model/channels/channel_value.h"

#include <stop_token>
#include <vector>

struct DriverCall;

/// The numbers of coils count from 1.
enum class PMSCoil : int {
    Run = 1,
    Release = 2, ///< Off: drops the oldest sample.
    Clear = 3,   ///< On: drops them all.
    Prepare = 8,
};

/// Reads the oldest sample of the queue.
ModbusExchange MakePMSSampleRequest(ModbusFraming framing, int instrumentChannels);

/// One sample, in the instrument's registers.
class PMSSample {
public:
    explicit PMSSample(QByteArrayView registers) : m_registers(registers) {}

    static int RegisterCount(int instrumentChannels);

    /// Samples in the queue, with this one.
    int Queued() const;
    /// The instrument counts the seconds of its local time from 1970.
    TimeValue Time() const;
    bool IsMeasuring() const;
    /// A value for each channel. Flow, volume and counts get `status`; what the instrument doesn't count has no value.
    std::vector<ScanChannelInfo> Cells(int particleChannels, ValueStatus status) const;

private:
    int Word(int number) const;
    std::uint32_t DoubleWord(int number) const;

    QByteArrayView m_registers;
};

struct PMSIdentity {
    int channels = 0;
    QString text;
};

/// Nothing unless the instrument tells both, and a possible number of channels.
std::optional<PMSIdentity> ReadPMSIdentity(int index);
/// The oldest sample's registers.
std::optional<QByteArray> ReadPMSSample(int index, int instrumentChannels);
bool WritePMSCoil(int index, PMSCoil coil, bool on);
/// Gives the instrument its sample rate, and starts it if that is wanted. False when it doesn't answer; one that is
/// running may refuse a rate, and goes on with its own.
bool PreparePMSInstrument(int index, const PMSDeviceInfo& settings);
/// A `ClockSetter`.
bool SetPMSClock(const DriverCall& call, bool query, std::stop_token stop);
