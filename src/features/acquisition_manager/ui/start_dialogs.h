#pragma once

#include "common/flags.h"
#include "engine/acquisition/manager/manager_windows.h"
#include "engine/project/model/project_flags.h"
#include "toolkit/dialogs/x_dialog.h"

/// "Start data acquisition...": names the project and its special settings, and asks which windows are to open.
class DASetupDialog : public XDialog {
public:
    static constexpr int IdText = 2757;
    static constexpr int IdTrend = 2758;
    static constexpr int IdLayout = 3601;
    static constexpr int IdThermal = 4324;
    static constexpr int IdProject = 2759;
    static constexpr int IdSpecialSettings = 3256;

    DASetupDialog(const CProject& project, StartWindows preset, StartWindows offered, QWidget* parent = nullptr);

    StartWindows windows;
};

/// "Alarm actions for test measurement".
class DialogTestDAQActions : public XDialog {
public:
    explicit DialogTestDAQActions(Flags<TestAction> available, QWidget* parent = nullptr);

    Flags<TestAction> actions;
};

/// Devices that stand in the way of a start. IdOk: start all the same.
class DeviceListDialog : public XDialog {
public:
    static constexpr int IdList = 4049;

protected:
    DeviceListDialog(const UiText& title, const UiText& message, const UiText& okCaption, const QStringList& devices);
};

class DialogDNRList : public DeviceListDialog {
public:
    DialogDNRList(const QStringList& devices, bool suspensionAllowed);
};

class DialogSuspendedList : public DeviceListDialog {
public:
    explicit DialogSuspendedList(const QStringList& devices);
};
