#include "features/settings_sheet/ui/pages/pages.h"

#include "common/connector.h"
#include "common/log/service_message.h"
#include "common/numbers/number_text.h"
#include "drivers/kit/ui/interface_dialog.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/hooks/sms_sender.h"
#include "engine/settings/files/file_selection.h"
#include "features/alarms/sms/gsm_modem.h"
#include "features/alarms/trial_messages.h"
#include "features/settings_sheet/setting_texts.h"
#include "features/settings_sheet/ui/config_sheet.h"
#include "features/settings_sheet/ui/page_controls.h"
#include "features/settings_sheet/ui/texts.h"
#include "workbench/dialogs/dialog_helpers.h"
#include "workbench/dialogs/settings_controls.h"

namespace {

enum : int {
    IdSmsActive = 2704,
    IdSmsRetries = 3501,
    IdSmsWait = 3527,
    IdInterface = 2994,
    IdTestSms = 3516,
    IdEmailActive = 3520,
    IdHostName = 4179,
    IdSender = 4178,
    IdServer = 3860,
    IdPort = 3861,
    IdSsl = 4411,
    IdCertificate = 4412,
    IdBrowseCertificate = 4413,
    IdLogin = 3182,
    IdPassword = 3181,
    IdEmailRetries = 3503,
    IdEmailWait = 3529,
    IdTestEmail = 2668
};

constexpr int MostRetries = 10;
constexpr int LongestWait = 9999;
constexpr int LastPort = 10000;
constexpr int MaxTextLength = 100;
constexpr int MaxDestinationLength = 80;
constexpr int NumberWidth = 9;

/// The progress window blocks nothing: meanwhile the sheet can be used, and even closed and opened anew.
bool sendingTestSms = false;

/// Offers `last`, which takes the answer. False when there is none.
bool AskDestination(const char* prompt, QString& last)
{
    const auto answer = ShowInputWindow({.caption = prompt, .maxLength = MaxDestinationLength, .preset = last});
    if (answer)
        last = *answer;
    return answer && !answer->isEmpty();
}

/// The test needs no tick, but alarms do.
void ShowTestResult(const QString& result, const QCheckBox& active)
{
    ServiceMessageText(active.isChecked() ? result
                                          : result + "\n\nAlarms send none yet: \"" + active.text() + "\" is off.");
}

class ConfigSMSPage : public ConfigPage {
public:
    explicit ConfigSMSPage(ConfigSheetOutcome& sheetOutcome)
        : ConfigPage("SMS/Email", sheetOutcome, text::TopicSmsEmailSettings.id)
    {
        AddSms(Body().Group("SMS (GSM modem)"));
        AddEmail(Body().Group("Email"));
        Body().Stretch();
    }

private:
    void OnInitDialog() override { Connected<SmsSender>().Init(false); }

    void AddSms(Form form)
    {
        m_smsActive = form.Check(IdSmsActive, "Enable SMS messages", config.sms.active);
        form.ChoiceOfValues(IdSmsRetries, "Number of retries:", config.sms.retries, NumberItems(0, MostRetries))
            .Width(NumberWidth);
        form.Number(IdSmsWait, "Seconds to wait for next call:", config.sms.waitSeconds).Range(0, LongestWait);
        Form row = form.Row("Interface:");
        m_interface = row.Button(IdInterface, {}, [this] { OnInterface(); });
        row.Stretch();
        row.Button(IdTestSms, "Send test SMS", [this] { OnSendTestSms(); }).EnabledIf([] { return !sendingTestSms; });
        const auto load = [this] {
            SetModemInterface(m_modem, config.sms);
            ShowInterface();
        };
        AddExchange(load, [this] { config.sms = WithChosenInterface(config.sms); });
    }

