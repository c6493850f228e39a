#pragma once

#include "drivers/kit/ui/device_dialog.h"
#include "drivers/w750/w750_settings.h"

class W750ListCtrl;

/// The settings of a coupler or controller, and its row of modules. GUI thread.
class DialogW750Device : public DeviceDialog {
public:
    enum : int {
        IdActive = 2704,
        IdSpecifier = 2706,
        IdComment = 2720,
        IdReset = 3975,
        IdModules = 4049,
        IdCoupler = 3193,
        IdInsert = 3995,
        IdDelete = 3279,
        IdMarkerCount = 3219,
        IdOutputMarkers = 3549,
        IdReadMode = 3183,
        IdScalings = 4287,
        IdQorn = 4406,
        IdHelp = 57670,
        IdDetect = 3590,
    };

    explicit DialogW750Device(int deviceIndex);

    /// After OK, for the audit trail.
    const QStringList& Changes() const { return m_changes; }

protected:
    void StoreSettings() override;
    MovedRows FindMovedRows() const override;
    void OnCancel() override;

private:
    void AddCommonSettings(Form form);
    void AddModules(Form form);
    void AddControllerOptions(Form form);

    void ShowCoupler();
    void InsertModules();
    void Detect();
    void TakeDetected(W750DeviceInfo& found);
    void TakeModules(W750DeviceInfo& found);
    void EditOutputMarkers();
    void EditScalings();
    void EditQornSettings();
    void ResetController();

    W750DeviceInfo m_settings;
    QString m_serial;
    QStringList m_changes;
    bool m_savedMeanwhile = false; ///< A new password, with all that is in the device's record.
    W750ListCtrl* m_modules = nullptr;
};

void RegisterW750Dialogs();
