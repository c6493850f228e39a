#include "common/log/guarded.h"
#include "common/prompts.h"
#include "common/system/program_folders.h"
#include "engine/project/change/channel_watch.h"
#include "engine/project/model/project.h"
#include "engine/project/scan/time_base.h"
#include "engine/settings/startup/last_settings.h"
#include "engine/settings/users/user_access.h"
#include "features/printing/ui/layout_selection.h"
#include "features/trend/paint/output/trend_export.h"
#include "features/trend/paint/output/trend_printing.h"
#include "features/trend/paint/state/graph_axes.h"
#include "features/trend/texts.h"
#include "features/trend/ui/commands/graph_commands.h"
#include "features/trend/ui/window/graph_view.h"
#include "toolkit/printing/print_document.h"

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
        view.PaintElsewhere(format.title, [&] { ExportGraphic(view.State(), format.kind, file, view.size()); });
}

/// The user's layout and options. `range` gets the times if they were changed. False when there is to be no printout.
bool AskLayout(GraphState& state, std::optional<TimeRange>& range)
{
    const bool relative = state.displayType != DisplayType::AbsoluteTime;
    const double shift = relative ? ToRelativeTime(0, AxisOrigin(state)) : 0;
    const TimeRange visible = VisibleTimes(state);
    const TimeRange offered{visible.first + shift, visible.last + shift};
    LayoutPrintOptions options{state.printOptions, offered, relative, state.online || !state.HasTimeAxis()};
    options.pages.splitMode = GraphicPrintOptions::PageMode::PageCount;
    options.pages.pageCount = 1;
    options.pages.optionBit = LastSettings()->trendPrintOption != 0;
    const PrintLayoutSlot slot = state.online ? PrintLayoutSlot::OnlineTrend : PrintLayoutSlot::OfflineGraphic;
    if (!GetLayoutSelection(state.printLayout, {&state.project, slot, false, &options}))
        return false;

    state.printOptions = options.pages;
    ChangeLastSettings([&](LastSettingsInfo& last) { last.trendPrintOption = options.pages.optionBit; });
    if (options.range.first != offered.first || options.range.last != offered.last)
        range = {options.range.first - shift, options.range.last - shift};
    return true;
}

bool LoadRequestedLayout(GraphState& state, const GraphicPrintJobInfo& request)
{
    const auto loaded = LoadPageLayout(request.layoutFile, state.project, PrintLayoutSlot::OfflineGraphic);
    QStringList texts;
    if (loaded && !AskLayoutInputTexts(loaded->layout, texts))
        return false;
    state.printLayout = loaded ? std::make_shared<FilledLayout>(loaded->layout, texts) : nullptr;
    return true;
}

bool PrintPages(GraphView& view)
{
    GraphState& state = view.State();
    const ProjectUse use(state.project);
    const ChannelWatch channels(state.project);
    const GraphicPrintJobInfo* request = view.PrintRequest();
    std::optional<TimeRange> range;
    if (request ? !LoadRequestedLayout(state, *request) : !AskLayout(state, range))
        return false;
    const DocumentSetup setup{.name = TrendPrintJobName(state),
                              .layout = state.printLayout.get(),
                              .printer =
                                  request && view.PrintsUnseen() ? std::optional(request->printer) : std::nullopt};
    bool printed = false;
    const bool sent = PrintDocument(setup, [&](QPagedPaintDevice& printer) {
        const bool cancelled = !view.PaintElsewhere("Printing...", [&] {
            printed = PrintTrend(state, printer, setup.layout, MakePrintScope(nullptr).printId, range);
        });
        if (cancelled)
            RemovePrintedFile(printer);
        return printed || (cancelled && !channels.WereReplaced());
    });
    return sent && printed;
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
        [&] {
            view.PaintElsewhere("Export graphic to clipboard",
                                [&] { ExportGraphic(state, GraphicExportKind::Clipboard, {}, view.size()); });
        },
        mayExport);
    for (const ExportFormat& format : FileFormats)
        view.Handle(
            format.id, [&view, &format] { ExportToFile(view, format); }, mayExport);
}
