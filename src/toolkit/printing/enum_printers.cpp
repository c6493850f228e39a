#include "toolkit/printing/enum_printers.h"

#include "common/connector.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/system/profile_section.h"
#include "toolkit/printing/print_server.h"

#include <QPrinter>
#include <QPrinterInfo>

#include <algorithm>
#include <array>
#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <utility>

namespace {

constexpr auto SectionName = "PrinterConfig";
constexpr auto NameValue = "PrinterName";
constexpr auto DriverValue = "Spooler";
constexpr auto PortValue = "Port";
constexpr auto OrientationValue = "Landscape";
constexpr auto PaperSizeValue = "Papersize";
constexpr auto SourceValue = "DefaultSource";

// Every printer is reached through the one spooler, but a saved choice needs a driver and a port.
constexpr auto SpoolerDriver = "winspool";
constexpr auto SpoolerPort = "CUPS";

using SourceNumber = std::pair<int, QPrinter::PaperSource>;
constexpr std::array PaperSources{SourceNumber{1, QPrinter::OnlyOne},        SourceNumber{2, QPrinter::Lower},
                                  SourceNumber{3, QPrinter::Middle},         SourceNumber{4, QPrinter::Manual},
                                  SourceNumber{5, QPrinter::Envelope},       SourceNumber{6, QPrinter::EnvelopeManual},
                                  SourceNumber{7, QPrinter::Auto},           SourceNumber{8, QPrinter::Tractor},
                                  SourceNumber{9, QPrinter::SmallFormat},    SourceNumber{10, QPrinter::LargeFormat},
                                  SourceNumber{11, QPrinter::LargeCapacity}, SourceNumber{14, QPrinter::Cassette},
                                  SourceNumber{15, QPrinter::FormSource}};

void DumpPrintHandles(const PrinterSettings& settings)
{
    WriteTrace("===================Dumping Print Object handles==============");
    WriteTrace(Format("dmDefaultSource      : %d", settings.defaultSource));
    WriteTrace(Format("DriverName      : %s", settings.driver));
    WriteTrace(Format("DeviceName      : %s", settings.name));
    WriteTrace(Format("OutputName      : %s", settings.port));
    WriteTrace("===================Dump Complete=============================");
}

} // namespace

void PrinterSettings::ApplyTo(QPrinter& printer) const
{
    if (!name.isEmpty())
        printer.setPrinterName(name);
    if (const QPageSize::PageSizeId paper = QPageSize::id(paperSize); paper != QPageSize::Custom)
        printer.setPageSize(QPageSize(paper));
    printer.setPageOrientation(orientation == PrinterOrientation::Landscape ? QPageLayout::Landscape
                                                                            : QPageLayout::Portrait);
    if (const auto source = std::ranges::find(PaperSources, defaultSource, &SourceNumber::first);
        source != PaperSources.end())
        printer.setPaperSource(source->second);
}

PrinterSettings PrinterSettings::From(const QPrinter& printer)
{
    const QPageLayout page = printer.pageLayout();
    const auto source = std::ranges::find(PaperSources, printer.paperSource(), &SourceNumber::second);
    return {.name = printer.printerName(),
            .driver = SpoolerDriver,
            .port = SpoolerPort,
            .orientation = page.orientation() == QPageLayout::Landscape ? PrinterOrientation::Landscape
                                                                        : PrinterOrientation::Portrait,
            .paperSize = page.pageSize().windowsId(),
            .defaultSource = source != PaperSources.end() ? source->first : 0};
}

PrinterSettings& ApplicationPrinter()
{
    static PrinterSettings settings;
    return settings;
}

std::vector<PrinterEntry> PrintSpooler::Printers() const
{
    struct Latest {
        std::mutex mutex;
        std::vector<PrinterEntry> entries;
    };
    static Latest& latest = *new Latest;
    const auto list = [] {
        std::vector<PrinterEntry> entries;
        for (const QPrinterInfo& info : QPrinterInfo::availablePrinters())
            entries.push_back({info.printerName(), info.location(), {}, SpoolerPort, info.isRemote()});
        const std::scoped_lock lock(latest.mutex);
        latest.entries = entries;
    };
    std::unique_lock lock(latest.mutex);
    const PrinterHaste haste = latest.entries.empty() ? PrinterHaste::Needed : PrinterHaste::CanWait;
    lock.unlock();
    AskPrintServer(list, haste);
    lock.lock();
    return latest.entries;
}

bool PrintSpooler::HasPrinters() const
{
    const auto found = std::make_shared<std::atomic<bool>>(true);
    AskPrintServer([found] { *found = !QPrinterInfo::availablePrinterNames().isEmpty(); }, PrinterHaste::CanWait);
    return *found;
}

bool PrintSpooler::ReadDefaults(PrinterSettings& settings) const
{
    const auto paperSize = std::make_shared<std::optional<int>>();
    const auto read = [paperSize, name = settings.name, usual = settings.paperSize] {
        if (const QPrinterInfo info = QPrinterInfo::printerInfo(name); !info.isNull())
            *paperSize = info.defaultPageSize().isValid() ? info.defaultPageSize().windowsId() : usual;
    };
    if (!AskPrintServer(read) || !*paperSize)
        return false;
    settings.paperSize = **paperSize;
    return true;
}

