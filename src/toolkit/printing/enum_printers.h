#pragma once

#include <QString>

#include <vector>

class QPrinter;

/// The numbers are those of the saved settings.
enum class PrinterOrientation {
    Portrait = 1,
    Landscape = 2
};

/// A chosen printer with its page settings. An empty name means the system's default printer.
struct PrinterSettings {
    static constexpr int PaperA4 = 9;

    QString name;
    QString driver;
    QString port;
    PrinterOrientation orientation = PrinterOrientation::Portrait;
    int paperSize = PaperA4; ///< The Windows paper number.
    int defaultSource = 0;   ///< The Windows paper source number; 0 leaves it to the printer.

    void ApplyTo(QPrinter& printer) const;
    /// The choice that a print or setup dialog left in `printer`.
    static PrinterSettings From(const QPrinter& printer);
};

/// The printer on which the program prints. GUI thread only.
PrinterSettings& ApplicationPrinter();

struct PrinterEntry {
    QString name;
    QString location;
    QString shareName;
    QString port;
    bool remote = false;
};

/// The system's print spooler. Tests put their own in its place.
class PrintSpooler {
public:
    virtual ~PrintSpooler() = default;

    virtual std::vector<PrinterEntry> Printers() const;
    /// Much quicker than to list them. True also for a print server that does not answer.
    virtual bool HasPrinters() const;
    /// Sets the printer's default page settings; false when the printer cannot be reached.
    virtual bool ReadDefaults(PrinterSettings& settings) const;
    /// Directs `printer` to the chosen printer; false when there is none.
    virtual bool Open(QPrinter& printer, const PrinterSettings& settings) const;
};

/// The list of installed printers, and the switch between them. GUI thread only.
class CEnumPrinters {
public:
    void Refresh(bool includeNetworkPrinters);
    void Clear() { m_printers.clear(); }
    void Enumerate(bool includeNetworkPrinters);

    int GetPrinterCount() const { return static_cast<int>(m_printers.size()); }
    /// These give "Error" for an index out of range.
    QString GetPrinterName(int index) const;
    QString GetPrinterLocation(int index) const;
    QString GetPrinterShareName(int index) const;
    QString GetPrinterPort(int index) const;
    bool IsPrinterInstalled(const QString& name) const;

    /// Replaces `settings` by the printer's defaults. A failure leaves them untouched.
    static bool SetNewPrinter(PrinterSettings& settings, const QString& name, const QString& driver,
                              const QString& port);
    bool SetPrinterByIndex(PrinterSettings& settings, int index) const;
    bool SetPrinterByName(PrinterSettings& settings, const QString& name) const;
    /// False for a number that is no PrinterOrientation.
    static bool SetOrientation(PrinterSettings& settings, int orientation);

    /// Writes the profile section "PrinterConfig"; false when no printer is chosen or the profile cannot be written.
    static bool SavePrinterConfig(const PrinterSettings& settings);
    /// Empty before the first setup.
    static QString SavedPrinterName();
    /// Returns the restored printer's name, or an empty text and changes nothing.
    QString RestorePrinterConfig(PrinterSettings& settings) const;

private:
    int IndexOf(const QString& name) const;
    QString Field(int index, QString PrinterEntry::*field) const;

    std::vector<PrinterEntry> m_printers;
};
