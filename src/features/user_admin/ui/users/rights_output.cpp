#include "features/user_admin/ui/users/rights_output.h"

#include "common/busy.h"
#include "common/connector.h"
#include "common/files/file_content.h"
#include "common/files/texts.h"
#include "common/system/program_folders.h"
#include "common/texts.h"
#include "features/user_admin/ui/users/rights_printout.h"
#include "platform/code_page.h"
#include "toolkit/dialogs/auto_logout.h"
#include "toolkit/frames/frame_host.h"
#include "toolkit/lists/texts.h"
#include "toolkit/printing/enum_printers.h"
#include "toolkit/printing/list_print_layout.h"
#include "toolkit/style/toolkit_context.h"
#include "workbench/texts.h"

#include <QPrintDialog>
#include <QPrinter>

namespace {

std::optional<RightsScope> AskScope()
{
    switch (ShowRequestDialog3(text::ZelkMessage, "Export of only users / user settings / all information", "Users",
                               "Settings", text::All)) {
    case REQ_YES:
        return RightsScope::UsersOnly;
    case REQ_ALTERNATIVE:
        return RightsScope::Settings;
    case REQ_NO:
        return RightsScope::All;
    default:
        return std::nullopt;
    }
}

bool PrintWithProgress(const RightsPrintout& printout, QPrinter& printer)
{
    const WaitCursor wait;
    FrameHost& host = Connected<FrameHost>();
    const bool printed = printout.Print(printer, host.PrintIdText(), [&host](int page, int total) {
        if (page == 1)
            host.ShowStatusProgress(total);
        host.SetStatusProgress(page);
    });
    host.HideStatusProgress();
    return printed;
}

} // namespace

void ExportRights(const RightsSelection& selection)
{
    const std::optional<RightsScope> scope = AskScope();
    if (!scope || selection.IsEmpty())
        return;
    const QString path = ChooseFile({.kind = FilePrompt::Kind::Save,
                                     .title = text::SelectExportFile,
                                     .startFolder = GetProgramFolders().exports,
                                     .description = text::ExportFiles,
                                     .pattern = "*.csv",
                                     .defaultExtension = "csv",
                                     .initialName = "zelkusers.csv"});
    if (!path.isEmpty() && !WriteWholeFile(path, ToCodePage(FormatRightsExport(selection, *scope))))
        ShowMessage(text::CannotWriteFile);
}

void PrintRights(const RightsSelection& selection)
{
    const std::optional<RightsScope> scope = AskScope();
    const auto choice = scope ? Connected<RightsPrintLayouts>().GetLayoutSelection() : std::nullopt;
    if (!choice || selection.IsEmpty())
        return;
    ListPrintLayout* layout = choice->get();
    if (layout && layout->IsMultiFrame()) {
        ShowMessage(text::GridMultipleFrames);
        return;
    }

    const RightsPrintout printout(selection, *scope, layout);
    QPrinter printer(QPrinter::HighResolution);
    ApplicationPrinter().ApplyTo(printer);
    printer.setDocName(printout.DocumentName());
    if (layout)
        printer.setPageOrientation(layout->IsLandscape() ? QPageLayout::Landscape : QPageLayout::Portrait);
    QPrintDialog dialog(&printer, DialogOwner());
    dialog.setOption(QAbstractPrintDialog::PrintPageRange, false);
    CancelAtAutoLogout(dialog);
    if (dialog.exec() == QDialog::Accepted && !PrintWithProgress(printout, printer))
        ShowMessage(text::OperationFailed);
    Connected<FrameHost>().SelectDefaultPrinter();
}
