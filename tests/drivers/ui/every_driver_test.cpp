// What every driver must do. A new one is covered by its line in driver_list.cpp; if its defaults give it nothing to
// ask the instrument for, it also gets a line in `Equip`.

#include "common/log/log.h"
#include "common/system/manual.h"
#include "common/time/clock.h"
#include "drivers/driver_list.h"
#include "drivers/easybus/easybus_driver.h"
#include "drivers/kit/device_jobs.h"
#include "drivers/kit/management/device_editing.h"
#include "drivers/m300/m300_driver.h"
#include "drivers/modbus/modbus_driver.h"
#include "drivers/ui/driver_dialog_list.h"
#include "drivers/universal/universal_driver.h"
#include "drivers/w750/w750_driver.h"
#include "drivers/w750/w750_layout.h"
#include "drivers/wits/wits_driver.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/commands/driver_registry.h"
#include "engine/devices/config/config_text.h"
#include "engine/devices/config/local_config.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/table/device_types.h"
#include "features/device_manager/ui/device_catalogue.h"
#include "platform/io/fixed_ports.h"
#include "support/camera_library.h"
#include "support/opc_da_server.h"
#include "support/peers.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"
#include "support/test_folder.h"
#include "support/ui/dialog_driver.h"
#include "toolkit/dialogs/x_tree_select.h"

#include <QElapsedTimer>
#include <QLineEdit>

#include <gmock/gmock.h>
#include <list>
#include <random>
#include <unistd.h>

namespace {

constexpr char Password[] = "s3cr3t";
constexpr int ComNumber = 9;
/// A step that waits for the peer takes this long, and one that does not never takes half of it.
constexpr double PollTimeout = 8;

void Equip(DeviceInterfaceData& device)
{
    if (device.type == DeviceType::MODBUS) {
        ModbusDriver::SettingsOf(device).readList.resize(device.channels = 2);
    } else if (device.type == DeviceType::WITS) {
        WITSDriver::SettingsOf(device).readItems = {{.code = 108}, {.code = 110}};
        device.channels = 2;
    } else if (device.type == DeviceType::ALLDRV) {
        auto& lines = UniversalDriver::SettingsOf(device).commands;
        lines[0].type = ADLineType::Send;
        lines[1].type = ADLineType::Receive;
        lines[2] = {.type = ADLineType::Evaluate, .channelName = "A", .position = "0", .length = 8};
    } else if (device.type == DeviceType::M300) {
        M300Driver::SettingsOf(device).cards[1] = M300Family().MakeCard(1, 2);
        device.channels = 20;
    } else if (device.type == DeviceType::Easybus) {
        EasybusDriver::SettingsOf(device).channels.resize(device.channels = 1);
    } else if (device.type == DeviceType::W750) {
        W750Driver::SettingsOf(device).modules = {{.identifier = 467}};
        BuildModuleLayout(W750Driver::SettingsOf(device));
    }
}

enum class Misbehaviour {
    Silence,
    Closing,
    Garbage
};

/// It has no digit and no letter, so no protocol can find a value in it.
QByteArray Garbage()
{
    return QByteArray::fromHex("fe8001ff0d0a9c02e7ff00b50d0a").repeated(20);
}

std::vector<int> ProgramDrivers()
{
    RegisterAllDrivers();
    std::vector<int> drivers(DriverCount() - 1);
    std::iota(drivers.begin(), drivers.end(), BuiltInDriverIndex + 1);
    return drivers;
}

class EveryDriver : public testing::TestWithParam<int> {
protected:
    EveryDriver()
    {
        RegisterAllDriverDialogs();
        QFile::link(StandInFolder() + "/libflir_control.so", TestPath("flircontrol.so"));
        for (int code = 1; code < DeviceTypeLimit; ++code) {
            if (GetDriverIndexOfType(static_cast<DeviceType>(code)) == GetParam())
                types.push_back(static_cast<DeviceType>(code));
        }
    }

    /// As the user does who types a password, wherever one is asked for, and presses OK.
    int Add(DeviceType type)
    {
        RemoveAll();
        user.OnDialog([](QWidget& dialog) {
            for (QLineEdit* edit : dialog.findChildren<QLineEdit*>()) {
                if (edit->echoMode() == QLineEdit::Password)
                    edit->setText(Password);
            }
            Click(dialog, IdOk);
        });
        if (type == DeviceType::OPC) {
            opcServer.emplace();
            prompts.answers = {REQ_YES};
            prompts.choices = {0};
        } else if (GetDeviceFamily(type) == DeviceType::VARIOCAM) {
            cameraLibrary.emplace("irbgrab.so", "infratec");
            prompts.choices = {0};
        } else if (type == DeviceType::PYROLINE || type == DeviceType::PYROVIEW) {
            cameraLibrary.emplace("diascam.so", "dias");
            prompts.answers = {REQ_YES};
            prompts.choices = {type == DeviceType::PYROLINE};
        }
        const int index = AddDevice(type);
        if (index == NoDevice)
            throw std::runtime_error("the defaults are refused: " + prompts.shown.join('\n').toStdString());
        Equip(GetDevice(index));
        SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
        return index;
    }

