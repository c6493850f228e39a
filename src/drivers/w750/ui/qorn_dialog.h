#pragma once

#include "drivers/w750/qorn/qorn_commands.h"
#include "toolkit/dialogs/x_dialog.h"

/// What concerns the QORN program of a controller: its settings here, and commands to it. GUI thread.
class DialogW750QORN : public XDialog {
public:
    enum : int {
        IdPassword = 3370,
        IdChangePassword = 4370,
        IdAutoBackup = 4396,
        IdSampleRate = 3693,
        IdFileSize = 3666,
        IdLowDiskSpace = 3019,
        IdUpload = 4407,
        IdUploadServer = 4322,
        IdUploadPort = 3866,
        IdUploadUser = 3182,
        IdUploadPassword = 3369,
        IdUploadDirectory = 4291,
        IdStartBackup = 2971,
        IdStopBackup = 2974,
        IdFtpUser = 3183,
        IdFtpPassword = 3371,
        IdFtpPort = 3867,
        IdCommandFile = 3895,
        IdBrowse = 3965,
        IdSendFile = 2735,
        IdUseSetup = 3875,
        IdUseMath = 2695,
        IdSendProgram = 3804,
        IdInfo = 3698,
        IdTestUpload = 3011,
    };

    /// Edits a copy of the settings.
    DialogW750QORN(int deviceIndex, const W750DeviceInfo& settings, bool inUse);

    const W750DeviceInfo& Settings() const { return m_settings; }
    /// The password that the controller has by now, whatever becomes of the other settings.
    const QString& PasswordInForce() const { return m_passwordInForce; }

private:
    void AddBackup(Form form);
    void AddProgram(Form form);
    void AddOptions(Form form, bool inUse);

    void StartBackup();
    void StopBackup();
    void TestUpload();
    void ChangePassword();
    /// False when there is none, or the user does not go on.
    bool ShowControllerInformation(const UiText& okText = {});

    const int m_index;
    W750DeviceInfo m_settings;
    QString m_passwordInForce;
};
