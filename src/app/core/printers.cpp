#include "app/core/printers.h"

#include "common/busy.h"
#include "common/connector.h"
#include "common/format.h"
#include "common/system/program_state.h"
#include "engine/audit/audit_trail.h"
#include "engine/hooks/remote_client.h"
#include "engine/settings/startup/startup_settings.h"
#include "toolkit/printing/enum_printers.h"

#include <QPrintDialog>
#include <QPrinter>

Printers::Printers() : m_list(std::make_unique<CEnumPrinters>()) {}

Printers::~Printers() = default;

void Printers::RestorePrinterSettings()
{
    RefreshPrinterList();
    if (GetPrinterCount() > 0)
        m_chosen = m_default = m_list->RestorePrinterConfig(ApplicationPrinter());
}

void Printers::SavePrinterSettings()
{
    if (!ApplicationPrinter().name.isEmpty())
        CEnumPrinters::SavePrinterConfig(ApplicationPrinter());
}

void Printers::RefreshPrinterList()
{
    const WaitCursor cursor;
    m_list->Refresh(!Startup()->options.Has(ProgramOption::LocalPrintersOnly));
}

int Printers::GetPrinterCount() const
{
    return m_list->GetPrinterCount();
}

bool Printers::SelectPrinterByName(const QString& name)
{
    if (GetPrinterCount() == 0)
        return false;
    const QString wanted = name.isEmpty() ? m_default : name;
    if (std::exchange(m_chosen, wanted) == wanted || m_list->SetPrinterByName(ApplicationPrinter(), wanted))
        return true;
    m_chosen = m_default;
    m_list->SetPrinterByName(ApplicationPrinter(), m_default);
    return false;
}

bool Printers::SelectDefaultPrinter()
{
    m_chosen.clear();
    return SelectPrinterByName(m_default);
}

void Printers::DoPrinterSetup(QWidget* parent)
{
    RefreshPrinterList();
    QPrinter printer;
    ApplicationPrinter().ApplyTo(printer);
    QPrintDialog dialog(&printer, parent);
    dialog.setOptions(QAbstractPrintDialog::PrintShowPageSize);
    if (dialog.exec() != QDialog::Accepted)
        return;
    ApplicationPrinter() = PrinterSettings::From(printer);
    SavePrinterSettings();
    m_chosen = ApplicationPrinter().name;
    const QString previous = std::exchange(m_default, m_chosen);
    if (previous == m_default)
        return;
    TheAuditTrail().LogAction(AuditAction::PrinterChanged, {}, {.text = Format("%s (%s)", m_default, previous)});
    if (IsServiceClient())
        Connected<RemoteClient>().ZClientSendMessage(LocalServiceConnection, ZSERV_MSG_SELECT_PRINTER,
                                                     {.text = ToCodePage(m_default) + '\0'});
}
