#include "engine/devices/commands/command_processor.h"
#include "engine/devices/connection/wired_devices.h"
#include "engine/devices/table/device_types.h"
#include "engine/project/file/project_file.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/project.h"
#include "support/data_file_decoder.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"
#include "support/test_folder.h"

#include <QRegularExpression>

#include <gmock/gmock.h>
#include <malloc.h>

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

/// Plays a scope with a recorded waveform. Sample n of channel c is 8000 + n * c.
struct Scope {
    std::map<int, QByteArray> modules = {{1, "M701855"}, {2, "NOMODULE"}, {3, "M701860"}, {4, "M701870"}};
    int hiddenChannel = 5;
    qint64 length = 2500;
    QByteArray timeBase = "1000";
    /// Of a waveform request: what it sends in place of the block.
    std::function<QByteArray(const QByteArray& block)> spoil = [](const QByteArray& block) { return block; };
    QByteArrayList ranges; ///< Of the requests for channel 1.
    QByteArrayList unknown;

    QByteArray Answer(const QByteArray& line)
    {
        const QString command = QString::fromLatin1(line).trimmed();
        const std::map<QString, QByteArray> texts = {
            {"*IDN?", "YOKOGAWA,701830"},     {"WAVEFORM:LENGTH?", QByteArray::number(length)}, {"TIMEBASE?", timeBase},
            {"SYSTEM:DATE?", "\"24/12/24\""}, {"HISTORY:TIME? 0", "\"  0 13:05:09\""},          {"WAV:TRIG?", "500"}};
        if (texts.contains(command))
            return texts.at(command) + "\n";
        static const QRegularExpression known(
            "^(STOP|COMMUNICATE:HEADER (ON|OFF)|:?CHANNEL(?<channel>\\d+)(?<query>:MODULE|:DISPLAY|)\\?"
            "|WAVEFORM:TRACE \\d+;RANGE\\?;OFFSET\\?"
            "|WAVEFORM:TRACE (?<trace>\\d+);FORMAT WORD;BYTEORDER LSBFIRST;RECORD 0; START (?<start>\\d+); END "
            "(?<end>\\d+)|WAVEFORM:SEND\\?)$");
        const auto match = known.match(command);
        if (!match.hasMatch())
            unknown += line;
        if (match.hasCaptured("trace")) {
            m_trace = match.captured("trace").toInt();
            m_start = match.captured("start").toLongLong();
            m_end = match.captured("end").toLongLong();
            if (m_trace == 1)
                ranges += QByteArray::number(m_start) + "-" + QByteArray::number(m_end);
        } else if (match.hasCaptured("channel")) {
            const int channel = match.captured("channel").toInt();
            if (match.captured("query") == ":MODULE")
                return modules.contains(channel) ? modules.at(channel) + "\n" : "M701855\n";
            if (match.captured("query") == ":DISPLAY")
                return channel >= hiddenChannel ? "0\n" : "1\n";
            return ":CHANNEL1:MODULE M701855;VDIV 2.0E+00;OFFSET 1.0;POSITION 0.5\n";
        } else if (command.contains("RANGE?")) {
            return "10.0;0.0\n";
        } else if (command == "WAVEFORM:SEND?") {
            return spoil(Block());
        }
        return {};
    }

private:
    QByteArray Block() const
    {
        QByteArray data;
        for (qint64 sample = m_start; sample <= m_end; ++sample) {
            const int steps = m_trace == 3 ? -25 : static_cast<int>(8000 + sample * m_trace) & 0xFFFF;
            data += static_cast<char>(steps);
            data += static_cast<char>(steps >> 8);
        }
        return "#9" + QByteArray::number(data.size()).rightJustified(9, '0') + data + "\r\n";
    }

    int m_trace = 0;
    qint64 m_start = 0;
    qint64 m_end = 0;
};

class DLScope : public testing::Test {
protected:
    DLScope()
    {
        UseTestFolderForProgram();
        peer.Serve([this](const QByteArray& line) { return scope.Answer(line); });
        device.channels = 8;
        device.timeout = 0.5;
        device.retries = 0;
    }

    /// As a remote client asks for it. Null when there is no project.
    std::shared_ptr<CProject> Download()
    {
        DeviceCommandBlock block(DEV_CMD_DOWNLOAD, index);
        block.text = path + "\n0\n0";
        ProcessDeviceCommand(nullptr, block);
        status = block.status;
        const std::shared_ptr<CProject> project = block.text.isEmpty() ? nullptr : MakeProject(OpenKind::Hidden);
        if (project)
            EXPECT_EQ(OpenProject(*project, block.text), ProjectOpenResult::Opened);
        return project;
    }

    ScriptedPrompts user;
    TestEngine engine;
    Scope scope;
    TcpPeer peer;
    const int index = WireToTcp(engine.devices.Add(DeviceType::DL716), peer);
    DeviceInterfaceData& device = GetDevice(index);
    const QString path = TestPath("wave.pro");
    DeviceStatus status = DEV_STATUS_CONTINUE;
};

