#include "answers/printouts.h"

#include "answers/measure.h"
#include "common/connector.h"
#include "engine/hooks/automatic_export.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "features/export/paint/export_listing.h"
#include "features/export/text_export.h"
#include "features/print_jobs/paint/recorded_contents.h"
#include "features/project_editor/config_session.h"
#include "features/project_editor/grid_cells.h"
#include "features/project_editor/paint/config_printout.h"
#include "features/value_windows/paint/statistics/statistic_table.h"
#include "trend/samples.h"

#include <QPdfWriter>
#include <QTemporaryDir>

#include <cstdio>

namespace {

constexpr int Rows = 50'000;
constexpr TimeRange Range{Start, Start + (Rows - 1) * Interval};

void Print(const QByteArray& name, const std::function<std::unique_ptr<PageContent>()>& make)
{
    const QTemporaryDir folder;
    Measure(name, [&] {
        QPdfWriter pdf(folder.filePath("printout.pdf"));
        const std::unique_ptr<PageContent> content = make();
        if (!PrintPages(pdf, *content, nullptr, {.showsProgress = true}))
            std::puts("It was not printed.");
    });
}

} // namespace

void MeasurePrintouts(CProject& recorded, const QString& manyChannels)
{
    Print("a printed table of 50,000 rows", [&] {
        return std::make_unique<NumPrintout>(MakeNumTable(recorded, Range, {}),
                                             NumPrintJob{Range, PrintedPositions(recorded, {})});
    });
    Print("a printed listing of 50,000 rows", [&] {
        ExportJob job{.range = Range};
        for (const Channel& channel : recorded.channels)
            job.channels.push_back(channel.number);
        ExportRows rows(recorded, job);
        rows.ShowProgress();
        return std::make_unique<ExportListing>(recorded, job.settings, rows);
    });

    const QTemporaryDir folder;
    Measure("an export of 10 million samples", [&] {
        ExportJob job{.range = {Start, Start + Scans * Interval}};
        for (const Channel& channel : recorded.channels)
            job.channels.push_back(channel.number);
        if (!WriteExportFile(recorded, job, folder.filePath("export.txt")))
            std::puts("It was not exported.");
    });
    Measure("an automatic one before a change", [&] {
        AutomaticExport& exports = Connected<AutomaticExport>();
        exports.QueueExport(recorded, {});
        exports.FinishExports(recorded);
    });

    const std::shared_ptr<CProject> project = OpenProjectDocument(manyChannels);
    const std::shared_ptr<ConfigSession> session = project ? OpenConfigSession(*project) : nullptr;
    if (!session)
        return;
    Print("a printed configuration", [&] {
        PrintSelection selection;
        selection.printColumns = GetColumnOrder(project->settings.columns);
        selection.printBasicPage = selection.printAlarmPages = selection.printOutputPages =
            selection.printOptionsPages = true;
        return std::make_unique<ConfigPrintout>(*session, selection);
    });
    CloseConfigSession(*session);
    Print("a printed statistic", [&] {
        MultiFramePrintJob job{.range = Range, .scanCount = Rows};
        SelectStatisticChannels(*project, job, {});
        BuildStatisticColumns(*project, job, {});
        job.results.resize(project->channels.Count());
        return std::make_unique<StatisticPrintout>(*project, std::move(job));
    });
    CloseProject(*project);
}
