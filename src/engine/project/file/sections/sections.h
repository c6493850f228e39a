#pragma once

// The sections of the project file, for project_text.cpp, which knows their order. A writer appends to `out`. A reader
// looks for its keys from `body` on, the place after the comments, and leaves alone what the file lacks.

#include "engine/project/file/sections/project_keys.h"
#include "engine/project/file/sections/section_reader.h"
#include "engine/project/file/sections/section_writer.h"
#include "engine/project/model/project.h"

// head_sections.cpp
/// A second copy tells the path of its project, too.
void WriteIdentity(SectionWriter& out, const ProjectSettings& settings, const QUuid& guid, const QString& secondCopyOf);
void ReadIdentity(const SectionReader& start, ProjectSettings& settings, bool ignoreOrigin);
void WriteOwners(SectionWriter& out, const ProjectOwners& owners);
void WriteComments(SectionWriter& out, const ProjectDescription& description);
/// Returns the place after them.
SectionReader ReadComments(const SectionReader& start, ProjectDescription& description);
void WriteGeneralSettings(SectionWriter& out, const ProjectSettings& settings);
void ReadGeneralSettings(const SectionReader& body, ProjectSettings& settings);

// data_sections.cpp
void WriteDeviceRows(SectionWriter& out, const std::vector<ScanDeviceEntry>& devices);
/// Into the entries that the channels have given; rows and entries match by position.
void ReadDeviceRows(const SectionReader& body, std::vector<ScanDeviceEntry>& devices);
void WriteDataDescription(SectionWriter& out, const CProject& project);
/// Returns the number of channels; nothing when one of the keys that every file has is missing.
std::optional<int> ReadDataDescription(const SectionReader& body, CProject& project);
void WriteRecording(SectionWriter& out, const ProjectSettings& settings);
void ReadRecording(const SectionReader& body, ProjectSettings& settings);
void WriteStartAndStop(SectionWriter& out, const ProjectSettings& settings);
void ReadStartAndStop(const SectionReader& body, ProjectSettings& settings);
void WriteElectronicRecords(SectionWriter& out, const ElectronicRecords& records);
void WriteBatchRestore(SectionWriter& out, const BatchRestoreInfo& restore);
void ReadBatchSettings(const SectionReader& body, ProjectSettings& settings);

// display_sections.cpp
void WriteColorsAndGroups(SectionWriter& out, const ProjectSettings& settings, int channelCount);
void ReadColorsAndGroups(const SectionReader& body, ProjectSettings& settings, int channelCount);
void WriteLayouts(SectionWriter& out, const ProjectSettings& settings);
void ReadLayouts(const SectionReader& body, ProjectSettings& settings);
void WriteColumns(SectionWriter& out, const ProjectSettings& settings);
void ReadColumns(const SectionReader& body, ProjectSettings& settings);
void WriteTrendLines(SectionWriter& out, const ProjectSettings& settings);
void ReadTrendLines(const SectionReader& body, ProjectSettings& settings);

// alarm_sections.cpp
void WriteAlarmSettings(SectionWriter& out, const ProjectSettings& settings);
void ReadAlarmSettings(const SectionReader& body, ProjectSettings& settings);

// automation_sections.cpp
void WriteAutomation(SectionWriter& out, const AutomationSettings& automation);
void ReadAutomation(const SectionReader& body, AutomationSettings& automation);
void WriteAutomaticPrints(SectionWriter& out, const AutomationSettings& automation);
void ReadAutomaticPrints(const SectionReader& body, AutomationSettings& automation);

// consumption_sections.cpp
void WriteConsumption(SectionWriter& out, const ProjectSettings& settings);
/// From the two sections alone, with their key lines, so that a wrong count cannot reach into another.
void ReadConsumption(QByteArrayView analyses, QByteArrayView reports, ProjectSettings& settings);

// variable_section.cpp
void WriteVariables(SectionWriter& out, const CProject& project);
void ReadVariables(const SectionReader& body, CProject& project);

// screen_section.cpp
void WriteScreenItems(SectionWriter& out, const ScreenDesign& design);
/// From the key line up to the next section.
ScreenDesign ReadScreenItems(QByteArrayView section, float fileVersion);

// trailing_sections.cpp
void WriteTrailingSections(SectionWriter& out, const ProjectSettings& settings);
void ReadTrailingSections(const SectionReader& body, ProjectSettings& settings);

// channel_records.cpp
/// Writes one channel after the other. Most share their alarm levels, outputs and user columns with the one before,
/// whose text then is repeated; so the channels must stay in place.
class ChannelRecordWriter {
public:
    explicit ChannelRecordWriter(SectionWriter& out) : m_out(out) {}

    void Write(const ChannelSettings& channel);

private:
    struct Place {
        qsizetype start = 0;
        qsizetype size = 0;
    };

    template <class Write>
    void WritePart(Place& place, bool isLikeFormer, Write write);

    SectionWriter& m_out;
    const ChannelSettings* m_former = nullptr;
    std::array<Place, AlarmLevelCount> m_levels;
    Place m_outputs;
    Place m_userColumns;
};

/// Reads one new channel after the other. A part with the same text as in an earlier one is copied from there, so the
/// channels must stay in place.
class ChannelRecordReader {
public:
    ChannelRecordReader(SectionReader& in, float fileVersion) : m_in(in), m_fileVersion(fileVersion) {}

    void Read(ChannelSettings& channel);

private:
    struct FormerPart {
        QByteArrayView text;
        const ChannelSettings* channel = nullptr;
    };

    template <class Copy, class Read>
    void ReadPart(FormerPart& former, const ChannelSettings& channel, Copy copy, Read read);

    SectionReader& m_in;
    const float m_fileVersion;
    std::array<FormerPart, AlarmLevelCount> m_levels;
    FormerPart m_outputs;
    FormerPart m_userColumns;
};

// old_channel_records.cpp
/// Fills the project's channels from the binary records of an old file. Returns the bytes that follow them.
QByteArrayView ReadOldChannelRecords(QByteArrayView bytes, CProject& project);
/// The channel events that old files kept after the channels.
void ReadOldChannelEvents(const SectionReader& rest, CProject& project);
