#include "features/user_admin/ui/users/user_page.h"

#include "common/log/guarded.h"
#include "common/log/service_message.h"
#include "common/texts.h"
#include "engine/settings/users/admin/user_file_change.h"
#include "engine/settings/users/user_access.h"
#include "engine/settings/users/user_file.h"
#include "features/user_admin/ui/users/admin_controls.h"
#include "features/user_admin/ui/users/rights_output.h"
#include "features/user_admin/ui/users/texts.h"

#include <QHeaderView>

namespace {

constexpr int UserTreeWidth = 260;
constexpr int RightsTreeWidth = 320;

/// A name that is longer still can be scrolled into view.
void SetTreeWidth(QTreeWidget& tree, int width)
{
    tree.setMinimumWidth(width);
    tree.header()->setStretchLastSection(false);
    tree.header()->setSectionResizeMode(QHeaderView::ResizeToContents);
    tree.header()->setMinimumSectionSize(width - tree.style()->pixelMetric(QStyle::PM_ScrollBarExtent) -
                                         2 * tree.frameWidth());
}

} // namespace

ConfigUserPage::ConfigUserPage() : XPropertyPage("Users")
{
    SetHelpContext(text::TopicUsers.id);
    Form trees = Body().Row();
    m_userTree = trees.Add(IdUserTree, new UserTree);
    m_rightsTree = trees.Add(IdRightsTree, new UserFunctionTree);
    SetTreeWidth(*m_userTree, UserTreeWidth);
    SetTreeWidth(*m_rightsTree, RightsTreeWidth);
    m_userTree->onSelectionChanged = [this] { ShowSelectionRights(); };
    m_userTree->onUserEdited = [this] { CancelToClose(); };
    m_rightsTree->onRightsChanged = [this] { StoreRightChecks(); };

    Form buttons = Body().Row().VisibleIf([this] { return m_viewMode != UserViewMode::OwnGroupsOnly; });
    m_settings = buttons.Button(
        IdSettings, "Settings", [this] { m_userTree->OpenLoginSettings(); }, Icon::Settings);
    buttons.Button(
        IdPrintRights, "Print rights",
        [this, layout = PageLayoutPtr()]() mutable { PrintRights(CollectPrintSelection(), layout); }, Icon::Print);
    buttons.Button(
        IdExportRights, "Export rights", [this] { ExportRights(CollectPrintSelection()); }, Icon::Export);
}

ConfigUserPage::~ConfigUserPage()
{
    m_userTree->onSelectionChanged = [] {};
    EndEditing();
}

bool ConfigUserPage::OnQueryActive()
{
    m_viewMode = CheckUserRight(Right::UserSettings) ? UserViewMode::DisplayOnly : UserViewMode::OwnGroupsOnly;
    if (m_viewMode == UserViewMode::OwnGroupsOnly || IsUsingBackupUserFile())
        return true;
    const RequestResult answer =
        ShowRequestDialog(text::ZelkMessage,
                          "To change settings the user login file will be blocked for all other "
                          "clients, which may want to have access, until you are finished.",
                          "Only display", "Change settings");
    if (answer != REQ_NO)
        return answer == REQ_YES;
    if (const std::optional<QString> failure = LockUserFile())
        ShowMessage(*failure);
    else
        m_viewMode = UserViewMode::Edit;
    return true;
}

void ConfigUserPage::OnSetActive()
{
    // A tree that is only half filled must not be written back.
    if (!Guarded("ConfigUserPage::OnSetActive", [this] { m_userTree->Load(m_viewMode); })) {
        EndEditing();
        m_userTree->viewMode = m_viewMode;
        ServiceMessage(text::OperationFailed);
    }
    m_userTree.SetVisible(m_viewMode != UserViewMode::OwnGroupsOnly || !m_userTree->edits.ldapGroups.empty());
    m_rightsTree->options.Assign(TreeOption::ReadOnly, m_viewMode != UserViewMode::Edit);
    ShowSelectionRights();
}

bool ConfigUserPage::OnKillActive()
{
    if (m_userTree->IsEditingLabel())
        return false;
    if (m_viewMode != UserViewMode::Edit)
        return true;
    m_userTree->RebuildGroupTree();
    const auto before = Users();
    const std::optional<QString> failure = CommitUserEdits(m_userTree->edits);
    if (!failure) {
        m_viewMode = UserViewMode::DisplayOnly;
        if (m_userTree->modified || !DescribeUserEdits(m_userTree->edits, *before).isEmpty())
            CancelToClose();
        return true;
    }

    // The failed write has ended the lock. The edits are only good for the file from which they started.
    const bool mayRetry = !LockUserFile() && Users()->users == before->users &&
                          Users()->ldapGroups == before->ldapGroups && Users()->userGroupRoot == before->userGroupRoot;
    if (!mayRetry)
        ShowMessage(*failure);
    else if (!AskToDiscardChanges(*failure))
        return false;
    EndEditing();
    return true;
}

void ConfigUserPage::OnCancel()
{
    EndEditing();
}

void ConfigUserPage::EndEditing()
{
    if (m_viewMode != UserViewMode::Edit)
        return;
    ReleaseUserFileLock();
    m_viewMode = UserViewMode::DisplayOnly;
}

void ConfigUserPage::ShowSelectionRights()
{
    const bool ownOnly = m_viewMode == UserViewMode::OwnGroupsOnly;
    const LDAPGroupInfo* group = m_userTree->SelectedLdapGroup();
    const UserInfo* user = ownOnly ? m_userTree->edits.FindUser(GetCurrentUserName()) : m_userTree->SelectedUser();
    m_rightsTree->ShowRights(group ? group->rights : user ? user->rights : std::vector<Right>());
    m_rightsTree->setEnabled(group || user);
    m_settings.SetEnabled((group || user) && !ownOnly);
}

void ConfigUserPage::StoreRightChecks()
{
    if (UserInfo* user = m_userTree->SelectedUser()) {
        user->rights = m_rightsTree->CheckedRights(user->rights);
    } else if (const LDAPGroupInfo* selected = m_userTree->SelectedLdapGroup()) {
        for (LDAPGroupInfo& group : m_userTree->edits.ldapGroups) {
            if (SameName(group.name, selected->name))
                group.rights = m_rightsTree->CheckedRights(group.rights);
        }
    }
}

/// A user of the table gets only his own record.
RightsSelection ConfigUserPage::CollectPrintSelection()
{
    const RightsSelection selection = m_userTree->CollectSelection();
    if (!Users()->LoggedInUser())
        return selection;
    const UserInfo* own = m_userTree->edits.FindUser(GetCurrentUserName());
    return own ? RightsSelection{{*own}, {}} : RightsSelection();
}
