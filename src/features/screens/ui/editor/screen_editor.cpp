#include "features/screens/ui/editor/screen_editor.h"

#include "common/connector.h"
#include "common/files/file_content.h"
#include "common/format.h"
#include "common/geometry/logical_font.h"
#include "common/log/service_message.h"
#include "common/texts.h"
#include "engine/hooks/remote_client.h"
#include "engine/hooks/remote_server.h"
#include "engine/project/change/take_over.h"
#include "engine/project/file/project_file.h"
#include "engine/project/file/texts.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/project.h"
#include "engine/settings/program/settings.h"
#include "features/printing/texts.h"
#include "features/screens/item_files.h"
#include "features/screens/texts.h"
#include "features/screens/ui/dialogs/editor_dialogs.h"
#include "features/screens/ui/dialogs/item_dialog.h"
#include "features/screens/ui/window/project_pages.h"
#include "features/screens/ui/window/status_view.h"
#include "toolkit/editors/texts.h"
#include "toolkit/lists/texts.h"
#include "workbench/dialogs/z_position_dialog.h"

#include <QApplication>
#include <QToolBar>

namespace {

constexpr int NarrowestText = 5;
/// So much of an item stays in view.
constexpr int VisibleMargin = 10;
/// Of the crossed square that stands for a missing picture or clip.
constexpr QSize PlaceholderSize{100, 100};

bool HasSizeOfContent(const SWItemInfo& item)
{
    return item.type == SWItemType::MultiBitmap || item.type == SWItemType::Video ||
           (item.type == SWItemType::Bitmap && (item.width == 0 || item.height == 0));
}

/// A view's own file ends with the view. False after a message.
bool StoreScreens(CProject& project)
{
    if (!::SaveConfiguration(project))
        return false;
    if (!project.IsRemoteView()) {
        Connected<RemoteServer>().ZServNotifyConfigChanged(project);
        Connected<RemoteServer>().ZServNotifyProjectClosed(project);
        return true;
    }
    const bool taken = Connected<RemoteClient>().ZClientSendMessage(
        project.remote.serverConnection, ZSERV_MSG_RELOAD_PROJECT,
        {.projectGuid = project.settings.serverGuid, .text = ReadFileToBuffer(project.files.path.Get())});
    if (!taken)
        ServiceMessage(text::OperationFailed);
    return taken;
}

} // namespace

ScreenEditor::ScreenEditor(QMainWindow& mainFrame, StatusWindowBar& bar, ProjectPages& pages)
    : m_mainFrame(mainFrame), m_bar(bar), m_pages(pages), m_area(bar.ProcessView().PageArea())
{
    m_screen.drawSelection = [this](QPainter& painter) { DrawSelection(painter); };
    m_screen.onPageChosen = [this](int page) {
        m_editor.SelectPage(page);
        Refresh();
    };
    bar.ProcessView().PageTabs().onMoved = [this](int from, int to) { m_editor.MovePage(from, to); };
    m_area.installEventFilter(this);
    DefineCommands();
}

ScreenEditor::~ScreenEditor()
{
    m_bar.SetEditedScreen(nullptr);
    m_bar.ProcessView().PageTabs().onMoved = {};
}

void ScreenEditor::OpenEditor(const std::shared_ptr<CProject>& project)
{
    if (IsOpen() || !project)
        return;
    m_project = project;
    project->run.condition.Set(ProjectState::ScreenEditorOpen);
    m_editor.Begin(project->settings.screens);
    m_builder.emplace(m_bar, *project, true);
    m_screen.list = {.kind = SWListKind::Project, .owner = project};
    m_bar.SetEditedScreen(&m_screen);
    m_bar.Open();
    m_area.setFocusPolicy(Qt::StrongFocus);
    m_area.setMouseTracking(true);
    SetTool(std::nullopt);
    ShowToolBar();
    Refresh();
}

