#pragma once

#include "common/time/time_value.h"
#include "drivers/kit/stepped_poll.h"
#include "drivers/sms_receiver/sms_settings.h"

#include <QSet>

/// Lists the messages in the modem, takes the channels' values from them and deletes them. The time and the raw value
/// of each channel's last message outlive the program in a small file.
class SMSPoll : public SteppedPoll {
public:
    SMSPoll(const DriverCall& call, const SMSDeviceSettings& settings);

private:
    struct ChannelState {
        TimeValue lastTime = 0;    ///< Of the last message; 0: never.
        TimeValue lastUtcTime = 0; ///< Of the last message in this run.
        float rawValue = 0;
        bool hasRawValue = false; ///< Of this run.
        DeviceScanValue value;
    };

    Request MakeRequest(const DriverCall& call, int number) override;
    Reply TakeReply(const DriverCall& call, int number, QByteArrayView received, ScanRecord record) override;
    void ScanDone(const DriverCall& call) override;
    bool Recover(const DriverCall& call, std::stop_token stop) override;

    /// False when the list must be asked for again before the messages are deleted: noise on the line may have spoilt
    /// one. What is unreadable a second time is so in the modem.
    bool TakeMessages(QByteArrayView list);
    bool TakeMessage(const QByteArray& digits);
    void TakeValue(const SMSDRVChannelInfo& channel, ChannelState& state, const ChannelState& message);
    Reply Deliver(const DriverCall& call, ScanRecord record);
    void ReportSilentSenders(const DriverCall& call);
    void LoadStates();
    void SaveStates() const;

    const SMSDeviceSettings m_settings;
    const QString m_stateFile;
    std::vector<ChannelState> m_states;
    QSet<QByteArray> m_taken; ///< Messages that the modem has not deleted yet.
    QSet<QByteArray> m_doubted;
    QStringList m_silentSenders;
    bool m_hasNews = false;
    bool m_statesChanged = false;
};
