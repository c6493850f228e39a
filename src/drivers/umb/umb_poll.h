#pragma once

#include "drivers/kit/stepped_poll.h"
#include "drivers/umb/umb_settings.h"

/// Fetches the picked channels, up to twenty with a request.
class UMBPoll : public SteppedPoll {
public:
    explicit UMBPoll(const UMBDeviceSettings& settings);

private:
    struct RequestedChannel {
        int number = 0;
        int place = 0; ///< In the scan record.
    };

    Request MakeRequest(const DriverCall& call, int number) override;
    Reply TakeReply(const DriverCall& call, int number, QByteArrayView received, ScanRecord record) override;

    const int m_deviceClass;
    std::vector<std::vector<RequestedChannel>> m_requests;
    QByteArray m_frame;
};
