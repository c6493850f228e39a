#pragma once

// The alarm states of a project's channels on its page of the status window bar. GUI thread.

#include "common/geometry/color.h"

#include <optional>
#include <vector>

class CProject;
struct Channel;

/// An item of the page that shows a channel.
struct StatusItemLink {
    enum class Kind {
        Led,
        Value, ///< shows the channel's value, and whether it is in alarm
        Other,
    };

    int itemId = 0;
    Kind kind = Kind::Other;
    int channelNumber = 0;
    int selector = -1; ///< an alarm level, a larger number for all levels, or negative for no alarm state
    // Of an LED.
    std::vector<int> channels = {};      ///< numbers, when it stands for several; the first is `channelNumber`
    std::optional<Color> idleColor = {}; ///< instead of the channel's
};

/// One project's page of the bar.
class StatusWindowPage {
public:
    virtual ~StatusWindowPage() = default;

    virtual std::vector<StatusItemLink> Links() = 0;
    virtual void SetItemColor(int itemId, Color color) = 0;
    virtual void RefreshItemValue(int itemId, const Channel& channel, std::optional<bool> inAlarm) = 0;
    /// For the sake of items that show no channel.
    virtual bool NeedsRedraw() = 0;
    virtual void Redraw() = 0;
};

/// What `StatusWindow::UpdateStatusWindowAlarms` does once it has found the page. Unacknowledged alarms blink.
void UpdateStatusWindowAlarms(CProject& project, StatusWindowPage& page);
