#pragma once

#include "engine/project/model/channels/channel_settings.h"
#include "toolkit/dialogs/x_dialog.h"

// The dialogs behind the buttons of one alarm level. Each changes its argument on OK only.

class CProject;

/// What happens when the level's alarm is raised or acknowledged.
class AlarmActionDialog : public XDialog {
public:
    enum : int {
        IdStop = 2974,
        IdOutput = 4249,
        IdDuration = 4250
    };

    AlarmActionDialog(const CProject& project, AlarmLevelSettings& level);
};

class DialogChannelAlarmOptions : public XDialog {
public:
    enum : int {
        IdStartAtLimit = 4112,
        IdStartAfterDelay = 3281,
        IdSyncAll = 4261,
        IdSyncValue = 4211,
        IdRetrigger = 4144,
        IdDelayAfterAck = 4143,
        IdAckDelay = 4141,
        IdHold = 4312,
        IdInfolink = 3895,
        IdBrowse = 3237,
        IdGroups = 3612,
        IdSimulate = 4124,
    };

    explicit DialogChannelAlarmOptions(AlarmLevelSettings& level);

private:
    void AddAlarmOptions(AlarmLevelSettings& level);
    void AddInfolink(QString& path);

    std::uint32_t m_groups;
};

/// The delay that an event on another channel starts.
class DialogAlarmDelay : public XDialog {
public:
    enum : int {
        IdUseEvent = 4143,
        IdChannel = 3018,
        IdInvert = 4429,
        IdDelay = 3496,
        IdSuspend = 4226,
        IdSeconds = 4141,
        IdEvent = 3202,
        IdRetrigger = 4144,
    };

    DialogAlarmDelay(const CProject& project, AlarmDelayInfo& delay);
};

/// The analog outputs that carry a channel's alarms.
class DialogChannelAlarmCommonOptions : public XDialog {
public:
    static constexpr int IdList = 4049;

    explicit DialogChannelAlarmCommonOptions(std::array<AlarmAnalogOutput, OutputsPerChannel>& outputs);
};

void SelectAlarmGroups(std::uint32_t& groups);
