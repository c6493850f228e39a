#include "drivers/w750/ui/setup_dialogs.h"

#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "common/texts.h"
#include "drivers/w750/ui/texts.h"
#include "toolkit/lists/dialogs/dialog_list.h"

namespace {

enum Column : int {
    Number,
    Start,
    Count,
    Type
};

constexpr int ShortReferenceBase = 10000;
constexpr int LongReferenceBase = 100000;

/// What a reference such as 40001 or 300017 names. Nothing for one without an area.
struct Reference {
    W750ModbusArea area;
    int reg;
};
std::optional<Reference> ParseReference(const QString& text)
{
    const int number = LeadingInt(text) - 1;
    const int base = number >= LongReferenceBase ? LongReferenceBase : ShortReferenceBase;
    const int reg = number % base;
    constexpr std::array Areas{W750ModbusArea::Coils, W750ModbusArea::DiscreteInputs, W750ModbusArea::InputRegisters,
                               W750ModbusArea::HoldingRegisters};
    const int digit = number / base;
    if (number < 0 || digit < 1 || digit > std::ssize(Areas) || reg > 0xFFFF)
        return std::nullopt;
    return Reference{Areas.at(digit - 1), reg};
}

/// The position in a list that ascends; of a value in between, the next higher one.
Bound<int> BaudRateChoice(std::uint16_t& tenth)
{
    static constexpr std::array<std::uint16_t, 10> Rates{30, 60, 120, 240, 480, 960, 1920, 3840, 5760, 11520};
    return {[&tenth] {
                const auto found = std::ranges::lower_bound(Rates, tenth);
                return static_cast<int>(std::min<std::ptrdiff_t>(found - Rates.begin(), Rates.size() - 1));
            },
            [&tenth](int choice) { tenth = Rates.at(choice); }};
}

Bound<int> BitCountChoice(std::uint8_t& bits, int fewest)
{
    return {[&bits, fewest] { return std::clamp(bits - fewest, 0, 1); },
            [&bits, fewest](int choice) { bits = static_cast<std::uint8_t>(choice + fewest); }};
}

} // namespace

DialogQORNMBAddress::DialogQORNMBAddress(W750ModbusRegisterList& registers)
    : XDialog("Configuration of read commands"), m_registers(registers), m_list(new DialogListCtrl)
{
    constexpr int VisibleChoices = 12;
    constexpr int NumberLength = 6;
    m_list->gridLines = true;
    m_list->AddColumn("#", 60, Qt::AlignHCenter);
    m_list->AddColumn(LoadResourceText(text::Start), 80);
    m_list->AddColumn(LoadResourceText(text::SearchCount), 60);
    m_list->AddColumn("Format", 140);
    for (const W750ModbusRange& range : registers) {
        const bool isUsed = range.count > 0;
        const int row = m_list->AddRow({QString::number(m_list->GetItemCount() + 1),
                                        isUsed ? FormatModbusAddress(range.Area(), range.first) : QString(),
                                        isUsed ? QString::number(range.count) : QString()});
        for (const int column : {Start, Count}) {
            m_list->SetCellEditable(row, column);
            m_list->SetCellTextLimit(row, column, NumberLength);
        }
        m_list->SetCellCombo(row, Type, true, W750ValueTypeNames(), VisibleChoices, range.ValueType());
    }
    Body().Add(IdList, m_list);
}

bool DialogQORNMBAddress::OnValidate()
{
    m_list->CommitEdit();
    W750ModbusRegisterList edited = m_registers;
    for (int row = 0; row < m_list->GetItemCount(); ++row) {
        W750ModbusRange& range = edited.at(row);
        W750ModbusArea area = range.Area();
        if (const QString start = m_list->GetCellText(row, Start).trimmed(); !start.isEmpty()) {
            const std::optional<Reference> reference = ParseReference(start);
            if (!reference)
                return Refuse(m_list, Format(text::InputErrorInLine, row + 1));
            area = reference->area;
            range.first = static_cast<std::uint16_t>(reference->reg);
        }
        const int count = LeadingInt(m_list->GetCellText(row, Count));
        range.count = static_cast<std::uint8_t>(std::clamp(count, 0, W750ModbusRange::MaxValues));
        range.SetTypeAndArea(std::max(m_list->FindComboEntry(row, Type), 0), area);
    }
    m_registers = edited;
    return true;
}

DialogQORNRTUComSettings::DialogQORNRTUComSettings(int number, W750SetupPort& port) : XDialog(Format("Com%d:", number))
{
    Body().Choice(IdBaudRate, "Baud rate:", BaudRateChoice(port.baudRate),
                  {"300", "600", "1200", "2400", "4800", "9600", "19200", "38400", "57600", "115200"});
    Body().Choice(IdParity, "Parity:", port.parity, {"None", "Odd", "Even"});
    Body().Choice(IdDataBits, "Data bits:", BitCountChoice(port.dataBits, 7), {"7", "8"});
    Body().Choice(IdStopBits, "Stop bits:", BitCountChoice(port.stopBits, 1), {"1", "2"});
    Body().Choice(IdLineType, "Type:", port.lineType, {"RS485", "RS422", "RS232"});
}
