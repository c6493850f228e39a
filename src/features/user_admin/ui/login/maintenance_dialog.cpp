#include "features/user_admin/ui/login/maintenance_dialog.h"

#include "engine/audit/audit_trail.h"
#include "engine/settings/login/maintenance_login.h"
#include "engine/settings/program/config_file.h"
#include "engine/settings/program/settings.h"

namespace {

constexpr int MaxTextLength = 20;

auto FieldsOf(const MaintenanceSettings& settings)
{
    return std::tie(settings.loginName, settings.loginCode, settings.dayCodePrefix, settings.accessCode);
}

void Publish(const MaintenanceSettings& maintenance)
{
    ChangeSettings([&](BaseConfigInfo& settings) { settings.maintenance = maintenance; });
}

} // namespace

MaintenanceDialog::MaintenanceDialog() : XDialog("Maintenance access"), m_settings(Settings()->maintenance)
{
    if (m_settings.dayCodePrefix.isEmpty())
        m_settings.dayCodePrefix = MakeDayCodePrefix();

    Form login = Body().Group("Login as administrator");
    login.Edit(IdName, "User name:", m_settings.loginName).MaxLength(MaxTextLength);
    const auto code = login.Password(IdCode, "User ID:", m_settings.loginCode).MaxLength(MaxTextLength);
    const auto prefix = login.Password(IdPrefix, "Password prefix:", m_settings.dayCodePrefix);
    prefix.MaxLength(DayCodePrefixLength)
        .Check([prefix] { return prefix->text().size() == DayCodePrefixLength; }, "The prefix needs 3 characters!");
    login.Label(
        "The password is the prefix followed by day and month (DDMM).\nAn empty name or ID switches this login off.");

    Form start = Body().Group("Start with -M");
    const auto access = start.Password(IdAccessCode, "Access code:", m_settings.accessCode).MaxLength(MaxTextLength);
    start.Label("An empty code switches this start off.");

    const auto reveal = Body().Check(IdReveal, "Show the codes");
    reveal.OnChange([=] {
        for (XEdit* edit : {&*code, &*prefix, &*access})
            edit->setEchoMode(reveal->isChecked() ? QLineEdit::Normal : QLineEdit::Password);
    });
}

bool MaintenanceDialog::OnValidate()
{
    const MaintenanceSettings before = Settings()->maintenance;
    if (FieldsOf(before) == FieldsOf(m_settings))
        return true;
    Publish(m_settings);
    if (!SaveBaseConfig()) {
        Publish(before);
        return false;
    }
    TheAuditTrail().LogProjectAction(AuditAction::SettingsModified, nullptr, {"(Admin) Maintenance access changed"});
    return true;
}