void ScreenEditor::CloseEditor()
{
    m_project->run.condition.Clear(ProjectState::ScreenEditorOpen);
    m_tracker.Cancel();
    SetTool(std::nullopt);
    m_screen.list = {};
    m_builder.reset();
    m_editor.Clear();
    m_project.reset();
    m_area.setFocusPolicy(Qt::NoFocus);
    m_area.setMouseTracking(false);
    m_toolBar->hide();
    m_bar.SetEditedScreen(nullptr);
    m_bar.Close();
}

void ScreenEditor::CloseIfProjectIsGone()
{
    if (IsOpen() && std::ranges::count(ProjectDocuments(), m_project) == 0 && !QApplication::activeModalWidget())
        CloseEditor();
}

bool ScreenEditor::MayDiscard() const
{
    return !m_editor.IsModified() || AskQuestion(text::GridDiscardChanges) == REQ_CONFIRMED;
}

void ScreenEditor::CancelEditor()
{
    if (MayDiscard())
        CloseEditor();
}

void ScreenEditor::ClearConfiguration()
{
    if (MayDiscard())
        m_editor.Clear();
}

void ScreenEditor::SaveConfiguration()
{
    const std::shared_ptr<CProject> project = m_project;
    ScreenDesign design = m_editor.Design();
    for (SWItemInfo& item : design.items) {
        item.selected = false;
        EmbedFiles(item);
    }
    const ScreenDesign before = project->settings.screens;
    ReplaceScreens(*project, std::move(design));
    if (!StoreScreens(*project))
        return ReplaceScreens(*project, before);

    const bool belongsInBar =
        project->IsMeasuring() || Settings()->processMonitor.opening == ProcessMonitorOpening::WithProject;
    CloseEditor();
    // A page that is there stays, with its sliders where the operator has put them. Opening it would operate them
    // again, though something else may have been set since.
    if (m_pages.HasPage(*project))
        m_pages.RefreshStatusBarItems(*project);
    else if (belongsInBar)
        m_pages.OpenStatusBarLinks(*project);
}

void ScreenEditor::Refresh()
{
    if (!IsOpen())
        return;
    SWCmdArrayInfo& list = m_screen.list;
    const ScreenDesign& design = m_editor.Design();
    list.commands.clear();
    list.currentPage = m_editor.CurrentPage();
    m_bar.SetPages(list, design.pages, true);
    for (int index = 0; index < std::ssize(design.items); ++index) {
        const SWItemInfo& item = design.items[index];
        if (item.page != list.currentPage)
            continue;
        const SWCommandInfo* command = m_builder->BuildStatusWindowItem(list, item);
        // What cannot be shown is marked, so that it can be found and deleted.
        if (!command)
            m_bar.AddCommand(list, {.type = SWItemType::Bitmap, .page = item.page, .x = item.left, .y = item.top});
        if (HasSizeOfContent(item))
            m_editor.TakeSize(index,
                              command && !command->Bounds().isEmpty() ? command->Bounds().size() : PlaceholderSize);
    }
    m_bar.RefreshTabs();
    m_area.setFocus();
}

void ScreenEditor::SetTool(std::optional<SWItemType> tool)
{
    m_tool = tool;
    m_area.setCursor(!tool ? Qt::ArrowCursor : tool == SWItemType::Text ? Qt::IBeamCursor : Qt::CrossCursor);
}

void ScreenEditor::ChooseShapeTool()
{
    const RequestResult answer = ShowRequestDialog3(text::ZelkMessage, text::SelectLayoutTool, text::LayoutLineTool,
                                                    text::LayoutRectangleTool, text::LayoutCircleTool);
    if (answer != REQ_CANCEL)
        SetTool(answer == REQ_YES           ? SWItemType::Line
                : answer == REQ_ALTERNATIVE ? SWItemType::Rectangle
                                            : SWItemType::Circle);
}

