#include "features/project_editor/ui/project/extras/project_extras_sheet.h"

#include "common/format.h"
#include "engine/audit/audit_trail.h"
#include "engine/project/model/project.h"
#include "engine/settings/program/base_config_info.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/users/user_access.h"
#include "engine/settings/users/user_records.h"
#include "engine/settings/users/users.h"
#include "features/project_editor/ui/project/extras/columns_page.h"
#include "features/project_editor/ui/project/texts.h"
#include "toolkit/lists/dialogs/dialog_list.h"

#include <QHeaderView>

namespace {

constexpr int NotConnected = -1;
constexpr int MaxScanDivisor = 100000;

} // namespace

ProjectExtrasDialog::ProjectExtrasDialog(ProjectSettings& settings, bool readOnly, bool longTermLocked)
    : XPropertyPage("Special settings")
{
    SetHelpContext(text::ProjectExtrasTopic.id);
    Form longTerm = Body().Group("Long term trend window:").EnabledIf([=] { return !readOnly && !longTermLocked; });
    longTerm.Check(IdLongTerm, "Support long term trend view", settings.longTermBuffer.enabled);
    longTerm.Number(IdScanDivisor, "Use every", settings.longTermBuffer.scanDivisor)
        .Range(1, MaxScanDivisor)
        .Unit(". scan");

    std::vector<ChoiceItem> clouds{{"Off", NotConnected}};
    std::vector<ChoiceItem> databases = clouds;
    const auto program = Settings();
    for (int index = 0; index < BaseConfigInfo::LoggingConnectionCount; ++index) {
        const QString& url = program->cloudConnections[index].url;
        if (!url.isEmpty() || index == settings.cloudConnection)
            clouds.emplace_back(Format("%d: %s", index + 1, url), index);
        databases.emplace_back(QString::number(index + 1), index);
    }
    Body()
        .Group("Cloud:")
        .ChoiceOfValues(IdCloud, "Connect to URL:", settings.cloudConnection, clouds)
        .SetEnabled(!readOnly);
    Form sql = Body().Group("SQL database");
    sql.ChoiceOfValues(IdDatabase, "Connect to database:", settings.sqlConnection, databases).SetEnabled(!readOnly);
    sql.Edit(IdTableName, "Table name:", settings.sqlTableName);
}

DialogProjectOwners::DialogProjectOwners(std::vector<UserFriendInfo>& owners, bool readOnly) : XPropertyPage("Owners")
{
    SetHelpContext(text::ProjectExtrasTopic.id);
    const auto list =
        Body().Group("Add additional project owners:").Add(IdList, new DialogListCtrl).SetEnabled(!readOnly);
    list->AddColumn("User", 200);
    list->AddColumn("User-ID", 100);
    list->horizontalHeader()->setStretchLastSection(true);

    // The logged-in user has no row, and always stays an owner.
    constexpr int NoRow = -1;
    std::vector<std::pair<UserFriendInfo, int>> candidates;
    const auto addRow = [&](const UserFriendInfo& candidate) {
        const int row = list->AddRow({QString(candidate.name).replace(GroupPathSeparator, u'\\'), candidate.userId});
        list->SetCellCheck(row, 0, std::ranges::any_of(owners, [&](const UserFriendInfo& owner) {
                               return owner.kind == candidate.kind && SameName(owner.name, candidate.name);
                           }));
        candidates.emplace_back(candidate, row);
    };
    const auto users = Users();
    std::optional<UserFriendInfo> loggedIn;
    for (const UserInfo& user : users->users) {
        const UserFriendInfo candidate{OwnerKind::User, user.loginName, user.userId};
        if (SameName(user.loginName, GetCurrentUserName()) && user.userId == GetUserId())
            loggedIn = candidate;
        else
            addRow(candidate);
    }
    if (loggedIn)
        candidates.emplace_back(*loggedIn, NoRow);
    for (const QString& path : users->UserGroupPaths())
        addRow({OwnerKind::Group, path});

    if (readOnly)
        return;
    AddExchange({}, [list, candidates, &owners] {
        owners.clear();
        for (const auto& [candidate, row] : candidates) {
            if (row == NoRow || list->IsCellChecked(row, 0))
                owners.push_back(candidate);
        }
    });
}

ProjectExtrasSheet::ProjectExtrasSheet(const SettingsAccess& access, SaveMode saveMode,
                                       std::optional<ConfigColumn> initialColumn)
    : XPropertySheet(text::ExtrasSheetCaption, nullptr, 1), settings(access.edited.settings)
{
    const CProject& document = access.document;
    const bool readOnly = !access.mayEditBase || document.IsMeasuring();
    MakePage<ProjectExtrasDialog>(settings, readOnly, document.run.state.Has(RunState::Polling));
    if (access.mayEditBase && IsUserAdministrationActive() && !document.settings.owners.creatorName.isEmpty() &&
        CheckUserRight(Right::AddOwners))
        MakePage<DialogProjectOwners>(settings.owners.additionalOwners, readOnly);

    const ColumnPageRules rules{.readOnly = readOnly,
                                .userColumnsLocked = TheAuditTrail().IsActive() && document.HasRecordedData(),
                                .headersLocked = document.edit.controlOptions.Has(ControlOption::NamesAutoFiles),
                                .savingColumnsUsable = saveMode == SaveMode::ChangedValues};
    MakePage<DialogProjectColumns>(access.edited, settings, rules, initialColumn);
    if (initialColumn)
        SetActivePage(GetPageCount() - 1);
}
