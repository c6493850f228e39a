#pragma once

#include <QString>

#include <memory>

class CEnumPrinters;
class QWidget;

/// Which printer the application's printer settings describe. GUI thread only.
class Printers {
public:
    Printers();
    ~Printers();

    /// Start-up and exit.
    void RestorePrinterSettings();
    void SavePrinterSettings();

    void RefreshPrinterList();
    int GetPrinterCount() const;
    /// An empty name is the default printer. An unknown one selects that too, and gives false.
    bool SelectPrinterByName(const QString& name);
    bool SelectDefaultPrinter();
    /// The command "Printer setup".
    void DoPrinterSetup(QWidget* parent);

private:
    std::unique_ptr<CEnumPrinters> m_list;
    QString m_chosen;
    QString m_default;
};
