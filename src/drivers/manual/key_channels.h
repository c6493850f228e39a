#pragma once

#include "engine/devices/table/device_interface_data.h"
#include "engine/devices/table/scan_record.h"

#include <mutex>

class LocalLinesReader;
class LocalLinesWriter;

/// A channel whose value people or scripts put in.
struct KDChannelInfo {
    float value = 0;
    QString name = {};
    int extra = 1; ///< Only stored.
    QString unit = {};

    bool operator==(const KDChannelInfo&) const = default;
};

using KeyChannels = std::vector<KDChannelInfo>;

/// The text of the "#LOCAL:" section, which is also the data of a setup file.
QByteArray FormatKeyChannels(const KeyChannels& channels);
KeyChannels ParseKeyChannels(QByteArrayView text);
/// Gives each channel without a name its number.
void NameUnnamedChannels(KeyChannels& channels);

/// The channels of a manual-entry device. They change while the measurement reads them. Any thread.
class KeyChannelList : public DriverData {
public:
    static constexpr int DefaultCount = 5;

    KeyChannelList();
    KeyChannelList(const KeyChannelList& other) : m_channels(other.Get()) {}
    KeyChannelList& operator=(const KeyChannelList& other);

    KeyChannels Get() const;
    void Set(KeyChannels channels);
    /// Takes what was edited since `before`. The other channels keep their present values, which a script may have put
    /// in meanwhile.
    void SetEdited(KeyChannels edited, const KeyChannels& before);
    /// The same for a file that another program has changed, compared with what the file had.
    void SetFromChangedFile(KeyChannels stored);
    /// Counts from 0, and gives the value before; nothing for a channel that the list lacks.
    std::optional<float> ExchangeValue(int channel, float value);
    /// Ignores the channels for which the record has no place; those that the list lacks have no value.
    void WriteScanValues(ScanRecord record, int count) const;

    void Read(LocalLinesReader& reader);
    void Write(LocalLinesWriter& writer) const;

private:
    void MergeEdited(KeyChannels edited, const KeyChannels& before);

    mutable std::mutex m_mutex;
    KeyChannels m_channels;
    mutable KeyChannels m_stored; ///< As the device file has them.
};