TEST_F(DLScope, AWaveformBecomesAProject)
{
    const std::shared_ptr<CProject> project = Download();
    ASSERT_TRUE(project);
    EXPECT_THAT(scope.ranges, ElementsAre("0-999", "1000-1999", "2000-2499"));
    EXPECT_THAT(scope.unknown, IsEmpty());
    ASSERT_EQ(project->channels.Count(), 3 + 16);
    EXPECT_EQ(project->channels[0].settings.unit + project->channels[1].settings.unit, "V°C");
    EXPECT_EQ(project->channels[0].settings.displayLow, -8);
    EXPECT_EQ(project->channels[0].settings.displayHigh, 9);
    EXPECT_EQ(project->settings.description.comments[0], "Trigger: 24.12.2024 13:05:09.000 (500)");

    const DecodedFile file = DataFileDecoder({.channels = 3}).Decode(ReadTestFile(TestPath("wave.dat")));
    EXPECT_EQ(file.fault, "");
    ASSERT_EQ(file.blocks.size(), 2500u);
    EXPECT_NEAR(file.blocks[500].time, 1735063509.0, 1e-5) << "the trigger";
    EXPECT_THAT(file.blocks[800].values,
                ElementsAre(DecodedValue{0, 11.0f}, DecodedValue{0, -2.5f}, DecodedValue{0, 8000 + 800 * 4}));
}

TEST_F(DLScope, AFastOneCountsItsTimesFromTheFirstSample)
{
    scope.timeBase = "2000";
    ASSERT_TRUE(Download());
    const DecodedFile file = DataFileDecoder({.channels = 3, .timeKind = 4}).Decode(ReadTestFile(TestPath("wave.dat")));
    EXPECT_EQ(file.fault, "");
    ASSERT_EQ(file.blocks.size(), 2500u);
    EXPECT_EQ(file.blocks[0].time, 0);
    EXPECT_DOUBLE_EQ(file.blocks[2499].time, 2499 * 0.0005);
}

TEST_F(DLScope, TheUserNamesTheProjectAndMayCancel)
{
    user.files = {{path}, {path}, {path}};
    const auto download = [this] { return SendDeviceCommand(DEV_CMD_DOWNLOAD, index); };
    EXPECT_EQ(download(), DEV_STATUS_CONTINUE);
    const QByteArray data = ReadTestFile(TestPath("wave.dat"));
    EXPECT_FALSE(data.isEmpty());
    EXPECT_THAT(user.progressCaptions, testing::Contains("Import"));
    user.cancelAtPercent = 50;
    user.answers = {REQ_CONFIRMED};
    EXPECT_EQ(download(), DEV_STATUS_CANCELLED);
    EXPECT_TRUE(ReadTestFile(TestPath("wave.dat")) == data);
    scope.length = -1;
    EXPECT_EQ(download(), DEV_STATUS_CANCELLED);
    EXPECT_THAT(user.shown, testing::Contains("No data available!"));
}

/// In MiB.
double PeakMemory()
{
    const QByteArray status = ReadTestFile("/proc/self/status");
    return status.mid(status.indexOf("VmHWM:") + 6).trimmed().split(' ').front().toInt() / 1024.0;
}

TEST_F(DLScope, AMillionSamplesAreNotHeldInMemory)
{
    scope.hiddenChannel = 2;
    scope.length = 1000;
    ASSERT_TRUE(Download());
    const double before = PeakMemory();
    scope.length = 1'000'000;
    ASSERT_TRUE(Download());
    EXPECT_EQ(QFileInfo(TestPath("wave.dat")).size(), 16'000'000);
    // The allocator of a sanitizer, which has no such figures, keeps what was freed.
    if (mallinfo2().arena > 0)
        EXPECT_LT(PeakMemory() - before, 8);
}

TEST_F(DLScope, AFailedDownloadLeavesTheOldProjectAndMakesNoData)
{
    scope.length = 10;
    ASSERT_TRUE(Download());
    const QByteArray data = ReadTestFile(TestPath("wave.dat"));
    const auto expectFailure = [&](DeviceStatus expected) {
        EXPECT_FALSE(Download());
        EXPECT_EQ(status, expected);
        EXPECT_TRUE(ReadTestFile(TestPath("wave.dat")) == data);
    };
    scope.length = 1500;
    for (const auto& spoil : std::initializer_list<std::function<QByteArray(const QByteArray&)>>{
             [](const QByteArray& block) { return block.first(block.size() / 2); },
             [](const QByteArray&) { return QByteArray(); },
             [](const QByteArray& block) { return "#9000000004" + block.mid(11); },
             [calls = 0](const QByteArray& block) mutable { return ++calls > 4 ? QByteArray() : block; }}) {
        scope.spoil = spoil;
        expectFailure(DEV_STATUS_ERROR);
    }
    scope.spoil = [](const QByteArray& block) { return block; };
    for (const char* const timeBase : {"0", "-5", "none", "1e400"}) {
        scope.timeBase = timeBase;
        expectFailure(DEV_STATUS_ERROR);
    }
    scope.length = -1;
    expectFailure(DEV_STATUS_CANCELLED);
    scope.length = 10;
    scope.timeBase = "1000";
    scope.hiddenChannel = 1;
    expectFailure(DEV_STATUS_CANCELLED);
    EXPECT_THAT(user.shown, IsEmpty()) << "nobody sits there";
}

} // namespace
