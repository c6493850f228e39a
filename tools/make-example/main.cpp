// Makes a complete working folder: simulated devices, and a project that starts with the program.

#include "app/engine/engine_services.h"
#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/system/program_folders.h"
#include "drivers/modbus/modbus_driver.h"
#include "drivers/opc_ua/opc_ua_driver.h"
#include "engine/acquisition/manager/project_list.h"
#include "engine/devices/commands/device_wide_commands.h"
#include "engine/devices/config/device_config_file.h"
#include "engine/devices/table/device_interface_data.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_types.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/project_file.h"
#include "engine/project/math/math_preparation.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/model/channels/default_colors.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/project.h"
#include "engine/project/scan/scan_devices.h"
#include "engine/project/scan/time_base.h"
#include "engine/settings/program/config_file.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/startup_settings.h"
#include "features/window_layouts/project_window_manager.h"
#include "make-example/tour.h"

#include <QCommandLineParser>
#include <QCoreApplication>
#include <QDir>

#include <cstdio>
#include <optional>

namespace {

constexpr int MaxChannels = 30000;
constexpr double ShortestInterval = 0.001;
constexpr int UsageError = 2;

/// The first simulated channel is a saw-tooth from 0 to 10, which passes this after some ten scans.
constexpr char TrippingLimit[] = "3";
/// Beyond the random walk too, however long it runs.
constexpr char UnreachableLimit[] = "1e15";

struct Example {
    QDir folder;
    int devices = 1;
    int channels = 10; ///< of each device
    double interval = 1;
    std::optional<int> modbusPort;
    bool ownPorts = false; ///< the second Modbus device uses the port after that, and so on
    std::optional<int> opcUaPort;
    std::optional<int> webPort;
    QString script;     ///< runs when the measurement has started
    QString scanScript; ///< runs after each scan
    QString database;   ///< an ODBC connection for the SQL logging
    int remotePort = 0;
    bool client = false;
    bool tour = false;

