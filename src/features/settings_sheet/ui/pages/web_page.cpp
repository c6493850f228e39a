#include "features/settings_sheet/ui/pages/pages.h"

#include "common/connector.h"
#include "engine/hooks/web_notifications.h"
#include "engine/settings/users/users.h"
#include "features/settings_sheet/ui/config_sheet.h"
#include "features/settings_sheet/ui/page_controls.h"
#include "features/settings_sheet/ui/texts.h"

namespace {

enum : int {
    IdActive = 3355,
    IdRoot = 4236,
    IdBrowseRoot = 3800,
    IdStartPage = 3895,
    IdRefresh = 4154,
    IdRefreshTime = 3496,
    IdLogin = 3182,
    IdPort = 3866,
    IdAccessByGroup = 3612,
    IdNotAvailable = 3193
};

constexpr int MaxNotAvailableLength = 5;
constexpr int NotAvailableWidth = 9;

/// What a running server reads as it goes.
auto ContentOf(const WebSettings& web)
{
    return std::tie(web.rootFolder, web.startPage, web.refresh, web.refreshSeconds, web.channelAccessByGroup,
                    web.showLogin, web.notAvailableText);
}

class ConfigWebPage : public ConfigPage {
public:
    explicit ConfigWebPage(ConfigSheetOutcome& sheetOutcome)
        : ConfigPage("Web server", sheetOutcome, text::TopicWebServerSettings.id)
    {
        WebSettings& web = config.web;
        const auto active = Body().Check(IdActive, "Enable web server", web.active);
        Form form = Body().Column().EnabledIf(active);
        form.Number(IdPort, "Port:", web.port);
        AddFolderField(form, IdRoot, IdBrowseRoot, "Root directory for web pages:", web.rootFolder);
        form.Edit(IdStartPage, "First page to load:", web.startPage).MaxLength(MaxSettingsPathLength);
        form.Edit(IdNotAvailable, "Text for not available items (e.g. channels):", web.notAvailableText)
            .MaxLength(MaxNotAvailableLength)
            .Width(NotAvailableWidth);
        const auto refresh = form.Check(IdRefresh, "Refresh dynamic items (Trends, Values,...) after", web.refresh);
        form.Beside(refresh).Number(IdRefreshTime, {}, web.refreshSeconds).Unit("s").EnabledIf(refresh);
        const auto login = form.Check(IdLogin, "Display login screen", web.showLogin);
        form.Beside(login)
            .Label("Nobody has to log in while the user administration is off (page \"Admin\").")
            .VisibleIf([login] { return login->isChecked() && !IsUserAdministrationActive(); });
        form.Check(IdAccessByGroup, "Enable channel access by group", web.channelAccessByGroup);
        Body().Stretch();
    }

private:
    bool IsServerChanged() const
    {
        return config.web.active != before.web.active || config.web.port != before.web.port;
    }

    void OnPublish() override
    {
        if (!IsServerChanged())
            return;
        Connected<WebNotifications>().StopWebServer();
        if (config.web.active && !RunsBesideService())
            Connected<WebNotifications>().StartWebServer();
    }

    void OnCommit() override
    {
        AuditSwitch("(Web server) Display login screen: %s (%s)", config.web.showLogin, before.web.showLogin);
        if (IsServerChanged() || (RunsBesideService() && ContentOf(config.web) != ContentOf(before.web)))
            SetChangedMark();
    }
};

} // namespace

void AddWebPage(ConfigSheet& sheet)
{
    sheet.MakePage<ConfigWebPage>(sheet.outcome);
}
