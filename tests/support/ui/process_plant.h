#pragma once

#include "app/core/application.h"
#include "app/engine/engine_services.h"
#include "drivers/opc_ua/opc_ua_driver.h"
#include "drivers/s7/s7_driver.h"
#include "engine/devices/commands/device_wide_commands.h"
#include "engine/devices/config/device_config_file.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_types.h"
#include "engine/hooks/remote_commands.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/scan/history_buffers.h"
#include "engine/settings/program/config_file.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/startup_settings.h"
#include "features/project_editor/channel_insertion.h"
#include "features/project_editor/config_commit.h"
#include "support/example_folder.h"
#include "support/modbus_server.h"
#include "support/opcua_server.h"
#include "support/s7_server.h"
#include "support/scripted_prompts.h"
#include "support/sql_server.h"
#include "support/ui/browser.h"

/// The service records from instruments of three makes, with a script on each scan, into its file and a database, and
/// has a web page. The desktop program in this process watches it as a second computer. Only root can give the PLC its
/// port.
class ProcessPlant {
public:
    using Values = std::vector<double>;

    /// The channels of the project, by their positions.
    enum {
        Count, ///< Modbus: how often it was asked
        Level, ///< Modbus
        Total, ///< MATH: Count + Heat + Weight
        Twice, ///< MATH: twice Count
        Heat,  ///< OPC UA
        Draught,
        Weight, ///< S7
        Echo,   ///< S7: what the script has written there, Level + Heat
        ChannelCount
    };

    explicit ProcessPlant(const QString& interval)
        : example(interval, {"--modbus", QString::number(meter.Port()), "--channels", "2", "--web", webPort, "--port",
                             QString::number(port)})
    {
        meter.AfterEachReply([](modbus_mapping_t& objects) { ++objects.tab_registers[0]; });
        Set(10, 20.5, 30);
    }

    ~ProcessPlant() { StopClient(); }

    void Set(int level, double heat, int weight)
    {
        meter.With([level](modbus_mapping_t& objects) { objects.tab_registers[1] = level; });
        kiln.Set("v1", heat);
        kiln.Set("v2", heat / 2);
        scales.Set('D', 0, QByteArray::number(0x10000 + weight, 16).last(4));
        now = {{Level, level}, {Heat, heat}, {Draught, heat / 2}, {Weight, weight}, {Echo, level + heat}};
    }

    void Configure() const
    {
        WriteTestFile(example.keyFile, ReadTestFile(example.keyFile) + "#LISTEN:\r\n127.0.0.1\r\n");
        WriteTestFile(example.Path("echo.zbs"),
                      "SetAnalogOutput \"S7 - 3: AO1\", GetOnlineData(2) + GetOnlineData(5), 0");
        LoadStartupSettings({.arguments = {"--ini", example.keyFile}});
        const EngineServices engine;
        ASSERT_TRUE(LoadBaseConfig() && LoadDeviceConfiguration());
        ChangeSettings([this](BaseConfigInfo& settings) {
            settings.sqlConnections[0] = {true, database.ConnectionString()};
            settings.web.refreshSeconds = 0.5f;
        });
        ASSERT_TRUE(SaveBaseConfig());
        ASSERT_NO_FATAL_FAILURE(AddDevices());
        ASSERT_NO_FATAL_FAILURE(ConfigureProject());
    }

    std::unique_ptr<ChildProcess> StartService() const
    {
        return std::make_unique<ChildProcess>(ProgramFolderOfBuild() + "/zelk",
                                              QStringList{"--ini", example.keyFile, "-SERVICE"});
    }

    void StartClient()
    {
        ASSERT_TRUE(Soon([this] { return !example.Data().isEmpty(); }));
        const ExampleFolder folder("1", {"--client", "--port", QString::number(port)}, "client");
        client.emplace();
        ASSERT_TRUE(client->InitInstance({"zelk", "--ini", folder.keyFile}));
        ASSERT_EQ(Connected<RemoteCommands>().OpenNamedProjects(0, {"Demo"}).size(), 1u);
    }

    void StopClient()
    {
        if (client)
            client->ExitInstance();
        client.reset();
    }

    static bool Soon(const std::function<bool()>& condition) { return QTest::qWaitFor(condition, 60000); }

    /// "2024-12-24 13:05:09.123" of a time in the data file, which counts local seconds plus five hours.
    static QString TimeText(double time)
    {
        constexpr double Shift = 5 * 3600;
        return QDateTime::fromMSecsSinceEpoch(std::llround((time - Shift) * 1000), Qt::UTC)
            .toString("yyyy-MM-dd hh:mm:ss.zzz");
    }

    bool ClientSeesThem()
    {
        Watch();
        return !watched.empty() && std::ranges::all_of(now, [this](const auto& each) {
            return watched.rbegin()->second.at(each.first) == each.second;
        });
    }

