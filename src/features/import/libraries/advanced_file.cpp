#include "features/import/libraries/advanced_file.h"

#include "features/import/shared/batch_notes.h"

#include <QFile>

namespace {

constexpr int BatchCommentCount = 3;
constexpr int AlarmComes = 1, AlarmGoes = 2;

} // namespace

AdvancedFile::AdvancedFile(const ImportJob& job, const char* prefix, Text libraryMissing)
    : m_prefix(prefix), m_library(QByteArray(m_prefix + "FileAccess").constData(), libraryMissing),
      m_close(Entry<RecorderFileHandle*>("CloseFile")),
      m_isDisplayData(job.SourceContains(".DAD") || job.SourceContains(".DSD"))
{
    const QByteArray path = QFile::encodeName(NativePathOf(job.source));
    if (Entry<const char*, RecorderFileHandle*>("OpenReadFile")(path.constData(), &m_handle) != 0)
        throw ImportRefusal{};
}

AdvancedFile::~AdvancedFile()
{
    m_close(&m_handle);
}

RecorderDescription AdvancedFile::Describe(DeviceType type, const RecorderFileConnection& connection) const
{
    return {.type = type,
            .serialNumber = TextOf(connection.serialNumber),
            .hasColours = true,
            .minMax = m_isDisplayData ? std::optional(PairLabel::Comment) : std::nullopt};
}

ImportChannelInfo AdvancedFile::DescribeChannel(const RecorderFileChannel& info, int index)
{
    ImportChannelInfo channel{.unit = TextOf(info.unit),
                              .channelName = NameFromDesignation(TextOf(info.designation), index),
                              .tagName = TextOf(info.tag),
                              .lowDecade = info.lowDecade,
                              .highDecade = info.highDecade,
                              .sampleType = static_cast<std::uint8_t>(info.dataType),
                              .colour = static_cast<Color>(info.colour)};
    SetDecimals(channel, info.decimals);
    SetExactRange(channel, info.spanLow, info.spanHigh);
    return channel;
}

void AdvancedFile::ReadBatch(RecorderProject& target, const RecorderClock& clock, int descriptionCount) const
{
    const BatchNotes notes(target.Project());
    RecorderFileBatchName batch{};
    if (Entry<RecorderFileHandle, RecorderFileBatchName*>("GetBatchNames")(m_handle, &batch) == 0)
        notes.AddBatch(TextOf(batch.name), batch.lotNumber);
    ForEach<RecorderFileDescription>("GetBatchDescription", descriptionCount, [&](const auto& description, int index) {
        notes.AddDescription(index, TextOf(description.title), TextOf(description.text));
    });
    ForEach<RecorderFileComment>("GetBatchComment", BatchCommentCount, [&](const auto& comment, int index) {
        notes.AddComment(index, TextOf(comment.text), clock.Unshifted(comment.seconds), TextOf(comment.user));
    });
}

void AdvancedFile::ReadAlarmsAndMessages(RecorderProject& target, const RecorderClock& clock, int alarmCount) const
{
    ForEach<RecorderFileAlarm>("GetAlarmEventData", PlausibleEventCount(alarmCount), [&](const auto& alarm, int) {
        if (alarm.change == AlarmComes || alarm.change == AlarmGoes)
            target.AddAlarmChange({alarm.channel, alarm.levelBits, alarm.type}, alarm.change == AlarmComes,
                                  TimeOf(clock, alarm.time));
    });
    std::int32_t count = 0;
    if (Entry<RecorderFileHandle, std::int32_t*>("GetMessageNum")(m_handle, &count) != 0)
        return;
    ForEach<RecorderFileMessage>("GetMessage", PlausibleEventCount(count), [&](const auto& message, int) {
        target.AddEvent(TextOf(message.text), TimeOf(clock, message.time), TextOf(message.user));
    });
}
