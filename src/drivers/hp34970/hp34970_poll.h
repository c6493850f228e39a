#pragma once

#include "drivers/hp34970/hp34970_settings.h"
#include "drivers/kit/stepped_poll.h"

class CardSetup;

/// A scan: all channels of the scan list in one reply, then each channel of the multifunction cards.
class HP34970Poll : public SteppedPoll {
public:
    HP34970Poll();

    /// The program has set the instrument up again, while no poll was under way.
    void ForgetConfiguration() { m_configuration.clear(); }

protected:
    Request MakeRequest(const DriverCall& call, int number) override;
    Reply TakeReply(const DriverCall& call, int number, QByteArrayView received, ScanRecord record) override;
    void Reconnected(const DriverCall& call) override;
    bool Recover(const DriverCall& call, std::stop_token stop) override;
    SetupAnswer AskForSetup(const DriverCall& call, int question) override;

private:
    struct Query {
        QByteArray command;
        QString input;
    };

    static std::vector<Query> QueriesOf(const HPDeviceSettings& settings);
    /// Nothing without an answer.
    std::optional<bool> KeepsConfiguration(const HPDeviceSettings& settings, CardSetup& setup);

    std::vector<Query> m_queries; ///< Of the multifunction cards.
    /// How the scanned channels measure, as the instrument has told it first.
    QByteArrayList m_configuration;
};
