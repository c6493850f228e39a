#pragma once

#include "engine/project/model/settings/alarm_action.h"
#include "toolkit/dialogs/x_dialog.h"

// One editor for each type of alarm action. Each changes its argument on OK only.

class DialogEmail : public XDialog {
public:
    enum : int {
        IdRecipient1 = 2752,
        IdRecipient2 = 2755,
        IdSubject = 3859,
        IdMessage = 3519,
        IdAtAlarmEnd = 2735
    };

    explicit DialogEmail(AlarmActionInfo& action);

protected:
    void OnOK() override;

private:
    std::array<XEdit*, 2> m_recipients{};
};

class SMSDialog : public XDialog {
public:
    static constexpr std::array<int, SmsNumberCount> IdNumber{3517, 3521, 3522, 3523, 3524};
    static constexpr int IdMessage = 3519;

    explicit SMSDialog(AlarmActionInfo& action);
};

class DialogAlarmScript : public XDialog {
public:
    enum : int {
        IdFile = 3895,
        IdBrowse = 3965,
        IdAtStart = 2971,
        IdAtEnd = 2973
    };

    explicit DialogAlarmScript(AlarmActionInfo& action);
};

class DialogAlarmIRImage : public XDialog {
public:
    enum : int {
        IdMaximum = 4278,
        IdMinimum = 4280,
        IdDevice = 3214,
        IdLastImage = 4003,
        IdFirstAndLast = 3916,
        IdFirstX = 2875,
        IdFirstY = 2876,
        IdSecondX = 2878,
        IdSecondY = 2879,
    };

    /// There must be at least one camera.
    DialogAlarmIRImage(AlarmActionInfo& action, const QStringList& cameras);

private:
    AlarmImageParameters m_parameters{
        .firstX = 20, .firstY = 20, .secondX = 500, .secondY = 20, .maximumTemperature = 100, .deviceName = {}};
};

class AlarmOutputDialog : public XDialog {
public:
    enum : int {
        IdOutput = 3518,
        IdBehaviour = 3586,
        IdLength = 3587
    };

    explicit AlarmOutputDialog(const QStringList& outputs);

    int outputIndex = 0;
    OutputBehaviour behaviour = OutputBehaviour::FollowAlarm;
    int seconds = 0;
};
