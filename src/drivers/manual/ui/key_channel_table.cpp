#include "drivers/manual/ui/key_channel_table.h"

#include "common/numbers/number_text.h"
#include "common/numbers/numeric.h"
#include "common/texts.h"
#include "drivers/kit/device_channels.h"
#include "workbench/dialogs/texts.h"

namespace {

constexpr QSize TableSize(365, 240);

std::optional<float> ReadTypedValue(const QString& text)
{
    bool isNumber = false;
    const double number = ParseFloatValue(text, &isNumber);
    // The parser gives its largest number for all that a float cannot hold.
    const bool isValue = isNumber && !text.trimmed().isEmpty() && std::abs(number) < LargestFloat;
    return isValue ? std::optional(static_cast<float>(number)) : std::nullopt;
}

} // namespace

KeyChannelTable::KeyChannelTable(KeyChannels channels, DeviceDialogMode mode) : m_mode(mode)
{
    gridLines = true;
    headerChecks = false;
    setMinimumSize(TableSize);
    AddColumn("#", 40);
    AddColumn(LoadResourceText(text::ScalingNameColumn), 100);
    AddColumn(LoadResourceText(text::Value), 100);
    AddColumn(LoadResourceText(text::Unit), 100);
    SetChannels(std::move(channels));
}

void KeyChannelTable::SetChannels(KeyChannels channels)
{
    DeleteAllRowsAndData();
    m_channels = std::move(channels);
    for (const KDChannelInfo& channel : m_channels) {
        const int row =
            AddRow({QString::number(GetItemCount() + 1), channel.name, FloatToString(channel.value), channel.unit});
        for (const Column column : {Name, Value, Unit}) {
            const bool isOpenValue = m_mode == DeviceDialogMode::ValuesOnly && column == Value;
            SetCellEditable(row, column, m_mode == DeviceDialogMode::Full || isOpenValue);
            SetCellTextLimit(row, column, MaxChannelTextLength);
        }
    }
}

std::optional<QString> KeyChannelTable::FindWrongValue()
{
    CommitEdit();
    for (int row = 0; row < GetItemCount(); ++row) {
        const QString typed = GetCellText(row, Value);
        if (typed != FloatToString(m_channels.at(row).value) && !ReadTypedValue(typed))
            return typed;
    }
    return std::nullopt;
}

const KeyChannels& KeyChannelTable::ReadBack()
{
    CommitEdit();
    for (int row = 0; row < GetItemCount(); ++row) {
        KDChannelInfo& channel = m_channels.at(row);
        channel.name = GetCellText(row, Name);
        channel.unit = GetCellText(row, Unit);
        // The cell shows six digits only, so an untouched one must not replace its number.
        if (const QString typed = GetCellText(row, Value); typed != FloatToString(channel.value))
            channel.value = ReadTypedValue(typed).value_or(channel.value);
    }
    return m_channels;
}