void ScreenEditor::CreateNewItem(SWItemType type, const QRect& rect, const QString& file)
{
    SWItemInfo item = MakeNewItem(type, rect, m_editor.CurrentPage());
    item.text = file;
    SetTool(std::nullopt);
    if (type == SWItemType::Bitmap || EditItem(item)) {
        ClampItemPosition(item);
        m_editor.AddItem(std::move(item));
    }
}

void ScreenEditor::ConfigureItem()
{
    SWItemInfo item = *m_editor.SelectedItem();
    if (EditItem(item) && item != *m_editor.SelectedItem()) {
        ClampItemPosition(item);
        m_editor.ReplaceSelectedItem(std::move(item));
    }
}

bool ScreenEditor::EditItem(SWItemInfo& item)
{
    const SWPicture picture = item.type == SWItemType::Bitmap ? m_builder->PictureOf(item) : nullptr;
    const ItemContext context{*m_project, m_editor.Design().pages,
                              picture ? std::optional(picture->Aspect()) : std::nullopt};
    const bool needsFiles = item.type == SWItemType::MultiBitmap || item.type == SWItemType::Video;
    SWItemInfo edited = item;
    std::optional<QString> missing;
    do {
        const std::unique_ptr<ItemDialog> dialog = MakeItemDialog(edited, context);
        if (!dialog || dialog->DoModal() != IdOk)
            return false;
        edited = dialog->Item();
        KeepEmbeddedFiles(edited, item);
        missing = needsFiles ? FindMissingFile(edited) : std::nullopt;
        if (missing)
            ServiceMessageText(Format("%s:\n%s", text::CannotOpenFile, *missing));
    } while (missing);
    if (edited.type == SWItemType::Text)
        FitTextItemSize(edited);
    item = std::move(edited);
    return true;
}

void ScreenEditor::FitTextItemSize(SWItemInfo& item) const
{
    SWCommandInfo sample;
    sample.SetFont(item.fontFace, item.fontHeight, item.fontAngle, item.fontStyle);
    const QFontMetrics metrics(*sample.font, &m_area);
    const auto alignment = static_cast<SWTextAlignment>((item.flags & SWFlag::TextAlignment).Raw());
    if (alignment != SWTextAlignment::Right && !item.flags.Has(SWFlag::TextFrame))
        item.width = std::max(metrics.horizontalAdvance(DesignTextOf(item)), NarrowestText);
    if (alignment == SWTextAlignment::DecimalPoint)
        item.width =
            static_cast<int>(std::clamp<float>(item.values[SWItemInfo::PointOffset], item.width, MaxScreenCoordinate));
    item.height = metrics.height();
}

void ScreenEditor::ClampItemPosition(SWItemInfo& item) const
{
    item.left = std::min(item.left, m_area.width() - VisibleMargin);
    item.top = std::min(item.top, m_area.height() - VisibleMargin);
}

void ScreenEditor::SetZPosition()
{
    if (DialogSWZPosition dialog; dialog.DoModal() == IdOk)
        m_editor.SetZPosition([&dialog](int place, int count) { return dialog.NewIndex(place, count); });
}

void ScreenEditor::AddPage()
{
    const RequestResult answer =
        ShowRequestDialog(text::ZelkMessage, text::InsertPosition, "Before current page", "After current page");
    if (answer != REQ_CANCEL)
        m_editor.InsertPage(m_editor.CurrentPage() + (answer == REQ_YES ? 0 : 1));
}

void ScreenEditor::DeletePage()
{
    if (AskQuestion(text::DeleteScreenPage) == REQ_CONFIRMED)
        m_editor.DeletePage();
}

void ScreenEditor::ConfigurePage()
{
    if (DialogSWPageConfig dialog(m_editor.Design().pages[m_editor.CurrentPage()]); dialog.DoModal() == IdOk)
        m_editor.ConfigurePage(dialog.page.name, dialog.page.hidden);
}
