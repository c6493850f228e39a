#pragma once

#include "drivers/kit/ui/device_dialog.h"
#include "drivers/kit/ui/marked_list_ctrl.h"
#include "drivers/pwx700/pwx_settings.h"

/// The settings of a logger. GUI thread.
class DialogPWXDevice : public DeviceDialog {
public:
    enum : int {
        IdActive = 2704,
        IdSpecifier = 2706,
        IdComment = 2720,
        IdChannelList = 3017,
        IdChannelCount = 3515,
        IdUserName = 3182,
        IdPassword = 3369,
        IdAutoDetect = 2749,
        IdHelp = 57670,
    };

    explicit DialogPWXDevice(int deviceIndex);

protected:
    void StoreSettings() override;
    void PrepareTest() override;
    void OnCancel() override;

private:
    void AutoDetect();

    PWXConfig m_settings;
    PWXLogin::Texts m_login;
    const PWXLogin::Texts m_oldLogin;
    Field<XStatic> m_channelCount;
};

/// The logger's channels. A click on a heading sets that column in all marked rows.
class PWXReadListCtrl : public MarkedListCtrl {
public:
    enum Column : int {
        Device = MarkColumn + 1,
        LoggerName,
        ProgramName,
        Trigger
    };

    PWXReadListCtrl(const PWXConfig& settings, bool readOnly);

    void ReadInto(PWXConfig& settings);

protected:
    bool OnColumnClick(int column) override;

private:
    const bool m_readOnly;
};

/// Names the channels and chooses those that start the script.
class DialogPWXChannel : public XDialog {
public:
    enum : int {
        IdTabs = 4079,
        IdReadList = 4049,
        IdScript = 3223,
        IdBrowseScript = 4370,
    };

    /// Changes the settings on OK.
    DialogPWXChannel(PWXConfig& settings, bool readOnly);

protected:
    bool OnValidate() override;

private:
    PWXConfig& m_settings;
    QString m_script;
    PWXReadListCtrl* m_list;
};

void RegisterPWXDialogs();
