#pragma once

#include "toolkit/printing/enum_printers.h"

#include <algorithm>
#include <atomic>

class QWidget;

/// Which printer the application's printer settings describe. GUI thread only.
class Printers {
public:
    /// Start-up, in a service the first printout, and exit.
    void RestorePrinterSettings();
    /// Again, while the printer of the last setup is missing: one in the network may appear later than the program.
    void LookForDefaultPrinter();
    void SavePrinterSettings();

    void RefreshPrinterList();
    /// Any thread, these three. A program that is starting has yet to look for printers, as has a service that has
    /// printed nothing. Nor are they known while the print server has not answered.
    bool AreKnown() const { return m_count != Unknown; }
    int GetPrinterCount() const { return std::max<int>(m_count, 0); }
    bool HasPrinters() const { return m_count > 0; }

    /// An empty name is the default printer. One that is unknown, even after the list was read again, selects that
    /// too and gives false.
    bool SelectPrinterByName(const QString& name);
    /// With the page settings that it had at the start or after the last setup.
    bool SelectDefaultPrinter();
    /// Sets `printer` up as the application printer and, without `useDefaults`, shows the print dialog for it. False
    /// when the user cancels or, with `useDefaults`, there is no such printer.
    bool SelectPrinter(QPrinter& printer, bool useDefaults);
    PrinterOrientation GetPrinterOrientation() const { return ApplicationPrinter().orientation; }
    void SetPrinterOrientation(PrinterOrientation orientation) { ApplicationPrinter().orientation = orientation; }

    /// The command "Printer setup".
    void DoPrinterSetup(QWidget* parent);
    /// For the service, whose companion has run the setup. False for an unknown name.
    bool SetDefaultPrinter(const QString& name);

private:
    static constexpr int Unknown = -1;

    CEnumPrinters m_list;
    std::atomic<int> m_count = Unknown;
    PrinterSettings m_default;
};

Printers& ThePrinters();
