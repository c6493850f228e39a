#pragma once

#include "drivers/kit/stepped_poll.h"
#include "drivers/tr7/tr7_logger.h"

#include <array>

/// Asks for the measured values and then, on a connection of its own, for the battery's voltage. Without an answer to
/// the second the last voltage stands in. After an interruption or a suspension, and once a minute, it first asks what
/// the channels measure.
class TR7Poll : public SteppedPoll {
public:
    explicit TR7Poll(const TR7DeviceInfo& settings);

    DeviceStatus GetData(const DriverCall& call);
    void NoteConnectionLost() { m_connectionLost = true; }

private:
    static constexpr int MeasuredChannels = 2;

    Request MakeRequest(const DriverCall& call, int number) override;
    Reply TakeReply(const DriverCall& call, int number, QByteArrayView received, ScanRecord record) override;
    double Pause(const DriverCall& call) override;

    Reply TakeInformation(const DriverCall& call, QByteArrayView data);
    void StoreRest(const DriverCall& call, ScanRecord record) const;
    void DeliverWithFormerBattery(const DriverCall& call);
    void QueueGap(const DriverCall& call);

    const TR7DeviceInfo m_settings;
    QByteArray m_request;
    TR7Command m_command = TR7Command::Values;
    bool m_answered = false; ///< The last request.
    /// Of this poll.
    std::optional<std::array<DeviceScanValue, MeasuredChannels>> m_values;
    std::optional<float> m_battery;
    bool m_connectionLost = false;
    bool m_isSetupKnown = true;
    double m_nextSetupCheck = 0;
    double m_lastGoodPoll;
};
