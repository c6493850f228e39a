#pragma once

#include "engine/hooks/settings_dialogs.h"
#include "engine/project/model/settings/project_settings.h"
#include "toolkit/dialogs/x_property_sheet.h"

class DialogUserCurves;

/// The print layout that each kind of window starts from.
class PDLayoutDialog : public XPropertyPage {
public:
    static constexpr int IdList = 101;

    explicit PDLayoutDialog(std::array<QString, PrintLayoutSlotCount>& layouts);
};

/// Which reference measurement supplies the offsets.
class DialogPDZM : public XPropertyPage {
public:
    static constexpr int IdList = 111;
    static constexpr int IdActive = 112;

    DialogPDZM(ZeroMeasurementSettings& settings, bool editable);
};

/// It edits a copy of the settings, from which the caller takes after OK.
class ProjectDefaultSheet : public XPropertySheet {
public:
    explicit ProjectDefaultSheet(const SettingsAccess& access);

    ProjectSettings settings;
    const DialogUserCurves* curvesPage = nullptr;
};
