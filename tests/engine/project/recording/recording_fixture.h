#pragma once

#include "common/connector.h"
#include "engine/project/file/file_names.h"
#include "engine/project/math/math_preparation.h"
#include "engine/project/model/state/recording_state.h"
#include "engine/project/recording/autofiles/auto_file_change.h"
#include "engine/project/recording/reading/recorded_data_reader.h"
#include "engine/project/recording/writing/save_data.h"
#include "engine/project/saving/save_manager.h"
#include "engine/project/scan/history_buffers.h"
#include "engine/project/scan/scan_devices.h"
#include "support/data_file_decoder.h"
#include "support/test_clock.h"
#include "support/test_project.h"

#include <gmock/gmock.h>

/// A project that records without an engine: the test plays the scan assembly.
class RecordingFixture : public testing::Test {
protected:
    /// Tuesday, 24.12.2024 13:05:09.
    static constexpr TimeValue Start = 1735063509;

    void SetUp() override { AddTestDevice(20); }

    /// After the settings were made.
    void Prepare()
    {
        WriteTestFile(project->files.path, "project");
        InitScanDevices(*project);
        ASSERT_TRUE(InitMath(*project));
        InitScanHistory(*project);
        if (project->settings.autoFile.IsOn()) {
            project->run.kind.Set(RunKind::AutoFileActive);
            ASSERT_EQ(InitAutoFile(*project), AutoFileResult::Done);
        } else {
            MakeOnlineDataPath(*project);
            MakeDataFileName(*project);
        }
    }

    void Assemble(TimeValue time, const std::vector<ScanChannelInfo>& values, int flags = 0)
    {
        project->run.scanTime = time;
        ++project->run.scanCount;
        ++project->run.fileScanCount;
        CheckAutoFile(*project);
        std::uint8_t* const record = &project->recording.blocks.at(project->recording.usedLength);
        StoreLe(record, time);
        record[sizeof time] = static_cast<std::uint8_t>(flags);
        for (int position = 0; position < std::ssize(values); ++position)
            StoreValueSlot(record + ScanRecordSlot(position), values[position]);
    }

    void Scan(TimeValue time, const std::vector<ScanChannelInfo>& values, int flags = 0)
    {
        Assemble(time, values, flags);
        SaveData(*project);
    }

    /// Scan n is taken n intervals after `Start`, and channel position p has the value n + p / 4 in it.
    void Record(int first, int count, int firstFlags = 0)
    {
        std::vector<ScanChannelInfo> values(project->layout.storedChannelCount);
        for (int scan = first; scan < first + count; ++scan) {
            for (std::size_t position = 0; position < values.size(); ++position)
                values[position].value = static_cast<float>(scan) + static_cast<float>(position) / 4;
            Scan(Start + scan * project->settings.interval.seconds, values, scan == first ? firstFlags : 0);
        }
        Flush();
    }

    void Flush()
    {
        SaveData(*project, {.flush = true});
        ASSERT_TRUE(TheSaveManager().Drain());
    }

    /// The numbers of the scans that a reader finds, by the first channel.
    std::vector<int> ReadScanNumbers(const ReadOptions& options = {})
    {
        std::vector<int> numbers;
        for (RecordedDataReader reader(*project, options); reader.Next();)
            numbers.push_back(static_cast<int>(reader.Value(0).value));
        return numbers;
    }

    static std::vector<int> Numbers(int first, int count, std::initializer_list<int> without = {})
    {
        std::vector<int> numbers;
        for (int number = first; number < first + count; ++number) {
            if (std::ranges::find(without, number) == without.end())
                numbers.push_back(number);
        }
        return numbers;
    }

    DataFileDecoder Decoder() const
    {
        const DataFormat& format = project->settings.format;
        return DataFileDecoder({project->layout.storedChannelCount, static_cast<int>(format.indexType), format.blockCrc,
                                format.saveMode == SaveMode::ChangedValues});
    }

    std::vector<DecodedBlock> Decode(const QString& path) const
    {
        const DecodedFile file = Decoder().Decode(ReadTestFile(path));
        EXPECT_EQ(file.fault, "");
        return file.blocks;
    }

    static void FlipByte(const QString& path, qsizetype position)
    {
        QByteArray bytes = ReadTestFile(path);
        bytes[position] = static_cast<char>(~bytes[position]);
        WriteTestFile(path, bytes);
    }

    TestClock clock;
    std::shared_ptr<CProject> project = MakeTestProject(3);
    const QString dataFile = TestPath("Plant.dat");
    const QString indexFile = TestPath("Plant.IDX");
};

/// The same in each save mode.
class RecordingInBothModes : public RecordingFixture, public testing::WithParamInterface<SaveMode> {
protected:
    RecordingInBothModes() { project->settings.format.saveMode = GetParam(); }

    bool IsIndexed() const { return GetParam() == SaveMode::ChangedValues; }
    /// With three channels that are all present.
    int BlockLength() const { return IsIndexed() ? 30 : 26; }
};

inline const auto BothSaveModes = testing::Values(SaveMode::FixedBlocks, SaveMode::ChangedValues);