    static void RemoveAll()
    {
        for (int index = DeviceCount(); index-- > 0; SetDeviceCount(index))
            SendDeviceCommand(DEV_CMD_FREE_DEVICE_DATA, index);
    }

    static QByteArray LinesOf(int index)
    {
        const QByteArray section = FormatDeviceLocalConfig(index);
        return section.mid(section.indexOf('\n') + 1);
    }

    void MeasureAgainst(int index, Misbehaviour misbehaviour)
    {
        DeviceInterfaceData& device = GetDevice(index);
        TcpPeer tcp;
        PtyPeer pty(ComNumber);
        const bool onNetwork = device.interfaceType == InterfaceType::ETHERNET;
        std::list<platform::MovedPort> moved;
        for (const int port : {device.address, 21, 80, 102, 111})
            moved.emplace_back(port, tcp.Port());
        device.netAddress = TcpPeer::Address;
        if (!onNetwork) {
            device.interfaceType = InterfaceType::COMPORT;
            device.address = ComNumber;
        }
        Peer& peer = onNetwork ? static_cast<Peer&>(tcp) : pty;
        const auto respond = [&](const QByteArray&) {
            if (misbehaviour == Misbehaviour::Closing && onNetwork)
                tcp.Disconnect();
            if (misbehaviour != Misbehaviour::Garbage)
                return QByteArray();
            if (onNetwork)
                return Garbage();
            // What a full line does not take is lost at once: some drivers send much before they read.
            std::ignore = write(pty.Descriptor(), Garbage().constData(), Garbage().size());
            return QByteArray();
        };
        peer.Serve(respond, "");

        // This one looks for its answer at each millisecond of the test's clock, and each time as long as it may.
        const double impatience = device.type == DeviceType::W750 ? 0.002 : 0.05;
        std::optional<PortTimeoutLimit> limit(impatience); // some drivers allow their instrument more by themselves
        SetDeviceTimeout(index, impatience);
        device.retries = 1;
        SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index);
        if (SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, index) == DEV_STATUS_CONTINUE) {
            if (!onNetwork && misbehaviour == Misbehaviour::Closing)
                pty.Unplug();
            device.inUse = true;
            limit.reset();
            SetDeviceTimeout(index, PollTimeout);
            for (int poll = 0; poll < 4; ++poll, engine.clock.Advance(PollTimeout))
                PollWithoutWaiting(index);
            limit.emplace(impatience);
            SetDeviceTimeout(index, impatience);
            device.inUse = false;
        }
        SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);
        peer.StopServing();
    }

    void PollWithoutWaiting(int index)
    {
        DeviceInterfaceData& device = GetDevice(index);
        device.pollStep = device.retryCount = 0;
        device.callStart = device.requestTime = GetLocalTimeSeconds();
        DeviceStatus status = DEV_STATUS_BUSY;
        for (int step = 0; status == DEV_STATUS_BUSY || status == DEV_STATUS_CONTINUE; ++step) {
            ASSERT_LT(step, 2000) << "the poll never ends";
            QElapsedTimer duration;
            duration.start();
            const int sleeps = engine.clock.SleepCount();
            const bool hadJob = IsDeviceJobRunning(index);
            status = SendDeviceCommand(DEV_CMD_GET_DATA, index);
            ASSERT_LT(duration.elapsed(), PollTimeout / 2 * 1000) << "a step waited";
            ASSERT_TRUE(hadJob || IsDeviceJobRunning(index) || engine.clock.SleepCount() == sleeps) << "a step slept";
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            engine.clock.Advance(0.5);
        }
        EXPECT_NE(status, DEV_STATUS_EXCEPTION);
        for (int scan = 0; status == DEV_STATUS_DONE && scan < device.scanCount; ++scan) {
            for (int channel = 0; channel < device.scanChannelCount; ++channel)
                EXPECT_NE(GetScanValue(GetScanRecord(device, scan), channel).status, ValueStatus::Valid) << channel;
        }
    }

    TestEngine engine;
    DialogDriver user;
    ScriptedPrompts prompts;
    std::optional<OpcDaServer> opcServer;
    std::optional<CameraLibrary> cameraLibrary;
    std::vector<DeviceType> types;
};

