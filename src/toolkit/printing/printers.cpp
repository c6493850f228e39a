#include "toolkit/printing/printers.h"

#include "common/busy.h"
#include "common/connector.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/strings/stored_text.h"
#include "common/system/program_state.h"
#include "common/texts.h"
#include "engine/audit/audit_trail.h"
#include "engine/hooks/remote_client.h"
#include "engine/settings/files/file_selection.h"
#include "engine/settings/startup/startup_settings.h"
#include "toolkit/dialogs/file_dialog.h"
#include "toolkit/dialogs/qt_dialogs.h"
#include "toolkit/printing/print_server.h"
#include "toolkit/printing/texts.h"
#include "toolkit/style/toolkit_context.h"

#include <QAbstractButton>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QLineEdit>
#include <QPrintDialog>
#include <QPrinter>
#include <QPushButton>

#include <optional>

namespace {

/// Qt's dialog for the name of a PDF file would let everybody delete and rename the program's own files, and proposes
/// a name under X11 only.
void ChooseFilesInOwnDialog(QPrintDialog& dialog)
{
    const auto* browse = dialog.findChild<QAbstractButton*>("fileBrowser");
    auto* name = dialog.findChild<QLineEdit*>("filename");
    if (!browse || !name)
        return;
    if (name->text().endsWith(u'/')) {
        const QString document = MakeValidFileName(dialog.printer()->docName());
        name->setText(name->text() + (document.isEmpty() ? "print" : document) + ".pdf");
    }
    QObject::disconnect(browse, &QAbstractButton::clicked, nullptr, nullptr);
    QObject::connect(browse, &QAbstractButton::clicked, name, [name] {
        const QString file = SelectFile({}, "PDF", "pdf", FileUse::Save, name->text());
        if (!file.isEmpty())
            name->setText(file);
    });
}

/// True for its OK. Until its user chooses a paper, Qt's dialog goes back to the one that the printer has preset.
bool ExecKeepingPaper(QPrintDialog& dialog)
{
    QPrinter& printer = *dialog.printer();
    const QString name = ApplicationPrinter().name;
    std::optional<QPageSize> paper;
    if (!name.isEmpty())
        paper = printer.pageLayout().pageSize();
    const auto isKept = [&] { return paper && printer.printerName() == name; };
    const QObject meanwhile;
    if (const auto* properties = dialog.findChild<QAbstractButton*>("properties")) {
        // Queued, and so done when the properties have been opened; the click returns when they have been closed.
        QObject::connect(
            properties, &QAbstractButton::released, &meanwhile,
            [&] {
                auto* papers = dialog.findChild<QComboBox*>("pageSizeCombo");
                if (const int row = papers && isKept() ? papers->findText(paper->name()) : -1; row >= 0)
                    papers->setCurrentIndex(row);
            },
            Qt::QueuedConnection);
        QObject::connect(properties, &QAbstractButton::clicked, &meanwhile, [&] {
            if (const auto* opened = dialog.findChild<QDialog*>(); opened && opened->result() == QDialog::Accepted)
                paper.reset();
        });
    }
    const bool accepted = dialog.exec() == QDialog::Accepted;
    if (isKept())
        printer.setPageSize(*paper);
    return accepted;
}

} // namespace

Printers& ThePrinters()
{
    static Printers printers;
    return printers;
}

void Printers::RestorePrinterSettings()
{
    RefreshPrinterList();
    m_default = {};
    m_list.RestorePrinterConfig(m_default);
    SelectDefaultPrinter();
}

void Printers::LookForDefaultPrinter()
{
    if (!AreKnown() || (m_default.name.isEmpty() && !CEnumPrinters::SavedPrinterName().isEmpty()))
        RestorePrinterSettings();
}

void Printers::SavePrinterSettings()
{
    if (!ApplicationPrinter().name.isEmpty())
        CEnumPrinters::SavePrinterConfig(ApplicationPrinter());
}

void Printers::RefreshPrinterList()
{
    const WaitCursor cursor;
    m_list.Refresh(!Startup()->options.Has(ProgramOption::LocalPrintersOnly));
    m_count = m_list.GetPrinterCount() == 0 && !DoesPrintServerAnswer() ? Unknown : m_list.GetPrinterCount();
}

bool Printers::SelectPrinterByName(const QString& name)
{
    if (name.isEmpty() || name == m_default.name)
        return SelectDefaultPrinter();
    if (!m_list.IsPrinterInstalled(name))
        RefreshPrinterList();
    if (name == ApplicationPrinter().name || m_list.SetPrinterByName(ApplicationPrinter(), name))
        return true;
    SelectDefaultPrinter();
    return false;
}

bool Printers::SelectDefaultPrinter()
{
    ApplicationPrinter() = m_default;
    return HasPrinters();
}

bool Printers::SelectPrinter(QPrinter& printer, bool useDefaults)
{
    const bool reached = Connected<PrintSpooler>().Open(printer, ApplicationPrinter());
    if (useDefaults)
        return reached;
    // Also without a printer: the dialog can write a PDF file.
    QPrintDialog dialog(&printer, DialogOwner());
    dialog.setOption(QAbstractPrintDialog::PrintPageRange, false);
    ChooseFilesInOwnDialog(dialog);
    AdoptQtDialog(dialog, text::PrintingTopic.id);
    return ExecKeepingPaper(dialog) && (printer.outputFileName().isEmpty() || MayWriteOver(printer.outputFileName()));
}

bool Printers::SetDefaultPrinter(const QString& name)
{
    if (!AreKnown())
        RestorePrinterSettings();
    if (!SelectPrinterByName(name))
        return false;
    m_default = ApplicationPrinter();
    return true;
}

void Printers::DoPrinterSetup(QWidget* parent)
{
    if (!CanMakePrinter())
        return;
    RefreshPrinterList();
    LookForDefaultPrinter();
    QPrinter printer;
    ApplicationPrinter().ApplyTo(printer);
    QPrintDialog dialog(&printer, parent);
    dialog.setOptions(QAbstractPrintDialog::PrintShowPageSize);
    // Qt's title and button say "Print".
    dialog.setWindowTitle("Printer setup");
    if (const auto* buttons = dialog.findChild<QDialogButtonBox*>()) {
        buttons->button(QDialogButtonBox::Ok)->setText(LoadResourceText(text::Ok));
        // Its "Options", such as copies and pages, are for a single printout and would not be kept.
        for (QAbstractButton* button : buttons->buttons()) {
            if (buttons->buttonRole(button) == QDialogButtonBox::ResetRole)
                button->hide();
        }
    }
    AdoptQtDialog(dialog, text::PrintingTopic.id);
    if (!ExecKeepingPaper(dialog))
        return;
    ApplicationPrinter() = PrinterSettings::From(printer);
    SavePrinterSettings();
    const QString previous = std::exchange(m_default, ApplicationPrinter()).name;
    if (previous == m_default.name)
        return;
    TheAuditTrail().LogAction(AuditAction::PrinterChanged, {}, {.text = Format("%s (%s)", m_default.name, previous)});
    if (IsServiceClient())
        Connected<RemoteClient>().ZClientSendMessage(LocalServiceConnection, ZSERV_MSG_SELECT_PRINTER,
                                                     {.text = ToStoredText(m_default.name)});
}
