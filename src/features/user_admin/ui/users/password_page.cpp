#include "features/user_admin/ui/users/password_page.h"

#include "common/log/service_message.h"
#include "common/strings/number_lists.h"
#include "engine/settings/program/config_file.h"
#include "engine/settings/startup/log_folders.h"
#include "features/user_admin/ui/users/texts.h"

#include <QButtonGroup>

namespace {

constexpr int ExplanationIndent = 22;
constexpr int NumbersWidth = 14;

bool IsServer(const BaseConfigInfo& settings)
{
    return settings.general.operationMode == OperationMode::DataAcquisitionServer;
}

QString ModeText(const BaseConfigInfo& settings)
{
    return IsServer(settings) ? "Server" : "Client";
}

} // namespace

ConfigPasswordPage::ConfigPasswordPage(ConfigSheetOutcome& sheetOutcome)
    : ConfigPage("Passwords", sheetOutcome, text::TopicPasswords.id)
{
    AddOperationMode();

    Form form = Body().Group("Additional functionality:");
    form.Check(IdBatchManagerMenu, "Enable batch manager menu (next start)", config.batch.managerMenu);
    Form logging = form.Row();
    logging.Check(IdSystemLogging, "Activate system logging:", config.systemLogging);
    logging.Edit(IdLoggingPath, {}, folders.logging)->setToolTip("Folder of the log files");
    const Bound<QString> numbers(
        [this] { return JoinIntList(config.logNumbers); },
        [this](const QString& list) { config.logNumbers = ParseIntList(list, 0, INT_MAX, INT_MIN); });
    logging.Edit(IdLogNumbers, {}, numbers)
        .Width(NumbersWidth)
        ->setToolTip("Trace categories, such as 5-7,9; empty for all");
}

void ConfigPasswordPage::AddOperationMode()
{
    Form form = Body().Group("ZELK operation mode:");
    auto* modes = new QButtonGroup(this);
    const auto addMode = [&](int id, const char* caption, const char* explanation) {
        modes->addButton(form.Add(id, new QRadioButton(caption)), id);
        form.Label(explanation)->setIndent(ExplanationIndent);
    };
    addMode(IdServer, "Data acquisition server",
            "The data acquisition server contains device drivers to get data from dataloggers, recorders, sensors etc. "
            "The data is saved into files. Optionally alarms are monitored.");
    addMode(
        IdClient, "Client",
        "The client is used to evaluate, export or print the saved data. Typically it is used on office computers.");
    AddExchange([this, modes] { modes->button(IsServer(config) ? IdServer : IdClient)->setChecked(true); },
                [this, modes] {
                    const bool client = modes->checkedId() == IdClient;
                    config.general.operationMode =
                        client ? OperationMode::Client : OperationMode::DataAcquisitionServer;
                });
}

bool ConfigPasswordPage::IsTraceChanged() const
{
    return config.systemLogging != before.systemLogging || folders.logging != foldersBefore.logging ||
           config.logNumbers != before.logNumbers;
}

void ConfigPasswordPage::OnPublish()
{
    if (IsTraceChanged()) {
        SetupSystemLogFolder();
        ApplySystemLogging(config);
    }
}

void ConfigPasswordPage::OnCommit()
{
    AuditChange("ZELK type changed: %s (%s)", ModeText(config), ModeText(before));
    AuditSwitch("(Passwords) Additional functionality: Batchmanager %s (%s)", config.batch.managerMenu,
                before.batch.managerMenu);
    if (IsTraceChanged())
        SetChangedMark();
    if (HasAudited())
        ServiceMessageText("ZELK should be restarted to use new settings!");
}
