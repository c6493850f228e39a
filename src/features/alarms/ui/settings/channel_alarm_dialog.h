#pragma once

#include "engine/project/model/channels/channel_settings.h"
#include "features/alarms/alarm_editing.h"
#include "features/alarms/ui/settings/alarm_controls.h"
#include "toolkit/dialogs/x_dialog.h"

class FormTable;

/// All alarm levels of one channel. It edits copies, which the caller takes after OK.
class ChannelAlarmDialog : public XDialog {
public:
    static constexpr int IdCommonOptions = 2938;
    static constexpr std::array IdOn{2757, 2758, 2760, 2762, 2765, 2768, 2771, 2774, 2777};
    static constexpr LevelIds IdColour{3266, 3267, 3268, 3269, 3247, 3248, 3249, 3250, 3251, 3252, 3253};
    static constexpr LevelIds IdReduction{3617, 3618, 3620, 3622, 3459, 3460, 3461, 3462, 3463, 3464, 3465};
    static constexpr LevelIds IdAutoFile{3627, 3628, 3630, 3633, 3105, 3106, 3107, 3108, 3109, 3110, 3111};
    static constexpr StandardLevelIds IdGraph{3629, 3631, 3640, 3641, 3642, 3643, 3644, 3645};
    static constexpr LevelIds IdPriority{4333, 4340, 4341, 4342, 3170, 3171, 3172, 3173, 3174, 3175, 3176};
    static constexpr LevelIds IdEventDelay{4098, 4099, 4100, 4101, 3125, 3126, 3127, 3128, 3129, 3130, 3131};
    static constexpr StandardLevelIds IdHysteresis{3543, 3545, 3547, 3549, 3550, 3552, 3556, 3557};
    static constexpr LevelIds IdLogging{3270, 3271, 3272, 3273, 3160, 3161, 3162, 3163, 3164, 3165, 3166};
    static constexpr LevelIds IdActions{3285, 3286, 3287, 3288, 3115, 3116, 3117, 3118, 3119, 3120, 3121};
    static constexpr StandardLevelIds IdSetDevice{3274, 3275, 3276, 3277, 3311, 3312, 3313, 3314};
    static constexpr LevelIds IdOptions{3387, 3410, 3411, 3412, 3413, 3414, 3415, 3416, 3417, 3418, 4400};

    ChannelAlarmDialog(const CProject& project, const ChannelSettings& channel, bool readOnly);

    AlarmLevels levels;
    std::array<AlarmAnalogOutput, OutputsPerChannel> alarmAnalogOutputs;

protected:
    bool OnValidate() override;

private:
    /// The controls that are read only for a level that is on, and those that change together.
    struct Row {
        XEdit* value = nullptr;
        XEdit* delay = nullptr;
        XEdit* hysteresis = nullptr;
        XComboBox* priority = nullptr;
    };

    void AddRow(FormTable& table, int level);
    Condition AddSwitch(FormTable& table, int level);
    void AddLimit(FormTable& table, int level, const Condition& on);
    void AddPriority(Form cell, int level, const Condition& on);
    void AddDelay(Form cell, int level, const Condition& on);
    void OnPriorityChosen(int level);
    bool ReadLimit(int level);
    bool ReadDelay(int level);

    const CProject& m_project;
    bool m_readOnly;
    std::array<Row, AlarmLevelCount> m_rows;
};
