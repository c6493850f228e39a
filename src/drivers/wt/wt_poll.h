#pragma once

#include "drivers/kit/stepped_poll.h"
#include "drivers/wt/tmc_link.h"
#include "drivers/wt/wt_models.h"

/// The numbers of items that a newer model sends, which follow from the channel table.
struct WTItemCounts {
    int normal = 0;
    int list = 0;
};
WTItemCounts CountWTItems(const DeviceInterfaceData& device, int valuesPerListItem);

/// The state of an open power meter, and its poll: the values, and then the harmonics.
class WTPoll : public SteppedPoll {
public:
    explicit WTPoll(WTTransport transport);

    std::unique_ptr<TmcLink> link; ///< Set while the device is open over messages.

protected:
    Request MakeRequest(const DriverCall& call, int number) override;
    Reply TakeReply(const DriverCall& call, int number, QByteArrayView received, ScanRecord record) override;
    void Reconnected(const DriverCall& call) override;
    bool Recover(const DriverCall& call, std::stop_token stop) override;
    SetupAnswer AskForSetup(const DriverCall& call, int question) override;

    void Transmit(const DriverCall& call, QByteArrayView bytes, int longestReply) override;
    QByteArrayView Collected(const DriverCall& call) override;
    int DiscardInput(const DriverCall& call) override;
    bool IsLinkUp(const DriverCall& call) override;

private:
    Reply TakeValues(const DriverCall& call, bool isList, QByteArrayView received, ScanRecord record) const;

    const WTTransport m_transport;
    QByteArray m_request;
    WTItemCounts m_counts;
    int m_valuesPerListItem = 1;
    // The bus delivers one message at a time.
    int m_gathered = 0;
    bool m_messageTaken = false;
};