    void AddEmail(Form form)
    {
        EmailSettings& email = config.email;
        m_emailActive = form.Check(IdEmailActive, "Enable email messages", email.enabled);
        m_hostName = form.Edit(IdHostName, "Own Hostname:", email.ownHostName).MaxLength(MaxTextLength);
        m_sender = form.Edit(IdSender, "Sender name/address:", email.sender).MaxLength(MaxTextLength);
        m_server = form.Edit(IdServer, "SMTP server ip address:", email.server).MaxLength(MaxTextLength);
        m_port = form.Number(IdPort, "SMTP server port:", email.port).Range(0, LastPort);
        m_ssl = form.Beside(m_port).Check(IdSsl, "Use SSL", email.useSsl);
        form.Beside(m_port).Label("TLS is used automatically, if supported by server");
        m_certificate = AddPathField(form, IdCertificate, IdBrowseCertificate,
                                     "Trusted certificate (optional):", email.trustedCertificateFile,
                                     [] { return SelectFile({}, "Certificates", "pem;crt"); });
        m_login = form.Edit(IdLogin, "Athentication login:", email.login).MaxLength(MaxTextLength);
        m_password = form.Password(IdPassword, "Password:", email.password).MaxLength(MaxTextLength);
        form.ChoiceOfValues(IdEmailRetries, "Number of retries:", email.retries, NumberItems(0, MostRetries))
            .Width(NumberWidth);
        Form row = form.Row("Seconds to wait for next try:");
        row.Number(IdEmailWait, {}, email.waitSeconds).Range(0, LongestWait);
        row.Stretch();
        row.Button(IdTestEmail, "Send test email", [this] { OnSendTestEmail(); });
    }

    SmsSettings WithChosenInterface(SmsSettings sms) const
    {
        sms.portType = static_cast<int>(m_modem.interfaceType);
        sms.port = m_modem.address;
        sms.networkAddress = m_modem.netAddress;
        return sms;
    }

    void ShowInterface() { m_interface->setText(SmsInterfaceText(WithChosenInterface({}))); }

    void OnInterface()
    {
        InterfaceDialog(m_modem, false, {.portEditable = true}).DoModal();
        ShowInterface();
    }

    void SetSendingTestSms(bool sending)
    {
        sendingTestSms = sending;
        UpdateRules();
    }

    void OnSendTestSms()
    {
        static QString number;
        if (!AskDestination("Destination phone number", number))
            return;
        SetSendingTestSms(true);
        const auto result = SendTestSms(WithChosenInterface(config.sms), number);
        SetSendingTestSms(false);
        if (result)
            ShowTestResult(*result, *m_smsActive);
    }

    void OnSendTestEmail()
    {
        static QString recipient;
        if (!AskDestination("Destination email address", recipient))
            return;
        const QString result = SendTestEmail({.server = m_server->text(),
                                              .port = ParseIntValue(m_port->text()),
                                              .sender = m_sender->text(),
                                              .useSsl = m_ssl->isChecked(),
                                              .trustedCertificateFile = m_certificate->text(),
                                              .login = m_login->text(),
                                              .password = m_password->text(),
                                              .ownHostName = m_hostName->text()},
                                             recipient);
        ShowTestResult(result, *m_emailActive);
    }

    bool OnValidate() override
    {
        if (!CheckEmailAddressList(config.email.sender)) {
            m_sender->setFocus();
            return false;
        }
        // The projects that run did not prepare the sender when they started.
        if (config.sms.active && !before.sms.active && TheEngine().GetProjectCount() > 0)
            config.sms.active = Connected<SmsSender>().Init(true);
        return true;
    }

    void OnCommit() override
    {
        AuditSwitch("(SMS) Allow SMS: %s (%s)", config.sms.active, before.sms.active);
        AuditChange("(SMS) Total retries: %d (%d)", config.sms.retries, before.sms.retries);
        AuditChange("(SMS) Wait time: %ds (%ds)", config.sms.waitSeconds, before.sms.waitSeconds);
        const EmailSettings& now = config.email;
        const EmailSettings& old = before.email;
        AuditSwitch("(Email) Allow email: %s (%s)", now.enabled, old.enabled);
        AuditChange("(Email) Smtp address: %s (%s)", now.server, old.server);
        AuditChange("(Email) Smtp port: %d (%d)", now.port, old.port);
        AuditChange("(Email) Retries: %d (%d)", now.retries, old.retries);
        AuditChange("(Email) Wait time: %ds (%ds)", now.waitSeconds, old.waitSeconds);
        if (HasAudited())
            SetChangedMark();
    }

    DeviceSettings m_modem;
    Field<XButton> m_interface;
    Field<QCheckBox> m_smsActive;
    Field<QCheckBox> m_emailActive;
    Field<XEdit> m_hostName;
    Field<XEdit> m_sender;
    Field<XEdit> m_server;
    Field<XEdit> m_port;
    Field<QCheckBox> m_ssl;
    Field<XEdit> m_certificate;
    Field<XEdit> m_login;
    Field<XEdit> m_password;
};

} // namespace

void AddSmsPage(ConfigSheet& sheet)
{
    sheet.MakePage<ConfigSMSPage>(sheet.outcome);
}