    QString KeyFile() const { return folder.filePath("#zelk.ini"); }
    QString ProjectFile() const { return folder.filePath("Demo.pro"); }
};

std::optional<Example> ReadArguments()
{
    QCommandLineParser parser;
    parser.setApplicationDescription("Makes a working folder for 'zelk --ini DIR/#zelk.ini'.");
    parser.addHelpOption();
    parser.addPositionalArgument("DIR", "The folder to make.");
    parser.addOption({"devices", "Simulated devices, 1 to 500.", "N", "1"});
    parser.addOption({"channels", "Channels of each device; 30000 in all at most.", "N", "10"});
    parser.addOption({"interval", "The scan interval, from 0.001 on.", "SECONDS", "1"});
    parser.addOption({"modbus", "Modbus TCP devices at this port of 127.0.0.1, in place of simulated ones.", "PORT"});
    parser.addOption({"own-ports", "Each Modbus device has a port of its own, from that one on."});
    parser.addOption(
        {"opcua", "OPC UA devices at this port of 127.0.0.1, which read the nodes ns=1;s=v1, v2...", "PORT"});
    parser.addOption({"web", "Switches the web server on at this port, without login, with the sample pages.", "PORT"});
    parser.addOption({"script", "A script to run when the measurement has started; *.js is JScript.", "FILE"});
    parser.addOption({"scan-script", "A script to run after each scan.", "FILE"});
    parser.addOption({"sql", "Logs the values to this database, as c1, c2...", "ODBC CONNECTION"});
    parser.addOption({"port", "The port of the remote link; 0 for any that is free.", "PORT",
                      QString::number(RemoteSettings().port)});
    parser.addOption({"client", "A client of the server on this computer, which measures nothing itself."});
    parser.addOption({"tour", "Adds a process screen, a print layout and a script; servers listen at 127.0.0.1 only."});
    parser.process(*QCoreApplication::instance());

    const auto port = [&parser](const char* option) {
        return parser.isSet(option) ? std::optional<int>(parser.value(option).toUShort()) : std::nullopt;
    };
    const auto file = [&parser](const char* option) {
        return parser.isSet(option) ? QDir().absoluteFilePath(parser.value(option)) : QString();
    };
    const Example example{QDir(QDir(parser.positionalArguments().value(0)).absolutePath()),
                          parser.value("devices").toInt(),
                          parser.value("channels").toInt(),
                          parser.value("interval").toDouble(),
                          port("modbus"),
                          parser.isSet("own-ports"),
                          port("opcua"),
                          port("web"),
                          file("script"),
                          file("scan-script"),
                          parser.value("sql"),
                          parser.value("port").toUShort(),
                          parser.isSet("client"),
                          parser.isSet("tour")};
    if (parser.positionalArguments().size() == 1 && example.devices >= 1 && example.devices <= MaxDevices &&
        example.channels >= 1 && example.channels <= MaxChannels / example.devices &&
        example.interval >= ShortestInterval && example.interval <= SecondsPerDay && example.modbusPort != 0 &&
        example.opcUaPort != 0 && example.webPort != 0)
        return example;
    std::fputs(qPrintable(parser.helpText()), stderr);
    return std::nullopt;
}

bool WriteKeyFile(const Example& example)
{
    const QString keys = Format("#WORKDIR:\r\n%s\r\n#DOCUMENTDIR:\r\n%s\r\n#SMARTREPAIR:\r\n1\r\n"
                                "#AUTOSTARTQUESTION:\r\n0\r\n%s%s",
                                example.folder.path(), example.folder.path(),
                                example.script.endsWith(".js") ? "#SCRIPTENGINE:\r\n1\r\n" : "",
                                example.tour ? "#LISTEN:\r\n127.0.0.1\r\n" : "");
    return example.folder.mkpath(".") && WriteWholeFile(example.KeyFile(), keys.toUtf8());
}

/// Channel k is the holding register at the protocol address k - 1.
void PointAtModbusServer(DeviceInterfaceData& device, int port)
{
    constexpr int FirstHoldingRegister = 400001;
    device.interfaceType = InterfaceType::ETHERNET;
    device.netAddress = "127.0.0.1";
    device.address = port;
    for (int channel = 0; channel < device.channels; ++channel)
        ModbusDriver::SettingsOf(device).readList.push_back({.address = FirstHoldingRegister + channel});
}

void PointAtOpcUaServer(DeviceInterfaceData& device, int port)
{
    OPCUADeviceInfo& settings = OpcUADriver::SettingsOf(device);
    settings.access.serverUrl = Format("opc.tcp://127.0.0.1:%d", port);
    for (int channel = 1; channel <= device.channels; ++channel)
        settings.readChannels.push_back({.name = QString::number(channel), .nodeId = {1, QString("v%1").arg(channel)}});
}

DeviceType TypeOfDevices(const Example& example)
{
    if (example.opcUaPort)
        return DeviceType::OPCUA;
    return example.modbusPort ? DeviceType::MODBUS : DeviceType::TESTDRV;
}

bool WriteDevices(const Example& example)
{
    for (int index = 0; index < example.devices; ++index) {
        DeviceInterfaceData& device = GetDevice(index);
        SetDeviceIdentity(device, {TypeOfDevices(example), index + 1});
        device.active = true;
        device.interfaceType = InterfaceType::NOPORT;
        device.address = device.secAddress = 1;
        device.channels = example.channels;
        if (example.opcUaPort)
            PointAtOpcUaServer(device, *example.opcUaPort);
        else if (example.modbusPort)
            PointAtModbusServer(device, *example.modbusPort + (example.ownPorts ? index : 0));
    }
    SetDeviceCount(example.devices);
    UpdateAllDevices();
    return SaveCfgFile();
}

Channel& AppendChannel(CProject& project, DeviceId device, const QString& tag)
{
    Channel& channel = project.channels.Append(MakeDefaultChannel());
    channel.settings.deviceType = device.type;
    channel.settings.specifier = device.specifier;
    channel.settings.uniqueId = channel.number;
    channel.settings.tag = tag;
    channel.settings.unit = "V";
    return channel;
}

void AppendMathChannel(CProject& project, const QString& tag, const QString& formula)
{
    Channel& channel = AppendChannel(project, {DeviceType::MATH, 1}, tag);
    channel.settings.inputName.clear();
    channel.settings.options.Set(ChannelOption::MathOn);
    ChangeMathString(channel, formula);
}

void AddHighAlarms(CProject& project)
{
    AlarmActionInfo message;
    message.type = ALARM_ACTION_MESSAGE;
    message.text = "Too high";
    const int action = AddAlarmAction(project.settings.alarms, message);
    for (Channel& channel : project.channels) {
        AlarmLevelSettings& level = channel.settings.levels[0];
        level.enabled = true;
        level.type = ALARM_TYPE_H;
        level.valueText = channel.number == 1 ? TrippingLimit : UnreachableLimit;
        level.actions[0] = action;
        level.flags.Set(ALARM_FLAG_LOG);
        UpdateLevelActionFlags(channel, project, 0);
    }
}

/// A trend above the bars of the first channels.
bool WriteStartLayout(CProject& project)
{
    constexpr int MostBars = 12;
    constexpr float Split = 0.55f;
    GraphSettings trend;
    trend.xSpan = SecondsPerMinute;
    BarViewSettings bars;
    bars.grid.columns = std::min(project.channels.Count(), MostBars);
    for (int number = 1; number <= bars.grid.columns; ++number)
        bars.items.push_back({number, BarHeader::Tag});
    const QString path = project.files.path;
    const PWMLayoutInfo layout{
        .name = "Trend and bars",
        .closing = LayoutClosing::ProjectWindows,
        .windows = {
            {.kind = WindowKind::Bar, .placement = {0, Split, 1, 1}, .projectPath = path, .settings = bars},
            {.kind = WindowKind::Trend, .placement = {0, 0, 1, Split}, .projectPath = path, .settings = trend}}};
    project.settings.onlineLayout = {layout.name, true};
    return ProjectWindowManager{{layout}}.Save(
        ProjectWindowManager::GetLayoutFileName(&project, LayoutFileKind::Project), &project);
}

bool WriteProject(const Example& example)
{
    constexpr double DisplayRange = 10;
    const auto project = MakeProject();
    SetProjectPath(*project, example.ProjectFile());
    SetScanInterval(*project, example.interval);
    project->settings.presetTimes.online = {.enabled = true, .amount = 1, .unit = TimeUnit::Minutes};
    project->settings.format = {.saveMode = SaveMode::FixedBlocks, .blockCrc = true};

    BuildDefaultColorList(Settings()->display.backgroundPercent);
    for (const DeviceInterfaceData& device : ConfiguredDevices()) {
        for (const QString& input : device.channelNames) {
            Channel& channel = AppendChannel(*project, device.Id(), Format("Signal %d.%s", device.specifier, input));
            channel.settings.inputName = input;
            channel.settings.displayHigh = DisplayRange * device.specifier;
        }
    }
    AppendMathChannel(*project, "Sum", Format("X1+X%d", std::min(2, project->channels.Count())));
    AppendMathChannel(*project, "Double", "X1*2");
    AddHighAlarms(*project);
    project->settings.automation.scripts[ScriptEvent::StartMeasurement] = {.enabled = !example.script.isEmpty(),
                                                                           .file = example.script};
    project->settings.automation.scripts[ScriptEvent::EachScan] = {.enabled = !example.scanScript.isEmpty(),
                                                                   .file = example.scanScript};
    if (!example.database.isEmpty()) {
        project->settings.sqlConnection = 0;
        for (Channel& channel : project->channels)
            channel.settings.sqlColumnName = Format("c%d", channel.number);
    }

    InitScanDevices(*project);
    return (!example.tour || AddTour(*project)) && InitMath(*project) && WriteStartLayout(*project) &&
           SaveProjectFile(*project) == SaveResult::Saved;
}

/// The samples lie beside this program.
bool SetUpWebServer(int port)
{
    constexpr float RefreshSeconds = 1;
    ChangeSettings([port](BaseConfigInfo& settings) {
        settings.web.active = true;
        settings.web.port = port;
        settings.web.refreshSeconds = RefreshSeconds;
    });
    const QFileInfoList samples = QDir(QCoreApplication::applicationDirPath() + "/web").entryInfoList(QDir::Files);
    return !samples.isEmpty() && std::ranges::all_of(samples, [](const QFileInfo& sample) {
        return CopyFileRange(sample.filePath(), JoinPath(Settings()->web.rootFolder, sample.fileName())) == FILE_OK;
    });
}

/// A project list rather than the file of running projects, which forgets a project once it was stopped.
bool WriteAutostart(const Example& example)
{
    const ProjectList list{.entries = {{example.ProjectFile()}}, .file = example.folder.filePath("Demo.prl")};
    ChangeSettings([&](BaseConfigInfo& settings) {
        settings.start.loadProjectList = settings.start.startProjectList = settings.start.openLayout = !example.client;
        settings.start.projectListFile = list.file;
        settings.alarms.commentOnAcknowledge = true;
        settings.remote.port = example.remotePort;
        if (!example.database.isEmpty())
            settings.sqlConnections[0] = {true, example.database};
        if (example.client) {
            settings.general.operationMode = OperationMode::Client;
            settings.remote.connections.front() = {true, "127.0.0.1", {}, {}};
        }
    });
    ProgramFolders folders = GetProgramFolders();
    folders.projects = example.folder.path() + '/';
    SetProgramFolders(folders);
    return list.Save() && SaveBaseConfig();
}

int Fail(const char* what, const Example& example)
{
    std::fprintf(stderr, "make-example: %s %s\n", what, qPrintable(example.folder.path()));
    return 1;
}

} // namespace

int main(int argc, char** argv)
{
    const QCoreApplication application(argc, argv);
    const std::optional<Example> example = ReadArguments();
    if (!example)
        return UsageError;
    if (FileExists(example->KeyFile()) || FileExists(example->ProjectFile()))
        return Fail("there is a working folder already in", *example);
    const auto isMissing = [](const QString& file) { return !file.isEmpty() && !FileExists(file); };
    if (isMissing(example->script) || isMissing(example->scanScript))
        return Fail("cannot find the script for", *example);
    if (!WriteKeyFile(*example))
        return Fail("cannot write to", *example);

    LoadStartupSettings({.arguments = {"--ini", example->KeyFile()}});
    const EngineServices engine;
    if (!WriteDevices(*example) || !WriteProject(*example) ||
        (example->webPort && !SetUpWebServer(*example->webPort)) || !WriteAutostart(*example))
        return Fail("could not complete", *example);
    std::printf("%s\n", qPrintable(example->KeyFile()));
    return 0;
}
