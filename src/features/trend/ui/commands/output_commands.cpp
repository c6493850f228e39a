#include "common/connector.h"
#include "common/log/guarded.h"
#include "common/prompts.h"
#include "common/system/program_folders.h"
#include "engine/settings/users/user_access.h"
#include "features/trend/paint/output/trend_export.h"
#include "features/trend/paint/output/trend_printing.h"
#include "features/trend/texts.h"
#include "features/trend/ui/commands/graph_commands.h"
#include "features/trend/ui/dialogs/trend_print_dialog.h"
#include "features/trend/ui/window/graph_view.h"
#include "toolkit/frames/frame_host.h"
#include "toolkit/printing/enum_printers.h"

#include <QPrintDialog>
#include <QPrinter>

namespace {

struct ExportFormat {
    CommandId id;
    GraphicExportKind kind;
    Text filter;
    Text title;
    const char* extension;
};

constexpr ExportFormat FileFormats[] = {
    {GraphCmd::ExportMetafile, GraphicExportKind::Metafile, text::MetafileFilter, text::SaveMetafileTitle, ".emf"},
    {GraphCmd::ExportBitmap, GraphicExportKind::Bitmap, text::FilterImages, text::SaveTrendBitmapTitle, ".bmp"},
    {GraphCmd::ExportJpeg, GraphicExportKind::Jpeg, text::TrendJpegFilter, text::SaveTrendBitmapTitle, ".jpg"},
};

void ExportToFile(GraphView& view, const ExportFormat& format)
{
    const QString file = ChooseFile({.kind = FilePrompt::Kind::Save,
                                     .title = format.title,
                                     .startFolder = GetProgramFolders().exports,
                                     .description = format.filter,
                                     .pattern = QString("*") + format.extension,
                                     .defaultExtension = format.extension});
    if (!file.isEmpty())
        view.PaintElsewhere([&] { ExportGraphic(view.State(), format.kind, file, view.size()); });
}

/// False when there is no printer or the user cancels.
bool SetUpPrinter(GraphView& view, QPrinter& printer)
{
    const GraphicPrintJobInfo* request = view.PrintRequest();
    PrinterSettings settings = ApplicationPrinter();
    if (request && !request->printer.isEmpty() && !CEnumPrinters::SetNewPrinter(settings, request->printer, {}, {}))
        return false;
    settings.ApplyTo(printer);
    printer.setDocName(TrendPrintJobName(view.State()));
    if (view.PrintsUnseen())
        return printer.outputFormat() == QPrinter::NativeFormat && printer.isValid();
    QPrintDialog dialog(&printer, view.window());
    dialog.setOption(QAbstractPrintDialog::PrintPageRange, false);
    return dialog.exec() == QDialog::Accepted;
}

bool PrintPages(GraphView& view)
{
    GraphState& state = view.State();
    if (!view.PrintRequest()) {
        state.printOptions.splitMode = GraphicPrintOptions::PageMode::PageCount;
        state.printOptions.pageCount = 1;
        if (!AskTrendPrintOptions(state.printOptions))
            return false;
    }
    QPrinter printer(QPrinter::HighResolution);
    bool printed = false;
    if (SetUpPrinter(view, printer))
        view.PaintElsewhere([&] { printed = PrintTrend(state, printer); });
    Connected<FrameHost>().SelectDefaultPrinter();
    return printed;
}

void GraphPrint(GraphView& view)
{
    GraphState& state = view.State();
    const bool printed = Guarded("GraphView::GraphPrint", [&] { return PrintPages(view); });
    if (state.printPending == PrintPending::None)
        return;
    state.printPending = PrintPending::Printed;
    view.ReleaseDataFiles();
    if (printed && state.deleteAfterPrint)
        DeletePrintedFile(state);
    view.CloseWindow();
}

} // namespace

void AddOutputCommands(GraphView& view)
{
    GraphState& state = view.State();
    const auto mayExport = [&state] { return CheckUserRight(Right::ExportPrint, &state.project); };
    view.Handle(
        GraphCmd::Print, [&view] { GraphPrint(view); },
        [&, mayExport] {
            return !state.redrawBusy && (state.printPending != PrintPending::None || (!view.locked && mayExport()));
        });
    view.Handle(
        GraphCmd::ExportClipboard,
        [&] { view.PaintElsewhere([&] { ExportGraphic(state, GraphicExportKind::Clipboard, {}, view.size()); }); },
        mayExport);
    for (const ExportFormat& format : FileFormats)
        view.Handle(
            format.id, [&view, &format] { ExportToFile(view, format); }, mayExport);
}
