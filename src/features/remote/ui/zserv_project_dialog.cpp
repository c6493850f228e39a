#include "features/remote/ui/zserv_project_dialog.h"

#include "common/format.h"
#include "common/system/program_state.h"
#include "common/texts.h"
#include "common/time/time_text.h"
#include "engine/project/change/texts.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "features/remote/client/zclient.h"
#include "features/remote/texts.h"
#include "toolkit/controls/small_controls.h"
#include "toolkit/controls/x_button.h"
#include "toolkit/style/icons.h"
#include "toolkit/trees/x_tree_ctrl.h"
#include "workbench/texts.h"

#include <QKeyEvent>

namespace {

enum Image : int {
    ServerImage,
    ProjectImage,
    OpenImage,
    RunningImage,
    OpenRunningImage
};

constexpr std::size_t FewestCollapsedProjects = 20;

} // namespace

class ZPDTreeCtrl : public XTreeCtrl {
public:
    std::function<void()> onChecksChanged;
    std::function<void()> onSelectAll;

protected:
    void OnItemsChecked(const TreeItems&, TreeCheck) override { onChecksChanged(); }
    void OnCheckChanged(QTreeWidgetItem*, QTreeWidgetItem*) override { onChecksChanged(); }
    void keyPressEvent(QKeyEvent* event) override
    {
        event->matches(QKeySequence::SelectAll) ? onSelectAll() : XTreeCtrl::keyPressEvent(event);
    }
};

ZServProjectDialog::ZServProjectDialog(const ServerProjects& projects, QWidget* parent)
    : XDialog(IsServiceClient() ? LoadResourceText(text::Service) : "Remote online projects", parent),
      m_projects(projects)
{
    SetInitialSize(450, 420);
    m_tree = Body().Add(IdTree, new ZPDTreeCtrl);
    m_channels = Body().Label(" ", IdChannels);
    m_startTime = Body().Label(" ", IdStartTime);
    OkButton()->setText("Load");

    m_tree->SetImageList({LoadIcon(Icon::Server), NamedIcon("explorer-service"), NamedIcon("explorer-open"),
                          NamedIcon("explorer-service-running"), NamedIcon("explorer-open-running")});
    m_tree->ShowCheckBoxes(true);
    m_tree->options.Set(TreeOption::ChecksIgnoreSelection);
    m_tree->onChecksChanged = [this] { RefreshSelection(); };
    m_tree->onSelectAll = [this] { CheckAll(); };
    connect(&*m_tree, &QTreeWidget::currentItemChanged, this, &ZServProjectDialog::ShowDetails);

    std::size_t total = 0;
    for (const auto& [connection, list] : projects)
        total += list.size();
    for (const auto& [connection, list] : projects)
        AddServer(connection, total < FewestCollapsedProjects);
    RefreshSelection();
}

void ZServProjectDialog::AddServer(int connection, bool expanded)
{
    const QString name =
        IsServiceClient() ? LoadResourceText(text::AllServiceProjects) : ZClient::AddressOf(connection);
    QTreeWidgetItem* server = m_tree->InsertItemImage(name, ServerImage, ServerImage);
    XTreeCtrl::SetItemBold(server, true);
    const std::vector<ZServProjectInfo>& list = m_projects.at(connection);
    QStringList paths;
    for (const ZServProjectInfo& info : list)
        paths += info.projectPath;
    for (int place = 0; place < std::ssize(list); ++place) {
        const ZServProjectInfo& info = list[place];
        if (!info.IsOffered())
            continue;
        const bool open = FindRemoteOnlineProject(info.projectGuid, connection) != nullptr;
        const int image =
            info.IsRunning() ? (open ? OpenRunningImage : RunningImage) : (open ? OpenImage : ProjectImage);
        QTreeWidgetItem* item = m_tree->InsertItemImage(NameAmong(paths, info.projectPath), image, image, server);
        XTreeCtrl::SetItemBold(item, !open);
        m_tree->SetCheckState(item, open ? TreeCheck::Locked : TreeCheck::Unchecked);
        m_items.push_back({item, {connection, place}});
    }
    server->setExpanded(expanded);
}

void ZServProjectDialog::ShowDetails(const QTreeWidgetItem* item)
{
    QString channels;
    QString start;
    for (const auto& [projectItem, entry] : m_items) {
        if (projectItem != item)
            continue;
        const ZServProjectInfo& info = m_projects.at(entry.connection)[entry.project];
        channels = Format("%s: %d", text::ChannelCountLabel, info.channelCount);
        start = info.startTime != 0 ? Format("%s: %s", text::StartTime, FormatDateTime(info.startTime)) : QString();
    }
    m_channels->setText(channels);
    m_startTime->setText(start);
}

void ZServProjectDialog::CheckAll()
{
    for (const auto& [item, entry] : m_items)
        m_tree->SetCheckState(item, TreeCheck::Checked);
    m_tree->UpdateCheckStates();
    RefreshSelection();
}

void ZServProjectDialog::RefreshSelection()
{
    OkButton().SetEnabled(!Selection().empty());
}

std::vector<ZPDSelectInfo> ZServProjectDialog::Selection() const
{
    std::vector<ZPDSelectInfo> selection;
    for (const auto& [item, entry] : m_items) {
        if (XTreeCtrl::GetCheckState(item) == TreeCheck::Checked)
            selection.push_back(entry);
    }
    return selection;
}
