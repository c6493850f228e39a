#include "drivers/manual/key_channels.h"

#include "common/numbers/stored_number.h"
#include "drivers/kit/local_lines.h"

#include <algorithm>

namespace {

constexpr int LinesPerChannel = 4;

} // namespace

QByteArray FormatKeyChannels(const KeyChannels& channels)
{
    LocalLinesWriter writer;
    writer.Line("%d,0,0,0,0", static_cast<int>(channels.size()));
    for (const KDChannelInfo& channel : channels) {
        writer.Line("%s,%d,0,0,0", StoredNumber(channel.value), channel.extra);
        writer.TextLine(channel.name);
        writer.TextLine(channel.unit);
        writer.EmptyLines(1);
    }
    return writer.Bytes();
}

KeyChannels ParseKeyChannels(QByteArrayView text)
{
    LocalLinesReader reader(text);
    int count = 0;
    reader.TakeNumbers(count);
    KeyChannels channels;
    // A number that is missing keeps the value of the channel before.
    KDChannelInfo channel;
    for (int left = reader.LimitCount(count, LinesPerChannel); left > 0; --left) {
        reader.TakeNumbers(channel.value, channel.extra);
        channel.name = reader.TakeText();
        channel.unit = reader.TakeText();
        reader.SkipLine();
        channels.push_back(channel);
    }
    return channels;
}

void NameUnnamedChannels(KeyChannels& channels)
{
    for (int number = 1; KDChannelInfo & channel : channels) {
        if (channel.name.isEmpty())
            channel.name = QString::number(number);
        ++number;
    }
}

KeyChannelList::KeyChannelList() : m_channels(DefaultCount)
{
    NameUnnamedChannels(m_channels);
}

KeyChannelList& KeyChannelList::operator=(const KeyChannelList& other)
{
    Set(other.Get());
    return *this;
}

KeyChannels KeyChannelList::Get() const
{
    const std::scoped_lock lock(m_mutex);
    return m_channels;
}

void KeyChannelList::Set(KeyChannels channels)
{
    const std::scoped_lock lock(m_mutex);
    m_channels.swap(channels);
}

void KeyChannelList::SetEdited(KeyChannels edited, const KeyChannels& before)
{
    const std::scoped_lock lock(m_mutex);
    MergeEdited(std::move(edited), before);
}

void KeyChannelList::SetFromChangedFile(KeyChannels stored)
{
    const std::scoped_lock lock(m_mutex);
    MergeEdited(stored, m_stored);
    m_stored = std::move(stored);
}

void KeyChannelList::MergeEdited(KeyChannels edited, const KeyChannels& before)
{
    const std::size_t common = std::min({edited.size(), before.size(), m_channels.size()});
    for (std::size_t channel = 0; channel < common; ++channel) {
        if (edited[channel].value == before[channel].value)
            edited[channel].value = m_channels[channel].value;
    }
    m_channels = std::move(edited);
}

std::optional<float> KeyChannelList::ExchangeValue(int channel, float value)
{
    const std::scoped_lock lock(m_mutex);
    if (channel < 0 || channel >= std::ssize(m_channels))
        return std::nullopt;
    return std::exchange(m_channels[channel].value, value);
}

void KeyChannelList::WriteScanValues(ScanRecord record, int count) const
{
    const std::scoped_lock lock(m_mutex);
    for (int index = 0; index < count; ++index) {
        if (index < std::ssize(m_channels))
            SetScanValue(record, index, ValueStatus::Valid, m_channels[index].value);
        else
            SetScanValue(record, index, ValueStatus::NoData, 0);
    }
}

void KeyChannelList::Read(LocalLinesReader& reader)
{
    const std::scoped_lock lock(m_mutex);
    m_channels = m_stored = ParseKeyChannels(reader.Rest());
}

void KeyChannelList::Write(LocalLinesWriter& writer) const
{
    const std::scoped_lock lock(m_mutex);
    m_stored = m_channels;
    writer.Raw(FormatKeyChannels(m_channels));
}
