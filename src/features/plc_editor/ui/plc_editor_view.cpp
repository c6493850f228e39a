#include "features/plc_editor/ui/plc_editor_view.h"

#include "common/files/texts.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/prompts.h"
#include "common/system/program_folders.h"
#include "common/texts.h"
#include "drivers/w750/program/plc_catalogue.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/table/device_table.h"
#include "engine/settings/files/file_selection.h"
#include "features/plc_editor/operand_syntax.h"
#include "features/plc_editor/texts.h"
#include "features/plc_editor/ui/plc_canvas.h"
#include "features/plc_editor/ui/plc_settings_dialog.h"
#include "features/printing/texts.h"
#include "toolkit/bars/drag_tab_ctrl.h"
#include "toolkit/controls/control_id.h"
#include "toolkit/frames/frame_hold.h"
#include "toolkit/lists/texts.h"
#include "toolkit/menus/command_ids.h"
#include "workbench/dialogs/texts.h"
#include "workbench/project/texts.h"

#include <QScrollArea>
#include <QVBoxLayout>

namespace {

constexpr int IdModuleTabs = 100;
constexpr int LongestOperand = 10;
constexpr int LongestSearch = 80;
constexpr char FileDescription[] = "QORN";
constexpr char FileExtension[] = "qorn";

class PLCETabCtrl : public DragTabCtrl {
public:
    explicit PLCETabCtrl(PLCEditor& editor) : m_editor(editor) { dragEnabled = true; }

protected:
    void OnTabMoved(int source, int target) override { m_editor.MoveModule(source, target); }

private:
    PLCEditor& m_editor;
};

QString AskFile(const QString& folder, FileUse use)
{
    return SelectFile(folder, FileDescription, FileExtension, use);
}

} // namespace

PLCEditorView::PLCEditorView(const PLCEditorOpenRequest& request)
    : m_editor(request.editorFlag), m_openPath(request.path), m_deviceIndex(request.deviceIndex),
      m_tabs(new PLCETabCtrl(m_editor))
{
    auto* scroller = new QScrollArea;
    m_canvas = new PLCCanvas(
        m_editor, [this] { Refresh(); },
        [scroller](QPoint point) { scroller->ensureVisible(point.x(), point.y(), 0, 0); });
    SetControlId(*m_tabs, IdModuleTabs);
    m_tabs->setFocusPolicy(Qt::NoFocus);
    scroller->setFrameShape(QFrame::NoFrame);
    scroller->setWidget(m_canvas);
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins({});
    column->setSpacing(0);
    column->addWidget(m_tabs);
    column->addWidget(scroller);
    setFocusProxy(m_canvas);
    connect(m_tabs, &QTabBar::currentChanged, this, [this](int index) {
        m_editor.ShowModule(index);
        Refresh();
    });
    HandleFileCommands();
    HandleInsertCommands();
    HandleItemCommands();
}

void PLCEditorView::OnInitialUpdate()
{
    XView::OnInitialUpdate();
    if (!m_openPath.isEmpty())
        OnLoad();
    Refresh();
}

void PLCEditorView::Handle(CommandId id, std::function<void()> handler, CommandRule rule)
{
    const auto run = [this, handler = std::move(handler)] {
        const FrameHold hold(*ParentFrame());
        handler();
        Refresh();
        m_canvas->setFocus();
    };
    Commands().Handle(id, run, std::move(rule));
}

void PLCEditorView::HandleFileCommands()
{
    const auto canSave = [this] { return m_editor.editMode == EDIT_MODE_SELECT && !m_editor.Module().items.empty(); };
    Handle(New, [this] {
        if (MayDiscard())
            m_editor.TakeNew();
    });
    Handle(Load, [this] {
        if (MayDiscard())
            OnLoad();
    });
    Handle(
        Save,
        [this] {
            const QString& path = m_editor.Program().path;
            SaveTo(path.isEmpty() ? AskFile(GetProgramFolders().setups, FileUse::Save) : path);
        },
        canSave);
    Handle(
        SaveAs, [this] { SaveTo(AskFile(GetProgramFolders().setups, FileUse::Save)); }, canSave);
    Handle(
        Upload, [this] { OnUpload(); }, [this] { return m_deviceIndex >= 0; });
    Handle(Settings, [this] { OnSettings(); });
    Handle(AddModule, [this] { OnAddModule(); });
    Handle(
        RemoveModule, [this] { m_editor.RemoveCurrentModule(); },
        [this] { return m_editor.Program().modules.size() > 1; });
    Commands().Handle(Cmd::Help, [] {});
}

void PLCEditorView::HandleInsertCommands()
{
    const auto mode = [this](CommandId id, PLCEditMode itsMode, std::function<void()> handler) {
        Handle(id, std::move(handler), [this, itsMode] { return CommandState(true, m_editor.editMode == itsMode); });
    };
    mode(SelectMode, EDIT_MODE_SELECT, [this] { m_editor.editMode = EDIT_MODE_SELECT; });
    mode(AddFunction, EDIT_MODE_FUNCTION, [this] { OnAddFunction(); });
    mode(AddSource, EDIT_MODE_SOURCE, [this] { OnAddOperand(PLC_ITEM_SOURCE); });
    mode(AddDestination, EDIT_MODE_DESTINATION, [this] { OnAddOperand(PLC_ITEM_DESTINATION); });
    mode(AddComment, EDIT_MODE_COMMENT, [this] { m_editor.editMode = EDIT_MODE_COMMENT; });
}

