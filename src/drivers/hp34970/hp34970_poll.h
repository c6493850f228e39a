#pragma once

#include "drivers/hp34970/hp34970_settings.h"
#include "drivers/kit/stepped_poll.h"

/// A scan: all channels of the scan list in one reply, then each channel of the multifunction cards.
class HP34970Poll : public SteppedPoll {
public:
    HP34970Poll();

protected:
    Request MakeRequest(const DriverCall& call, int number) override;
    Reply TakeReply(const DriverCall& call, int number, QByteArrayView received, ScanRecord record) override;
    void Reconnected(const DriverCall& call) override;
    bool Recover(const DriverCall& call, std::stop_token stop) override;

private:
    struct Query {
        QByteArray command;
        QString input;
    };

    static std::vector<Query> QueriesOf(const HPDeviceSettings& settings);

    std::vector<Query> m_queries; ///< Of the multifunction cards.
    QByteArray m_request;
};