INSTANTIATE_TEST_SUITE_P(, EveryDriver, testing::ValuesIn(ProgramDrivers()), [](const auto& info) {
    QString name = GetDriver(info.param).name;
    return name.removeIf([](QChar c) { return !c.isLetterOrNumber(); }).toStdString() + std::to_string(info.param);
});

TEST_P(EveryDriver, IsInTheCatalogue)
{
    user.OnDialog([this](QWidget& dialog) {
        const auto isOurs = [this](const XTreeSelectInfo& entry) {
            return std::ranges::count(types, static_cast<DeviceType>(entry.value)) > 0;
        };
        EXPECT_TRUE(types == std::vector{DeviceType::IRDEMO} ||
                    std::ranges::any_of(*dynamic_cast<XTreeSelect&>(dialog).entries, isOurs));
        Click(dialog, IdCancel);
    });
    SelectDeviceTypeFromCatalogue();
}

TEST_P(EveryDriver, KeepsItsSettingsThroughCancelWriteReadAndCopy)
{
    for (const DeviceType type : types) {
        SCOPED_TRACE(GetDeviceTypeName(type).toStdString());
        const int index = Add(type);
        const QByteArray configuration = FormatDeviceConfiguration();
        user.OnDialog([](QWidget& dialog) {
            EXPECT_NE(CurrentHelpTopic(), 0) << "F1 opens the manual at its first page";
            for (QLineEdit* edit : dialog.findChildren<QLineEdit*>())
                edit->setText("3");
            Click(dialog, IdCancel);
        });
        EXPECT_FALSE(EditDeviceSettings(index));
        EXPECT_EQ(FormatDeviceConfiguration(), configuration);

        ASSERT_TRUE(ApplyDeviceConfiguration(configuration, {}));
        SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
        EXPECT_EQ(FormatDeviceConfiguration(), configuration);

        CopyDevice(index);
        // A driver may ask what to copy, and keep the login to the device for which it was typed.
        if (DeviceCount() > 1) {
            EXPECT_EQ(GetDevice(1).channels, GetDevice(index).channels);
            EXPECT_EQ(LinesOf(1).count('\n'), LinesOf(index).count('\n'));
        }
    }
}

TEST_P(EveryDriver, SurvivesCutAndGarbledSettings)
{
    const int index = Add(types.front());
    const QByteArray lines = LinesOf(index);
    const auto read = [index](const QByteArray& text) {
        DeviceCommandBlock block(DEV_CMD_READ_LOCAL_CONFIG, index);
        block.bytes = text;
        ProcessDeviceCommand(nullptr, block);
        EXPECT_NE(block.status, DEV_STATUS_EXCEPTION) << text.constData();
        for (const DeviceCommand code : {DEV_CMD_GET_CHANNEL_NAMES, DEV_CMD_WRITE_LOCAL_CONFIG})
            EXPECT_NE(SendDeviceCommand(code, index), DEV_STATUS_EXCEPTION) << text.constData();
    };
    const QByteArray wild[] = {"-1", "2147483647", "99999999999999999999", "nan", "\r\n", ",", "\xFF", {"\0", 1}};
    std::mt19937 random(1);
    for (int round = 0; round < 150; ++round) {
        // The counts are near the start.
        const qsizetype reach = round % 2 ? lines.size() : std::min<qsizetype>(lines.size(), 60);
        const qsizetype at = random() % (reach + 1);
        read(lines.first(at));
        read(QByteArray(lines).replace(at, at < lines.size(), wild[random() % std::size(wild)]));
    }
}

TEST_P(EveryDriver, NeverWaitsForAMisbehavingPeerNorBelievesIt)
{
    SetLogFiles(TestFolder(), {});
    SetTraceLevel(TraceLevelWriteThrough);
    for (const Misbehaviour misbehaviour : {Misbehaviour::Silence, Misbehaviour::Closing, Misbehaviour::Garbage}) {
        SCOPED_TRACE(static_cast<int>(misbehaviour));
        const int index = Add(types.front());
        const InterfaceType port = GetInterfaceType(index);
        if (port != InterfaceType::NOPORT && port != InterfaceType::INTERN)
            MeasureAgainst(index, misbehaviour);
    }
    WriteTrace("the end");
    SetTraceLevel(TraceLevelOff);
    QByteArray trace;
    for (const QFileInfo& file : QDir(TestFolder()).entryInfoList({QFileInfo(TraceFilePath()).baseName() + '*'}))
        trace += ReadTestFile(file.filePath());
    EXPECT_TRUE(trace.contains("the end"));
    EXPECT_FALSE(trace.contains(Password));
}

} // namespace