    void ExpectThatAllSeeThem()
    {
        EXPECT_TRUE(Soon([this] { return ClientSeesThem(); }));
        EXPECT_TRUE(Soon([this] { return PageShowsThem(); })) << testing::PrintToString(ShownByPage());
        const QString row = QString("select 1 from zelk_demo where c%1 = %2").arg(Level).arg(now[Level]);
        EXPECT_TRUE(Soon([&] { return !database.Ask(row).isEmpty(); }));
        Watch();
    }

    QString PageUrl() const { return "http://127.0.0.1:" + webPort + "/index.asp"; }

private:
    static DeviceInterfaceData& AddDevice(int index, DeviceType type)
    {
        DeviceInterfaceData& device = GetDevice(index);
        SetDeviceIdentity(device, {type, index + 1});
        device.active = true;
        device.interfaceType = InterfaceType::ETHERNET;
        device.channels = 2;
        device.timeout = 30;
        return device;
    }

    void AddDevices() const
    {
        OPCUADeviceInfo& opc = OpcUADriver::SettingsOf(AddDevice(1, DeviceType::OPCUA));
        opc.access.serverUrl = kiln.Url();
        for (const QString node : {"v1", "v2"})
            opc.readChannels.push_back({.name = node, .nodeId = {1, node}});
        DeviceInterfaceData& device = AddDevice(2, DeviceType::S7);
        device.netAddress = scales.Address();
        S7DeviceInfo& s7 = S7Driver::SettingsOf(device);
        const S7ChannelInfo echo{.area = S7Area::DataBlock, .address = 4, .type = S7DataType::Real};
        s7.readChannels = {{.area = S7Area::DataBlock}, echo};
        s7.writeChannels = {echo};
        SetDeviceCount(3);
        UpdateAllDevices();
        ASSERT_TRUE(SaveCfgFile());
    }

    void ConfigureProject() const
    {
        ScriptedPrompts user;
        const std::shared_ptr<CProject> project = CreateProject(OpenKind::Hidden);
        ASSERT_EQ(OpenProject(*project, example.Path("Demo.pro")), ProjectOpenResult::Opened);
        const std::shared_ptr<ConfigSession> session = OpenConfigSession(*project);
        for (const int index : {1, 2}) {
            const DeviceInterfaceData& device = GetDevice(index);
            const NewChannels wanted{.count = 2, .device = device.Id(), .inputName = device.channelNames.value(0)};
            ASSERT_TRUE(InsertChannels(*session, InsertPosition::Bottom, wanted));
        }
        ASSERT_EQ(session->Channels().Count(), ChannelCount);
        ChangeMathString(session->Channels()[Total], "X1+X5+X7");
        for (Channel& channel : session->Channels())
            channel.settings.sqlColumnName = QString("c%1").arg(channel.number - 1);
        ProjectSettings& settings = session->editProject->settings;
        settings.sqlConnection = 0;
        settings.automation.flags = AUTOMATION_EXPORT_AT_STOP;
        settings.automation.scripts[ScriptEvent::EachScan] = {.enabled = true, .file = example.Path("echo.zbs")};
        EXPECT_EQ(CommitConfiguration(*session), CommitResult::Saved) << qPrintable(user.shown.join('\n'));
        CloseConfigSession(*session);
        CloseProject(*project);
    }

    /// Takes what the client has received since.
    void Watch()
    {
        const auto views = ProjectDocuments();
        if (views.empty())
            return;
        if (views[0] != view.lock())
            cursor = {};
        view = views[0];
        HistoryScans scans;
        do {
            CopyScansSince(*views[0], ScanHistory::ShortTerm, cursor, scans);
            for (int scan = 0; scan < scans.Count(); ++scan) {
                Values values;
                for (int channel = 0; channel < scans.channelCount; ++channel)
                    values.push_back(scans.Value(scan, channel).value);
                watched[TimeText(scans.times[scan])] = values;
            }
        } while (scans.more);
    }

    /// In the order of the channels.
    Values ShownByPage() const
    {
        Values values;
        const QString page = QString::fromUtf8(Curl({PageUrl()}));
        for (const QString& item : page.split("<b>").mid(1))
            values.push_back(item.section("</b>", 0, 0).remove(QRegularExpression("<[^>]*>")).toDouble());
        return values;
    }

    bool PageShowsThem() const
    {
        const Values shown = ShownByPage();
        return shown.size() == ChannelCount && shown[Total] == shown[Count] + shown[Heat] + shown[Weight] &&
               shown[Twice] == 2 * shown[Count] &&
               std::ranges::all_of(now, [&](const auto& each) { return shown[each.first] == each.second; });
    }

    ModbusServer meter;
    OpcUaServer kiln;
    S7PlcServer scales{S7PlcServer::UsualPort};
    const int port = FreePort();
    const QString webPort = QString::number(FreePort());
    std::optional<CZelkApp> client;
    std::weak_ptr<CProject> view;
    HistoryCursor cursor;

public:
    SqlServer database{SqlServer::PostgreSql};
    const ExampleFolder example;
    std::map<int, double> now;         ///< what the instruments deliver, by its channel
    std::map<QString, Values> watched; ///< what the client has received, by its time
};
