#include "features/value_windows/ui/statistics/statistic_printing.h"

#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/texts.h"
#include "common/time/clock.h"
#include "common/time/time_text.h"
#include "engine/project/model/project.h"
#include "features/value_windows/paint/statistics/statistic_table.h"
#include "toolkit/dialogs/auto_logout.h"
#include "toolkit/printing/enum_printers.h"
#include "toolkit/style/toolkit_context.h"

#include <QPrintDialog>
#include <QPrinter>

namespace {

PrinterSettings SettingsOfPrinter(const QString& name)
{
    PrinterSettings settings = ApplicationPrinter();
    if (!name.isEmpty()) {
        CEnumPrinters printers;
        printers.Refresh(true);
        printers.SetPrinterByName(settings, name);
    }
    settings.orientation = PrinterOrientation::Landscape; // An upright page would lose the last columns.
    return settings;
}

bool AskForPrinter(QPrinter& printer)
{
    QPrintDialog dialog(&printer, TheToolkitContext().mainFrame);
    dialog.setOption(QAbstractPrintDialog::PrintPageRange, false);
    CancelAtAutoLogout(dialog);
    return dialog.exec() == QDialog::Accepted;
}

} // namespace

bool PrintStatistics(CProject& project, const MultiFramePrintJob& job, PrinterChoice choice)
{
    const ProjectUse use(project);
    QPrinter printer(QPrinter::HighResolution);
    SettingsOfPrinter(job.printerName).ApplyTo(printer);
    printer.setDocName(Format("ZELK Statistic %s %s", GetFileBaseName(project.files.path),
                              ExpandTimePlaceholders(GetLocalTimeSeconds(), "$Y2$M$D $H$I$S")));
    if (choice == PrinterChoice::AskUser && !AskForPrinter(printer))
        return false;
    const bool printed = PrintStatisticPages(project, job, printer) > 0;
    if (!printed)
        ServiceMessage(text::OperationFailed);
    return printed;
}
