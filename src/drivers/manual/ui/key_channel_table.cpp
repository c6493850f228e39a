#include "drivers/manual/ui/key_channel_table.h"

#include "common/numbers/number_reader.h"
#include "common/numbers/number_text.h"
#include "common/numbers/numeric.h"
#include "common/strings/characters.h"
#include "common/texts.h"
#include "common/time/locale_settings.h"
#include "drivers/kit/device_channels.h"
#include "workbench/dialogs/texts.h"

namespace {

constexpr QSize TableSize(365, 240);

/// "1,234" is a thousand for some and little more than one for others.
bool IsUnclear(const QString& text, const TextNumber& number)
{
    return text.contains(',') && number.shown == DecimalCharacter::Unknown &&
           TheLocaleSettings().decimalSeparator != ',';
}

/// A unit may stand behind it, but no letter that was typed in place of a digit.
std::optional<float> ReadTypedValue(const QString& text)
{
    const QByteArray typed = text.toUtf8() + ' ';
    const std::optional<TextNumber> number =
        ReadCellNumber(typed, text.contains('.') ? DecimalCharacter::Point : DecimalCharacter::Comma);
    if (!number || std::abs(number->value) > LargestFloat || IsUnclear(text, *number) ||
        IsAsciiLetter(typed[number->end + QByteArrayView(".,").contains(typed[number->end])]))
        return std::nullopt;
    return static_cast<float>(number->value);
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
