#include "features/value_windows/ui/statistics/statistic_printing.h"

#include "common/format.h"
#include "common/time/clock.h"
#include "common/time/time_text.h"
#include "engine/project/model/project.h"
#include "features/value_windows/paint/statistics/statistic_table.h"

bool PrintStatistics(CProject& project, const MultiFramePrintJob& job, const QString& printId, const QString& dataFile,
                     const PageLayout* layout, const std::optional<QString>& printer)
{
    const ProjectUse use(project);
    const QString name =
        Format("ZELK Statistic %s %s", project.Name(), ExpandTimePlaceholders(GetLocalTimeSeconds(), "$Y2$M$D $H$I$S"));
    StatisticPrintout printout(project, job);
    // An upright plain page would lose the last columns.
    return PrintDocument({name, layout, printer, PrinterOrientation::Landscape}, printout,
                         printout.Scope(printId, dataFile));
}
