#pragma once

#include "engine/project/model/settings/recording_settings.h"
#include "toolkit/dialogs/x_dialog.h"

/// Which scans are saved. It edits a copy, which the caller takes after OK.
class DRDialog : public XDialog {
public:
    enum : int {
        IdOff = 3031,
        IdNoSaving = 3027,
        IdControlled = 3029,
        IdIntervalSaving = 3034,
        IdInterval = 3035,
        IdIntervalUnit = 3033,
        IdMeans = 3915,
        IdAlarmSaving = 3619,
        IdAlarmChannels = 3621,
        IdFirstScan = 3916,
        IdPartial = 4264,
        IdPartialMode = 4265,
        IdPartialAmount = 3496,
        IdPartialUnit = 3021,
        IdImages = 4328,
        IdImageMode = 3183,
        IdImageChannels = 3515,
    };

    DRDialog(const DataReduction& settings, bool mayEdit);

    DataReduction reduction;

protected:
    bool OnValidate() override;

private:
    void AddIntervalSaving(Form form);
    void AddPartialSaving(Form form);
};