bool PrintSpooler::Open(QPrinter& printer, const PrinterSettings& settings) const
{
    settings.ApplyTo(printer);
    return printer.outputFormat() == QPrinter::NativeFormat && printer.isValid();
}

void CEnumPrinters::Refresh(bool includeNetworkPrinters)
{
    Clear();
    Enumerate(includeNetworkPrinters);
}

void CEnumPrinters::Enumerate(bool includeNetworkPrinters)
{
    std::vector<PrinterEntry> found = Connected<PrintSpooler>().Printers();
    std::ranges::stable_sort(found, {}, &PrinterEntry::remote);
    for (PrinterEntry& entry : found) {
        if (IsPrinterInstalled(entry.name) || (entry.remote && !includeNetworkPrinters))
            continue;
        if (entry.remote)
            entry.shareName = entry.name;
        else
            WriteTraceText(entry.name);
        m_printers.push_back(entry);
    }
}

QString CEnumPrinters::Field(int index, QString PrinterEntry::*field) const
{
    return index >= 0 && index < GetPrinterCount() ? m_printers[static_cast<std::size_t>(index)].*field : "Error";
}

QString CEnumPrinters::GetPrinterName(int index) const
{
    return Field(index, &PrinterEntry::name);
}

QString CEnumPrinters::GetPrinterLocation(int index) const
{
    return Field(index, &PrinterEntry::location);
}

QString CEnumPrinters::GetPrinterShareName(int index) const
{
    return Field(index, &PrinterEntry::shareName);
}

QString CEnumPrinters::GetPrinterPort(int index) const
{
    return Field(index, &PrinterEntry::port);
}

int CEnumPrinters::IndexOf(const QString& name) const
{
    const auto found = std::ranges::find(m_printers, name, &PrinterEntry::name);
    return found != m_printers.end() ? static_cast<int>(found - m_printers.begin()) : -1;
}

bool CEnumPrinters::IsPrinterInstalled(const QString& name) const
{
    return IndexOf(name) >= 0;
}

bool CEnumPrinters::SetNewPrinter(PrinterSettings& settings, const QString& name, const QString& driver,
                                  const QString& port)
{
    WriteTrace("SNP1");
    WriteTrace(name);
    WriteTrace("Current printer");
    DumpPrintHandles(settings);

    PrinterSettings chosen{name, driver, port};
    if (!Connected<PrintSpooler>().ReadDefaults(chosen)) {
        WriteTrace("SNP2");
        return false;
    }
    WriteTrace("New printer");
    DumpPrintHandles(chosen);
    settings = chosen;
    WriteTrace("SNP8");
    return true;
}

bool CEnumPrinters::SetPrinterByIndex(PrinterSettings& settings, int index) const
{
    return index >= 0 && index < GetPrinterCount() &&
           SetNewPrinter(settings, GetPrinterName(index), SpoolerDriver, GetPrinterPort(index));
}

bool CEnumPrinters::SetPrinterByName(PrinterSettings& settings, const QString& name) const
{
    return SetPrinterByIndex(settings, IndexOf(name));
}

bool CEnumPrinters::SetOrientation(PrinterSettings& settings, int orientation)
{
    const auto wanted = static_cast<PrinterOrientation>(orientation);
    if (wanted != PrinterOrientation::Portrait && wanted != PrinterOrientation::Landscape)
        return false;
    settings.orientation = wanted;
    return true;
}

bool CEnumPrinters::SavePrinterConfig(const PrinterSettings& settings)
{
    const ProfileSection section(SectionName);
    return !settings.name.isEmpty() && section.WriteText(NameValue, settings.name) &&
           section.WriteText(DriverValue, settings.driver) && section.WriteText(PortValue, settings.port) &&
           section.WriteInt(OrientationValue, static_cast<int>(settings.orientation)) &&
           section.WriteInt(PaperSizeValue, settings.paperSize) &&
           section.WriteInt(SourceValue, settings.defaultSource);
}

QString CEnumPrinters::SavedPrinterName()
{
    return ProfileSection(SectionName).ReadText(NameValue);
}

QString CEnumPrinters::RestorePrinterConfig(PrinterSettings& settings) const
{
    const ProfileSection section(SectionName);
    const QString name = SavedPrinterName();
    const QString driver = section.ReadText(DriverValue);
    const QString port = section.ReadText(PortValue);
    if (driver.isEmpty() || port.isEmpty() || !IsPrinterInstalled(name) || !SetNewPrinter(settings, name, driver, port))
        return {};
    SetOrientation(settings, section.ReadInt(OrientationValue, static_cast<int>(PrinterOrientation::Portrait)));
    settings.paperSize = section.ReadInt(PaperSizeValue, PrinterSettings::PaperA4);
    settings.defaultSource = section.ReadInt(SourceValue, 0);
    return name;
}
