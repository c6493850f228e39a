#pragma once

#include "engine/project/model/channels/channel_renumbering.h"
#include "engine/project/model/settings/automation_settings.h"
#include "toolkit/dialogs/x_dialog.h"

class CProject;

/// What a statistic shows and, for automatic printouts, of which time and how it is printed.
class DialogStatisticOptions : public XDialog {
public:
    enum class Mode {
        Window,
        ScheduledPrint,
        FilePrint, ///< at the end of an automatic file or of the measurement
        ButtonAction
    };

    enum Id {
        IdDecimals = 3646,
        IdMean = 3915,
        IdBrowseLayout = 3965,
        IdLastPeriod = 4003,
        IdAllChannels = 4122,
        IdSelectedChannels = 4123,
        IdMinimum = 4124,
        IdMaximum = 4125,
        IdDeviation = 4126,
        IdSinceTrigger = 4127,
        IdPeriodUnit = 4128,
        IdPeriodCount = 4129,
        IdChannelList = 4130,
        IdMkt = 4131,
        IdLayout = 4133,
        IdPrinter = 4256,
    };

    DialogStatisticOptions(CProject& project, Mode mode, StatisticPrintOptions preset);

    /// The user's choice, once the dialog has ended with OK.
    StatisticPrintOptions options;

protected:
    bool OnValidate() override;

private:
    void AddChannels(CProject& project);
    void AddStatistics();
    void AddTimeRange(Mode mode);
    void AddLayout();
    void AddPrinter(const CProject& project);
    void FollowChannels();

    EditedChannels m_edited;
    int m_channelChoice;
    XComboBox* m_printer = nullptr;
};
