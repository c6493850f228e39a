#pragma once

#include "engine/project/model/channels/channel_renumbering.h"
#include "engine/project/model/settings/consumption_settings.h"
#include "toolkit/dialogs/x_dialog.h"

class CProject;

/// Scale, unit and colour of a chart.
class DialogRAViewConfig : public XDialog {
public:
    enum Id {
        IdMinimum = 3019,
        IdUnit = 3021,
        IdColor = 3205,
        IdHorizontalLines = 3603,
        IdLines = 3689,
        IdMaximum = 4024,
        IdAutomatic = 4196,
        IdManual = 4197,
        IdDivisor = 4287,
    };

    /// OK writes into `display`.
    explicit DialogRAViewConfig(RADisplaySettings& display);
};

bool EditRADisplaySettings(RADisplaySettings& display);

/// What an analysis measures.
class DialogResourceAnalysisSettings : public XDialog {
public:
    enum Id {
        IdName = 2759,
        IdUnit = 3021,
        IdRange = 3496,
        IdChannels = 3515,
        IdTitle = 3726,
        IdDisplay = 3810,
        IdInterval = 4211,
    };

    DialogResourceAnalysisSettings(CProject& project, ResourceAnalysisInfo preset);

    ResourceAnalysisInfo analysis;

protected:
    bool OnValidate() override;

private:
    void FollowChannels();

    EditedChannels m_edited;
    QString m_interval;
    Field<XEdit> m_intervalEdit;
};

// The analysis and report dialogs share these.

inline constexpr int IdIgnoreCounters = 3770;
inline constexpr int IdCounterThreshold = 3260;

void AddCounterThreshold(Form form, CounterThreshold& threshold);
/// False, with nothing changed, when cancelled.
bool SelectSignedChannels(CProject& project, SignedChannels& channels);
