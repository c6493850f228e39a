#include "features/plc_editor/ui/plc_editor_view.h"

#include "common/files/texts.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/prompts.h"
#include "common/system/manual.h"
#include "common/system/program_folders.h"
#include "common/texts.h"
#include "drivers/w750/program/plc_catalogue.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/table/device_table.h"
#include "engine/settings/files/file_selection.h"
#include "engine/settings/users/user_access.h"
#include "features/plc_editor/operand_syntax.h"
#include "features/plc_editor/texts.h"
#include "features/plc_editor/ui/plc_canvas.h"
#include "features/plc_editor/ui/plc_settings_dialog.h"
#include "toolkit/bars/drag_tab_ctrl.h"
#include "toolkit/frames/mdi_frame.h"
#include "toolkit/lists/texts.h"
#include "toolkit/menus/command_ids.h"
#include "workbench/dialogs/texts.h"
#include "workbench/project/texts.h"

#include <QApplication>
#include <QScrollArea>

namespace {

constexpr int LongestOperand = 10;
constexpr int LongestSearch = 80;
constexpr char FileDescription[] = "QORN";
constexpr char FileExtension[] = "qorn";

QString AskFile(const QString& folder, FileUse use)
{
    return SelectFile(folder, FileDescription, FileExtension, use);
}

} // namespace

PLCEditorView::PLCEditorView(const PLCEditorOpenRequest& request)
    : m_editor(request.editorFlag), m_openPath(request.path),
      m_archivedPath(request.isArchived ? request.path : QString()),
      m_canvas(new PLCCanvas(
          m_editor, [this] { Refresh(); },
          [this](QPoint point) { Scroller().ensureVisible(point.x(), point.y(), 0, 0); }))
{
    if (request.deviceIndex >= 0)
        m_controller = GetDevice(request.deviceIndex).Id();
    Tabs().setFocusPolicy(Qt::NoFocus);
    SetCanvas(*m_canvas);
    HandleFileCommands();
    HandleInsertCommands();
    HandleItemCommands();
}

void PLCEditorView::OnInitialUpdate()
{
    SheetEditorView::OnInitialUpdate();
    if (m_openPath.isEmpty())
        return;
    OnLoad();
    Refresh();
}

int PLCEditorView::FindController() const
{
    return m_controller ? FindDevice(m_controller->type, m_controller->specifier) : NoDevice;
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
        Save, [this] { OnSave(); }, canSave);
    Handle(
        SaveAs, [this] { SaveTo(AskFile(GetProgramFolders().setups, FileUse::Save)); }, canSave);
    Handle(
        Upload, [this] { OnUpload(); }, [this] { return FindController() >= 0 && CheckUserRight(Right::PlcEditor); });
    Handle(Settings, [this] { OnSettings(); });
    Handle(AddModule, [this] {
        if (const std::optional<int> index = AskNewSheetIndex())
            m_editor.InsertModule(*index);
    });
    Handle(
        RemoveModule, [this] { m_editor.RemoveCurrentModule(); },
        [this] { return m_editor.Program().modules.size() > 1; });
    // Only its dialogs have help.
    Commands().Handle(Cmd::Help,
                      [] { QApplication::activeModalWidget() ? OpenManualAtTopic(text::PlcEditorTopic.id) : void(); });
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

void PLCEditorView::OnLoad()
{
    QString file = std::exchange(m_openPath, {});
    if (file.isEmpty())
        file = AskFile(GetProgramFolders().setups, FileUse::Open);
    if (PLCProgram program; !file.isEmpty() && program.Load(file))
        m_editor.TakeLoaded(std::move(program));
}

void PLCEditorView::OnSave()
{
    const QString& path = m_editor.Program().path;
    SaveTo(path == m_archivedPath || path.isEmpty() ? AskFile(GetProgramFolders().setups, FileUse::Save) : path);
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
    const DeviceInterfaceData& device = GetDevice(FindController());
    if (AskQuestion(Format("%s --> %s   %s", text::UploadProgramQuestion, device.name, device.comment)) !=
        REQ_CONFIRMED)
        return;
    const QString& path = m_editor.Program().path;
    if (!SaveTo(path.isEmpty() ? AskFile(GetProgramFolders().work, FileUse::Save) : path))
        return;
    // The question may have been open for long.
    const int controller = FindController();
    if (controller < 0)
        return ServiceMessage(text::OperationFailed);
    DeviceCommandBlock block(DEV_CMD_QORN_TRANSFER, controller);
    block.fileName = m_editor.Program().path;
    ProcessDeviceCommand(nullptr, block);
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
    if (ParentFrame())
        ParentFrame()->setWindowTitle(Format("%s  %s", text::PlcEditorTitle, m_editor.Program().path).trimmed());
    m_canvas->FitToItems();
    SheetEditorView::Refresh();
}

QStringList PLCEditorView::SheetNames() const
{
    QStringList names;
    for (const PLCModule& module : m_editor.Program().modules)
        names += module.name.isEmpty() ? Format("%s%d", text::ModuleColumn, names.size() + 1) : module.name;
    return names;
}