void PLCEditorView::HandleItemCommands()
{
    const auto hasItems = [this] { return m_editor.HasSelectedItems(); };
    const auto isSelectMode = [this] { return m_editor.editMode == EDIT_MODE_SELECT; };
    Handle(
        Duplicate, [this] { m_editor.DuplicateSelection(); }, [=] { return isSelectMode() && hasItems(); });
    Handle(
        Delete, [this] { m_editor.DeleteSelection(); },
        [=, this] { return isSelectMode() && (hasItems() || m_editor.HasSelectedConnection()); });
    Handle(
        Undo, [this] { m_editor.Undo(); }, [this] { return m_editor.CanUndo(); });
    Handle(
        Redo, [this] { m_editor.Redo(); }, [this] { return m_editor.CanRedo(); });
    Handle(
        Copy, [this] { m_editor.CopyToClipboard(); }, hasItems);
    Handle(
        Paste, [this] { m_editor.PasteFromClipboard(); }, [] { return !ThePLCClipboard().items.empty(); });
    Handle(Search, [this] { OnSearch(); });
}

bool PLCEditorView::MayDiscard() const
{
    return !m_editor.modified || AskQuestion(text::GridDiscardChanges) == REQ_CONFIRMED;
}

void PLCEditorView::OnLoad()
{
    QString file = std::exchange(m_openPath, {});
    if (file.isEmpty())
        file = AskFile(GetProgramFolders().setups, FileUse::Open);
    if (PLCProgram program; !file.isEmpty() && program.Load(file))
        m_editor.TakeLoaded(std::move(program));
}

bool PLCEditorView::SaveTo(const QString& file)
{
    if (file.isEmpty())
        return false;
    if (m_editor.Save(file))
        return true;
    ShowMessage(Format("%s\n%s", text::CannotWriteFile, file), PromptIcon::Error);
    return false;
}

void PLCEditorView::OnUpload()
{
    const DeviceInterfaceData& device = GetDevice(m_deviceIndex);
    if (AskQuestion(Format("%s --> %s   %s", text::UploadProgramQuestion, device.name, device.comment)) !=
        REQ_CONFIRMED)
        return;
    const QString& path = m_editor.Program().path;
    if (!SaveTo(path.isEmpty() ? AskFile(GetProgramFolders().work, FileUse::Save) : path))
        return;
    DeviceCommandBlock block(DEV_CMD_QORN_TRANSFER, m_deviceIndex);
    block.fileName = m_editor.Program().path;
    ProcessDeviceCommand(nullptr, block);
}

void PLCEditorView::OnAddModule()
{
    const RequestResult answer =
        ShowRequestDialog(text::ZelkMessage, text::InsertPosition, text::BeforeCurrentPage, text::AfterCurrentPage);
    if (answer == REQ_YES || answer == REQ_NO)
        m_editor.InsertModule(m_editor.CurrentModule() + (answer == REQ_NO));
}

void PLCEditorView::OnSettings()
{
    const PLCProgram& program = m_editor.Program();
    DialogPLCESettings dialog(program.gridX, program.gridY, m_editor.Module().name, m_editor.Module().steps);
    if (dialog.DoModal() == IdOk)
        m_editor.ChangeSettings(dialog.gridX, dialog.gridY, dialog.moduleName, dialog.moduleSteps);
}

void PLCEditorView::OnAddFunction()
{
    QStringList names;
    for (const PLCFunction& function : PLCFunctionCatalogue())
        names += QString::fromLatin1(function.name);
    const int type = RunSelectionWindow(names, text::FunctionCaption, 0);
    if (type < 0)
        return;
    m_editor.templateItem = {.functionType = type};
    m_editor.editMode = EDIT_MODE_FUNCTION;
}

void PLCEditorView::OnAddOperand(PLCItemKind kind)
{
    const bool isSource = kind == PLC_ITEM_SOURCE;
    const QString operand = ShowInputWindow({.caption = isSource ? text::GapSourceQuestion : text::DestinationCaption,
                                             .maxLength = LongestOperand})
                                .value_or(QString())
                                .toUpper();
    if (operand.isEmpty())
        return;
    if (!(isSource ? IsSourceOperand(operand) : IsDestinationOperand(operand)))
        return ServiceMessage(text::SyntaxError);
    m_editor.templateItem = {.kind = kind, .operand = operand};
    m_editor.editMode = static_cast<PLCEditMode>(kind);
}

void PLCEditorView::OnSearch()
{
    if (const std::optional<QString> text = ShowInputWindow({.caption = text::SearchText, .maxLength = LongestSearch}))
        m_editor.searchText = text->toUpper();
}

void PLCEditorView::Refresh()
{
    UpdateTabLabels();
    if (ParentFrame())
        ParentFrame()->setWindowTitle(Format("%s  %s", text::PlcEditorTitle, m_editor.Program().path).trimmed());
    m_canvas->update();
}

void PLCEditorView::UpdateTabLabels()
{
    const QSignalBlocker quiet(m_tabs);
    const std::vector<PLCModule>& modules = m_editor.Program().modules;
    while (m_tabs->count() > std::ssize(modules))
        m_tabs->removeTab(m_tabs->count() - 1);
    for (int index = 0; index < std::ssize(modules); ++index) {
        const QString& given = modules[static_cast<std::size_t>(index)].name;
        QString name = given.isEmpty() ? Format("%s%d", text::ModuleColumn, index + 1) : given;
        name.replace(u'&', "&&");
        if (index == m_tabs->count())
            m_tabs->addTab(name);
        else if (m_tabs->tabText(index) != name)
            m_tabs->setTabText(index, name);
    }
    m_tabs->setCurrentIndex(m_editor.CurrentModule());
}
