// Text instruments that share a serial line, under the whole engine.

#include "common/time/clock.h"
#include "drivers/universal/universal_driver.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/connection/device_waits.h"
#include "engine/devices/ports/xcom.h"
#include "engine/devices/table/device_types.h"
#include "support/data_file_decoder.h"
#include "support/peers.h"
#include "support/test_engine.h"
#include "support/test_folder.h"

#include <QDeadlineTimer>

#include <gtest/gtest.h>

#include <deque>
#include <poll.h>
#include <random>
#include <unistd.h>

namespace {

constexpr int ComNumber = 7;
constexpr int Instruments = 4;
constexpr double AnswerSeconds = 0.03;
constexpr double Step = 0.01;
constexpr int NumberFactor = 10000;

/// Each answers "1?" with its number and a count. Whatever stands on the line is answered in turn, on the test's clock.
class SharedLine : public testing::Test {
protected:
    SharedLine()
    {
        for (int number = 1; number <= Instruments; ++number) {
            const int index = engine.devices.Add(DeviceType::ALLDRV);
            DeviceInterfaceData& device = GetDevice(index);
            device.interfaceType = InterfaceType::COMPORT;
            device.address = ComNumber;
            auto& settings = UniversalDriver::SettingsOf(device);
            settings.commands[0] = {.type = ADLineType::Send, .text = QString("%1?").arg(number)};
            settings.commands[1] = {.type = ADLineType::Receive};
            settings.commands[2] = {.type = ADLineType::Evaluate, .channelName = "T", .length = 8};
            SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
            indexes.push_back(index);
            if (!project)
                project = engine.MakeProject(index);
            else
                AddDeviceChannels(*project, index);
        }
        project->settings.format = {.saveMode = SaveMode::FixedBlocks, .blockCrc = true};
    }

    void ServeLine()
    {
        char chunk[100];
        // What has just been sent takes a moment to arrive, during which the test's clock must stand.
        const auto asking = std::ranges::find_if(indexes, [](int index) { return GetDevice(index).selected.load(); });
        const double sendTime = asking == indexes.end() ? 0 : GetDevice(*asking).selectTime.load();
        const bool isNew = sendTime != 0 && std::exchange(lastSendTime, sendTime) != sendTime;
        for (pollfd input{line.Descriptor(), POLLIN, 0}; poll(&input, 1, isNew && unread.isEmpty() ? 1000 : 0) > 0;)
            unread.append(chunk, std::max<ssize_t>(read(line.Descriptor(), chunk, sizeof chunk), 0));
        const double now = GetPerformanceSeconds();
        for (qsizetype end = 0; (end = unread.indexOf('\n')) >= 0; unread.remove(0, end + 1))
            requests.push_back(unread.first(end));
        if (!requests.empty() && !answerTime)
            answerTime = now + AnswerSeconds + pause();
        if (!answerTime || now < *answerTime)
            return;
        answerTime.reset();
        const int number = requests.front().first(1).toInt();
        requests.pop_front();
        const bool isLost = number == silentOnce;
        if (isLost)
            silentOnce = 0;
        if (isLost || number == missing)
            return;
        const QByteArray answer = QByteArray::number(number * NumberFactor + ++count % NumberFactor) + "\n";
        line.Write(answer);
        const QDeadlineTimer limit(1000);
        while (GetDeviceSerialPort(indexes[0])->BytesWaiting() < std::size_t(answer.size()) && !limit.hasExpired())
            std::this_thread::yield();
    }

    std::vector<DecodedBlock> StopAndDecode()
    {
        engine.Stop(*project);
        return DataFileDecoder({.channels = Instruments}).Decode(ReadTestFile(TestPath("Plant.dat"))).blocks;
    }

    void Record(int scans)
    {
        const QDeadlineTimer limit(std::chrono::minutes(5));
        for (const int end = project->run.scanCount + scans; project->run.scanCount < end && !limit.hasExpired();) {
            engine.clock.Advance(Step);
            engine.Pass();
            ServeLine();
        }
    }

    PtyPeer line{ComNumber};
    TestEngine engine;
    std::vector<int> indexes;
    std::shared_ptr<CProject> project;

    std::function<double()> pause = [] { return 0.0; }; ///< Before the next answer, in seconds.
    int missing = 0;                                    ///< The instrument that is not there.
    int silentOnce = 0;                                 ///< The one whose next answer gets lost.
    double lastSendTime = 0;
    QByteArray unread;
    std::deque<QByteArray> requests;
    std::optional<double> answerTime;
    int count = 0;
};

} // namespace

TEST_F(SharedLine, OneThatStandsStillGivesNoValueToANeighbour)
{
    ASSERT_EQ(engine.Start(*project), StartResult::Started);
    Record(3);
    std::mt19937 random(5);
    pause = [&] { return random() % 10 == 0 ? std::uniform_real_distribution(0.0, 6.0)(random) : 0; };
    Record(200);
    pause = [] { return 0.0; };
    Record(3);

    int values = 0;
    for (const DecodedBlock& block : StopAndDecode()) {
        for (int channel = 0; channel < Instruments; ++channel) {
            const DecodedValue value = block.values[channel].value();
            values += value.status == 0;
            ASSERT_TRUE(value.status != 0 || static_cast<int>(value.value) / NumberFactor == channel + 1);
        }
    }
    EXPECT_GT(values, 200);
}

TEST_F(SharedLine, ANeighbourThatIsGoneCostsTheOthersNoScansOnceItCountsAsFailed)
{
    ASSERT_EQ(engine.Start(*project), StartResult::Started);
    Record(3);
    missing = 1;
    Record(150);
    missing = 0;
    Record(30);
    const std::vector<DecodedBlock> blocks = StopAndDecode();
    for (std::size_t scan = 30; scan < blocks.size(); ++scan) {
        for (int channel = 1; channel < Instruments; ++channel)
            EXPECT_EQ(blocks[scan].values[channel]->status, 0) << scan;
    }
    EXPECT_EQ(blocks.back().values[0]->status, 0);
}

TEST_F(SharedLine, AnAnswerThatGetsLostNowAndThenCostsTheOthersOneScan)
{
    ASSERT_EQ(engine.Start(*project), StartResult::Started);
    Record(3);
    silentOnce = 2;
    Record(20);
    engine.clock.Advance(2 * SecondsPerHour);
    Record(20);
    silentOnce = 2;
    Record(20);
    const std::vector<DecodedBlock> blocks = StopAndDecode();
    const auto isLost = [](const DecodedBlock& block) { return block.values[0]->status != 0; };
    EXPECT_LE(std::count_if(blocks.end() - 22, blocks.end(), isLost), 1);
}

TEST_F(SharedLine, WhileAnAnswerIsAwaitedNobodyIsAskedForIt)
{
    ASSERT_EQ(engine.Start(*project), StartResult::Started);
    Record(3);
    EXPECT_TRUE(Eventually([this] {
        engine.clock.Advance(Step);
        engine.Pass();
        return AwaitedInputs().size() == 1;
    }));
}
