#pragma once

#include "common/time/time_zone.h"
#include "engine/project/alarms/alarm_file_reader.h"
#include "engine/project/events/event_log.h"
#include "engine/project/file/project_file.h"
#include "engine/project/groups/channel_groups.h"
#include "engine/project/import/data_import.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "support/recorder_files.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"
#include "support/test_folder.h"

#include <QDir>

#include <gmock/gmock.h>

/// Imports into "out/Out.pro", and looks at the project as it is read back from the disk.
class RecorderImportTest : public testing::Test {
protected:
    RecorderImportTest()
    {
        UseTimeZone("UTC");
        QDir().mkpath(TestPath("out"));
    }

    static QString Source(const QByteArray& content, const QString& name)
    {
        WriteTestFile(TestPath(name), content);
        return TestPath(name);
    }

    bool Import(const QByteArray& content, const QString& name = "in.bin", ImportOptions options = {})
    {
        project.reset();
        const QString path = ImportDataFileAndOpen(Source(content, name), target, {}, options);
        return !path.isEmpty() && Open(path);
    }

    bool Open(const QString& path)
    {
        project = CreateProject(OpenKind::Hidden);
        return OpenProject(*project, path) == ProjectOpenResult::Opened;
    }

    static QString Seconds(double time)
    {
        return QString::number(time < 1e6 ? time : std::round((time - RecordingTime) * 100) / 100);
    }

    /// "serial first..last" of a header-only import, which must be silent and leave no trace.
    QString Header(const QByteArray& content, const QString& name = "in.bin")
    {
        const QStringList before = OutputFiles();
        const qsizetype prompts = user.shown.size() + user.progressCaptions.size();
        const auto header = ImportDataFile(Source(content, name), TestPath("out/Header.pro"),
                                           {IMPORT_HEADER_ONLY, IMPORT_HIDDEN_PROJECT, IMPORT_QUIET});
        EXPECT_EQ(OutputFiles(), before);
        EXPECT_EQ(user.shown.size() + user.progressCaptions.size(), prompts);
        if (!header)
            return "none";
        const TimeRange times = header->recorded.totalRange;
        return header->scanDevices.at(0).serialNumber + ' ' + Seconds(times.first) + ".." + Seconds(times.last);
    }

    static QStringList OutputFiles() { return QDir(TestPath("out")).entryList(QDir::Files | QDir::Hidden); }

    /// "seconds: values", with '!' before the start of a section and "#status" for a value that is none.
    QStringList Scans() const
    {
        const DataFormat format = project->settings.format;
        const DecodedFile file =
            DataFileDecoder({project->layout.storedChannelCount, static_cast<int>(format.indexType), format.blockCrc,
                             format.saveMode == SaveMode::ChangedValues})
                .Decode(ReadTestFile(project->files.dataFile));
        EXPECT_EQ(file.fault, "");
        QStringList scans;
        for (const DecodedBlock& block : file.blocks) {
            QString scan = (block.flags ? "!" : "") + Seconds(block.time) + ':';
            for (const auto& cell : block.values)
                scan += cell->status == 0 ? ' ' + QString::number(cell->value) : " #" + QString::number(cell->status);
            scans += scan;
        }
        return scans;
    }

    /// "name|tag|comment|unit|range".
    QStringList Channels() const
    {
        QStringList channels;
        for (const Channel& channel : project->channels) {
            const ChannelSettings& shown = channel.settings;
            EXPECT_EQ(shown.divisor, 1);
            channels += QStringList{shown.inputName, shown.tag, shown.comment, shown.unit,
                                    QString("%1..%2").arg(shown.displayLow).arg(shown.displayHigh)}
                            .join('|');
        }
        return channels;
    }

    /// "channel name tag start..end".
    QStringList Alarms() const
    {
        AlarmHistory history;
        EXPECT_FALSE(ReadAlarmFile(project->files.path.Get().replace(".pro", ".alm"), history, 0, 0, true).modified);
        QStringList alarms;
        for (const AlarmHistoryListInfo& alarm : history) {
            alarms += QString("%1 %2 %3%4 %5..%6")
                          .arg(QString::number(alarm.channel), alarm.alarmName, alarm.tag, alarm.channelComment,
                               Seconds(alarm.startTime), Seconds(alarm.endTime))
                          .simplified();
        }
        alarms.sort();
        return alarms;
    }

    QStringList Events() const
    {
        std::vector<EventLogInfo> log;
        ReadEventLog(*project, false, 0, 0, &log);
        QStringList events;
        for (const EventLogInfo& event : log)
            events += QString(Seconds(event.time) + ' ' + event.text + ' ' + event.userName).trimmed();
        return events;
    }

    const QStringList& Information() const { return project->settings.description.additionalInfo; }
    DeviceType Type() const { return project->channels[0].settings.deviceType; }

    TestEngine engine;
    ScriptedPrompts user;
    const QString target = TestPath("out/Out.pro");
    std::shared_ptr<CProject> project;
};
