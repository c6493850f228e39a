#pragma once

#include "engine/project/model/channels/trend_channel_display.h"

#include <span>
#include <vector>

class CProject;
class QWidget;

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
