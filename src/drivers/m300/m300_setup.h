#pragma once

// Setting the instrument up, and what it then measures. These wait.

#include "drivers/cards/card_setup.h"
#include "drivers/kit/driver_call.h"
#include "drivers/m300/m300_settings.h"

/// Talks over the device's VXI-11 link.
class M300Setup : public CardSetup {
public:
    using CardSetup::CardSetup;

    void Send(const QByteArray& command) override;
    std::optional<QByteArray> ReadLine(int longest = 200) override;

    /// False when the instrument did not take it.
    bool Write(const QByteArray& message);

private:
    bool Await();
};

/// Resets the instrument and sets up all channels and the scan. False when it does not confirm them. It may wait for
/// half a minute.
bool InitM300(M300Setup& setup, const M300SetupInfo& settings);
/// One form of a reading, and the front panel locked.
void StartM300Scans(M300Setup& setup);

/// The card type in each slot; nothing for those that are not told.
std::vector<std::optional<int>> ReadM300Cards(M300Setup& setup);

/// The answer to `DEV_CMD_GET_DEVICE_INFO`: checks the cards, sets the instrument up and makes a trial scan, which
/// tells the units and how long a scan takes.
DeviceStatus M300GetDeviceInfo(const DriverCall& call, M300SetupInfo& settings);

/// Of a reply with all readings.
int LongestM300Reply(int channels);
