#pragma once

#include "drivers/kit/thermal/camera_settings.h"
#include "drivers/kit/ui/device_dialog.h"

/// The frame of the settings dialogs of cameras. A dialog places the common parts, adds its own fields, and writes
/// those into the record in `StoreCamera`. GUI thread.
class CameraDialog : public DeviceDialog {
public:
    /// True when the user accepted it. It may open the window for the zones.
    bool Run();

    enum : int {
        IdActive = 2704,
        IdSpecifier = 2706,
        IdComment = 2720,
        IdZones = 4234,
        IdOptions = 2938,
    };

protected:
    /// `settings` is the device's own record.
    CameraDialog(const UiText& title, int deviceIndex, CameraSettings& settings);

    /// Active, specifier and comment.
    void AddCommonFields(Form form);
    /// At the end: "Zone and channel settings..." and "Options...".
    void AddCameraButtons();

    /// On OK, unless a measurement uses the device. The options of the image follow it.
    virtual void StoreCamera() {}
    /// On OK while a measurement reads the record.
    virtual void StoreWhileMeasured() {}
    /// Before the window for the zones. False, after telling the user why, when there is no image to draw them on.
    virtual bool PrepareZoneWindow() { return true; }

    void StoreSettings() final;

private:
    void OpenZoneWindow();

    CameraSettings& m_settings;
    ThermoViewSettings m_options; ///< the copy that "Options..." edits
};
