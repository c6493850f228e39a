#pragma once

#include "engine/project/model/channels/channel_renumbering.h"
#include "engine/project/windows/live_settings.h"
#include "toolkit/dialogs/x_dialog.h"

class CProject;

/// One cell of a bar window. OK writes into `item`.
class BarGraphItemDialog : public XDialog {
public:
    static constexpr int IdChannel = 3018;
    static constexpr int IdHeader = 3019;
    static constexpr int IdNoUnit = 2757;
    static constexpr int IdNoAlarmLevels = 2758;
    static constexpr int IdFromZero = 2759;

    /// For a whole group of channels, `channelFixed` leaves only the header and the first two options.
    BarGraphItemDialog(const CProject& project, BarViewItemInfo& item, bool channelFixed = false);
};

/// The grid, fonts and colours of a bar window. OK writes into `settings`.
class BarGraphConfigDialog : public XDialog {
public:
    static constexpr int IdHeaderFont = 3607;
    static constexpr int IdValueFont = 3608;
    static constexpr int IdOneColor = 2672;
    static constexpr int IdChannelColors = 2675;
    static constexpr int IdColor = 2670;
    static constexpr int IdFromGroup = 3612;

    BarGraphConfigDialog(CProject& project, BarViewSettings& settings);

    /// Others may insert or remove channels while the dialog is open.
    void FollowChannels();

    /// The 0-based positions of the channels that were chosen by group; empty for none.
    std::vector<int> groupChannels;

private:
    BarViewSettings& m_settings;
    EditedChannels m_edited;
};

/// The grid that suits so many bars.
CellGrid ProposeBarGrid(int channels);
