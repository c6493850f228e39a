#include "features/consumption/ui/manager_view.h"

#include "common/connector.h"
#include "common/log/service_message.h"
#include "common/system/manual.h"
#include "common/texts.h"
#include "engine/project/events/texts.h"
#include "engine/project/file/project_file.h"
#include "engine/project/model/project.h"
#include "engine/project/queues/command_queue.h"
#include "engine/settings/users/user_access.h"
#include "features/consumption/texts.h"
#include "toolkit/dialogs/texts.h"
#include "toolkit/frames/frame_hold.h"
#include "toolkit/frames/mdi_client.h"
#include "toolkit/lists/x_list_ctrl.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/paint/primitives.h"
#include "toolkit/paint/shared_fonts.h"
#include "workbench/main/docking_bars.h"

DefinitionListView::DefinitionListView(WindowKind kind, CProject& project, Right runRight, Text helpTopic, Icon icon)
    : XView(kind), m_project(project.shared_from_this()), m_list(new XListCtrl)
{
    constexpr int Margin = 16;
    SetProject(m_project);
    setFocusProxy(m_list);
    m_list->highlightSelection = true;
    m_list->backgroundColor = Rgb(255, 255, 255);
    m_list->setSelectionMode(QAbstractItemView::SingleSelection);
    m_list->AddColumn("#", 0);
    m_list->horizontalHeader()->setStretchLastSection(true);
    m_icon = m_list->AddBitmap(LoadIcon(icon));

    Form body(m_host, *this);
    layout()->setContentsMargins(Margin, Margin, Margin, Margin);
    body.Add(IdList, m_list);
    m_buttons = body.Row();
    const auto onSelection = [this](Right right) { return [this, right] { return SelectedRow() >= 0 && May(right); }; };
    const Condition mayChange = onSelection(Right::ResourceAnalysisConfiguration);
    AddButton(IdRun, text::RunButton, Icon::Start, onSelection(runRight), [this] { Run(SelectedRow()); });
    AddButton(IdConfigure, text::ConfigurationButton, Icon::Settings, mayChange, [this] { OnEdit(Change::Configure); });
    AddConfigurationButton(IdAdd, text::AddButton, [this] { OnEdit(Change::Add); });
    AddButton(IdCopy, text::Copy, Icon::Copy, mayChange, [this] { OnEdit(Change::Copy); });
    // A server keeps its definitions, and would send a deleted one again.
    const Condition mayDelete = [this, mayChange] { return mayChange() && !m_project->IsRemoteView(); };
    AddButton(IdDelete, text::Delete, Icon::Delete, mayDelete, [this] { OnDelete(); });

    const auto showHelp = [helpTopic] { OpenManualAtTopic(helpTopic.id); };
    Form bottom = body.Row();
    bottom.Button(IdClose, text::CloseButton, [this] { ParentFrame()->close(); });
    bottom.Stretch();
    bottom.Button(IdHelp, text::HelpButton, showHelp, Icon::Help);
    Commands().Handle(Cmd::Help, showHelp);

    connect(m_list->selectionModel(), &QItemSelectionModel::selectionChanged, m_host.SignalContext(),
            [this] { m_host.UpdateRules(); });
    connect(m_list, &QAbstractItemView::doubleClicked, m_host.SignalContext(),
            [this] { FindControl<QAbstractButton>(*this, IdRun)->click(); });
}

void DefinitionListView::AddButton(int id, Text caption, Icon icon, Condition enabled, std::function<void()> action)
{
    const auto onClick = [this, enabled, action] {
        // Another user may have logged in since the buttons were last set.
        if (!enabled())
            return m_host.UpdateRules();
        const FrameHold hold(*ParentFrame());
        const ProjectUse use(*m_project);
        action();
    };
    m_buttons->Button(id, caption, onClick, icon).EnabledIf(enabled);
}

void DefinitionListView::AddConfigurationButton(int id, Text caption, std::function<void()> action)
{
    AddButton(
        id, caption, Icon::None, [this] { return May(Right::ResourceAnalysisConfiguration); }, std::move(action));
}

std::unique_ptr<MDIFrame> DefinitionListView::Framed(std::unique_ptr<DefinitionListView> view, Text title)
{
    constexpr int LongList = 19;
    constexpr QSize Smallest{860, 370}, Usual{860, 425}, Tall{860, 600};
    const QSize size = view->Names().size() >= LongList ? Tall : Usual;
    const QSize area = TheMDIClient()->viewport()->size();
    auto frame = std::make_unique<XMDIFrame>();
    frame->setWindowTitle(LoadResourceText(title));
    frame->setWindowIcon(NamedIcon("office-chart-pie"));
    frame->SetView(std::move(view));
    frame->setMinimumSize(Smallest.boundedTo(area));
    frame->Place(
        CenterRect({0, 0, area.width(), area.height()}, Rect::FromQRect({{}, size.boundedTo(area)})).ToQRect());
    return frame;
}

void DefinitionListView::OnInitialUpdate()
{
    XView::OnInitialUpdate();
    Connected<DockingBars>().HideForView();
    FillList(0);
}

void DefinitionListView::OnUpdate(Flags<ProjectViewHint> hints)
{
    if (hints.HasAny({ProjectViewHint::SettingsChanged, ProjectViewHint::DataChanged, ProjectViewHint::RightsChanged}))
        FillList(SelectedRow());
}

void DefinitionListView::OnDraw(QPainter& painter)
{
    FillGradientRect(painter, ToRect(rect()), ToColor(DialogGradientTop()), ToColor(DialogGradientBottom()),
                     Qt::Vertical);
}

bool DefinitionListView::May(Right right) const
{
    return CheckUserRight(right, m_project.get());
}

int DefinitionListView::SelectedRow() const
{
    const int row = m_list->GetFirstSelectedRow();
    return row >= 0 && row < Names().size() ? row : -1;
}

void DefinitionListView::FillList(int selectedRow)
{
    m_list->DeleteAllRowsAndData();
    for (const QString& name : Names())
        m_list->SetCellBitmap(m_list->AddRow({name}), 0, m_icon);
    m_list->SelectRow(std::min(selectedRow, m_list->GetItemCount() - 1));
    m_host.UpdateRules();
}

void DefinitionListView::OnEdit(Change change)
{
    if (const std::optional<int> row = Edit(change, SelectedRow())) {
        FillList(*row);
        m_list->setFocus();
        SaveConfiguration(*m_project);
    }
}

void DefinitionListView::OnDelete()
{
    Remove(SelectedRow());
    FillList(INT_MAX);
    m_list->setFocus();
    SaveConfiguration(*m_project);
}

void DefinitionListView::Announce(const std::function<RemoteAnswer(RemoteConsumption&)>& send)
{
    if (!m_project->IsRemoteView())
        return PostCommand({.code = MF_CMD_NOTIFY_CONFIG_CHANGED, .projectGuid = m_project->settings.guid});
    if (const RemoteAnswer answer = send(Connected<RemoteConsumption>()); answer != RemoteAnswer::Done)
        ServiceMessage(answer == RemoteAnswer::InUse ? text::EventFileInUse : text::OperationFailed);
}
