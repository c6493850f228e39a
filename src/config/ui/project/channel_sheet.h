#pragma once

#include "common/geometry/color.h"

#include <span>
#include <vector>

class CProject;
class QWidget;

/// How a trend window shows one channel.
struct TrendChannelDisplayInfo {
    bool visible = true;
    double yMinimum = 0;
    double yMaximum = 0;
    int lineType = 0; ///< solid, dash, dot, dash-dot, dash-dot-dot
    Color color = 0;
    Color secondColor = 0; ///< the next shade after `color`

    bool operator==(const TrendChannelDisplayInfo&) const = default;
};

struct ChannelSheetId {
    enum : int {
        Channel = 101,
        YMaximum,
        YMinimum,
        Visible,
        Colour,
        FirstLineType
    };
};

/// The sheet "Channel parameters". `records` has one entry for each channel of the project, by position, and changes
/// only when the result is true. `shownChannels` are the numbers that the user may switch to. GUI thread.
bool OpenChannelSheet(QWidget* trendWindow, CProject& project, std::vector<TrendChannelDisplayInfo>& records,
                      std::span<const int> shownChannels, int channelNumber);
