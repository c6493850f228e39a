#pragma once

#include "features/import/libraries/api/recorder_file_types.h"
#include "features/import/libraries/file_library.h"
#include "features/import/shared/recorder_project.h"

/// An open file of a DX Advanced or an FX1000 recorder. The two libraries have most entries in common, apart from the
/// prefix of their names. Any one thread.
class AdvancedFile {
public:
    /// Refuses the import when the library is missing or cannot open the file.
    AdvancedFile(const ImportJob& job, const char* prefix, Text libraryMissing);
    ~AdvancedFile();
    AdvancedFile(const AdvancedFile&) = delete;
    AdvancedFile& operator=(const AdvancedFile&) = delete;

    const FileLibrary& Library() const { return m_library; }
    RecorderFileHandle Handle() const { return m_handle; }

    /// Refuses the import when the library fails.
    template <class Info>
    Info Require(const char* name) const
    {
        Info info{};
        if (Entry<RecorderFileHandle, Info*>(name)(m_handle, &info) != 0)
            throw ImportRefusal{};
        return info;
    }

    /// Display data has a minimum and a maximum for each sample.
    RecorderDescription Describe(DeviceType type, const RecorderFileConnection& connection) const;
    static ImportChannelInfo DescribeChannel(const RecorderFileChannel& info, int index);

    void ReadBatch(RecorderProject& target, const RecorderClock& clock, int descriptionCount) const;
    void ReadAlarmsAndMessages(RecorderProject& target, const RecorderClock& clock, int alarmCount) const;

private:
    template <class... Arguments>
    auto Entry(const char* name) const
    {
        return m_library.Entry<int(Arguments...)>(m_prefix + name);
    }

    template <class Item, class Take>
    void ForEach(const char* name, int count, Take take) const
    {
        ForEachItem(Entry<RecorderFileHandle, std::int32_t, Item*>(name), m_handle, count, take);
    }

    const QByteArray m_prefix;
    const FileLibrary m_library;
    int (*const m_close)(RecorderFileHandle*);
    const bool m_isDisplayData;
    RecorderFileHandle m_handle = 0;
};

inline TimeValue TimeOf(const RecorderClock& clock, RecorderFileTime time)
{
    return clock.At(time.seconds, time.milliseconds);
}

/// A reserved number is an error with the value 0.
template <class Raw>
ScanChannelInfo DecodeAdvancedSample(const ImportChannelInfo& channel, Raw raw, float value)
{
    const bool isReserved = IsReservedSample(raw);
    return MakeCell(ApplyDecades(channel, isReserved ? 0 : value), isReserved);
}
