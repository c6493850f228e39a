#include "full_project.h"

#include "engine/devices/table/device_types.h"
#include "engine/project/scan/scan_devices.h"
#include "engine/project/tokens/variables.h"
#include "support/test_project.h"

namespace {

ScheduleInfo Schedule(int minute)
{
    ScheduleInfo schedule;
    for (ScheduleEntry& entry : schedule.entries)
        entry = {true, ScheduleKind::Weekly, 2, 6, minute++, {}, 0};
    schedule.spare = 7;
    schedule.intervalOn = true;
    schedule.days = 3;
    schedule.hours = 4;
    schedule.minutes = minute;
    return schedule;
}

void FillHead(ProjectSettings& s)
{
    s.guid = QUuid(0x1a, 2, 3, 4, 5, 6, 7, 8, 9, 10, 0xff);
    s.serverGuid = QUuid::createUuid();
    s.origin = ProjectOrigin::DeviceDownload;
    s.customMode = 4;
    s.password = "Aä";
    s.changeComment = "New limits";
    s.displayType = 200;
    s.fileFlags = 40000;
    s.owners = {"Meier", "17", {{OwnerKind::Group, "Shift", {}}}};
    s.description = {"Müller & Co", "Channels: all", "Operator 1", {}, {}, {"a\tb", "Groups: none"}};
    for (int line = 0; line < ProjectCommentCount; ++line) {
        s.description.comments[line] = QString("Comment %1").arg(line);
        s.description.commentTitles[line] = line == 3 ? QString("Unit:") : QString("Title %1").arg(line);
    }
    s.importInfo = {"S1", "B2", "L3", {{"Name", "Value"}, {"", "x"}}};
    s.functionFile = "C:\\m\\f.mat";
    s.polynomialFile = "C:\\m\\p.pol";
    s.aliases = {{"HALF", "0.5"}};
}

void FillRecording(ProjectSettings& s)
{
    s.interval = {2.5, IntervalUnit::Minutes, 150};
    s.secondsSampleRate = 150;
    s.timeSync = {true, 2, 3};
    s.autoStart = {true, 1700000000};
    s.autoStop = {true, 1700003600};
    s.autoStopDuration = {true, 2, 30};
    s.autoStopScans = {true, 77};
    s.external = {true, true, "DI1", "DI2"};
    s.triggerDevice = {DeviceType::MODBUS, 2};
    s.triggers = {{TriggerComparison::AtOrBelow, 2, 1.5f, TriggerKind::Stop, false}};
    s.pretriggerInterval = 0.25;
    s.zeroMeasurement = {6, 4, 1, {{0, "First"}, {0, "Second"}}};
    s.format = {IndexType::Relative, IndexMode::ByDevice, SaveMode::ChangedValues, false};
    s.reduction = {ReductionType::Controlled,
                   true,
                   1.5f,
                   TimeUnit::Hours,
                   5400,
                   true,
                   2,
                   true,
                   true,
                   true,
                   PartialSavingMode::SkipFirstPart,
                   12,
                   TimeUnit::Minutes,
                   true,
                   AlarmImageSaving::OneShot,
                   "1,2;3,4"};
    s.autoFile = {AutoFileMode::Extended,
                  {AutoFileTrigger::Alarm, AutoFileTrigger::ScanCount},
                  5,
                  500,
                  true,
                  AutoFilePeriod::Weekly,
                  6,
                  7,
                  AutoFileNaming::YearNumber,
                  8,
                  9,
                  10,
                  11,
                  12,
                  FixpointPeriod::Monthly,
                  3,
                  14,
                  15,
                  AutoFileRestart::CreateNewFile};
    s.longTermBuffer = {true, 50};
    s.secondCopy = {true, "D:\\Copy"};
    s.home = {SharedText("C:\\Home.pro"), QUuid::createUuid()};
    s.measurementStarts = {true, {1700000000.5, 1700000100}};
    s.electronicRecords = {true, 3, true, "C:\\B", "b.bdb", "Line 1", {"Made", "Checked", "Released"}};
    s.batchRestore = {"db", "file.baf", "00001"};
    s.cloudConnection = 1;
    s.sqlConnection = 2;
    s.sqlTableName = "Oven";
}

void FillAlarms(ProjectSettings& s)
{
    const auto add = [&s](AlarmActionType type, const QString& text, int option) -> AlarmActionInfo& {
        AlarmActionInfo& action = s.alarms.actions.emplace_back();
        action.type = type;
        action.text = text;
        action.option = option;
        return action;
    };
    add(ALARM_ACTION_MESSAGE, "Hot, very", 0).messageOption = 3;
    add(ALARM_ACTION_SMS, "Come, now", 0).smsNumbers = {"", "B", "", "", "E"};
    add(ALARM_ACTION_OUTPUT, "Horn, east", 2).outputDuration = 1.5;
    AlarmActionInfo& mail = add(ALARM_ACTION_EMAIL, "One\r\nTwo", 1);
    mail.reservedText = "r";
    mail.recipient1 = "a@b";
    mail.recipient2 = "c@d";
    mail.subject = "Alarm";
    add(ALARM_ACTION_SCRIPT, "x.vbs", 3);
    add(static_cast<AlarmActionType>(7), {}, 0);
    add(ALARM_ACTION_IRIMAGE, "1,2,3,4", 1);
    s.alarms.defaultAlarmComments = QStringList{"Seen", "Mended"};
    s.alarms.userAlarmLevelsText = "1-4,6";
    s.alarms.useDynamicAlarmFile = true;
    s.alarms.dynamicAlarmFileIndex = 1;
    for (const char* name : {"Cold", "Warm"})
        s.dynamicAlarmFiles.emplace_back().name = name;
}

void FillAutomation(AutomationSettings& a)
{
    a.flags = {AUTOMATION_EXPORT_AT_STOP, AUTOMATION_ALARM_AT_STOP};
    int serial = 1;
    for (ScriptEventEntry& event : a.scripts.events)
        event = {true, ScriptMode::Client, QString("s%1.js").arg(serial++), {}, 0};
    a.scripts.scanCallInterval = 5;
    a.scripts.leadTime = 0.5f;
    a.scripts.schedule = Schedule(1);
    a.scripts.buttonText = "Recipe";
    a.autoExport = {true, true, '\t', true, "out.csv", InvalidDataOutput::Text, -1.5f, true, "n/a", "r", Schedule(5)};
    using Graphic = GraphicPrintOptions;
    a.graphicPrints.fill({{1, 3},
                          Graphic::ChannelSelection::Listed,
                          Graphic::PageMode::TimePerPage,
                          2,
                          2.5f,
                          Graphic::TimeUnit::Hours,
                          true,
                          true,
                          "page",
                          "windows",
                          "Laser",
                          false});
    const PrintRange range{PrintRangeMode::Last, 4, PrintRangeUnit::Hours};
    const StatisticPrintOptions statistic{true, false, false, false, false, false, range, 2, {2, 4}, "stat", "Ink"};
    a.scheduledStatisticPrints.fill({true, Schedule(10), statistic});
    a.statisticPrints.fill(statistic);
    const AlarmPrintOptions alarm{true, AlarmReportType::Statistics, range, AlarmPrintItem::Comment, {1}, "al", "P", 0,
                                  0};
    a.scheduledAlarmPrints.fill({true, Schedule(20), alarm});
    a.alarmPrints.fill({true, {}, alarm});
}

void FillDisplay(ProjectSettings& s)
{
    const ChannelGroup leaf{"Empty", QUuid(2, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0), {}, {}};
    const ChannelGroup inner{"Oven", QUuid(3, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0), {0b1101}, {leaf}};
    s.groups = ChannelGroup{"All", QUuid(1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0), {0b1111}, {inner, leaf}};
    s.groupManager = {GroupManagerWidth::Variable, 333, GroupLabel::Device};
    s.referenceFile = {"2024_05", 0xAB00CD, false};
    s.tripLines = {{false, 2, 250.5f, 0xFF, 3, 0}};
    UserCurveInfo& curve = s.userCurves.emplace_back();
    curve.name = "Ramp";
    curve.tables[0] = {{20, 1.5f, false}};
    s.userColors.fill(0x123456);
    s.defaultPrintLayouts.fill("layout");
    s.onlineLayout = {"On\t1", true};
    s.offlineLayout = {"Off\t0", true};
    s.presetTimes = {{true, 3, TimeUnit::Hours}, {true, 4, TimeUnit::Seconds}, true};
    for (ColumnLayoutEntry& column : s.columns)
        column = {!column.visible, column.width + 1, ConfigColumnCount - 1 - column.position};
    s.userColumns.fill({UserColumnType::List, 20, "Place", {"North", "South"}});
    s.tagManagement = {3, true, true};
    s.screens = {.items = {{.type = SWItemType::Bitmap, .text = "odd.bmp", .embeddedData = {"BM"}}},
                 .pages = {{.name = "Plant"}}};
    s.analyses = {{.name = "Gas", .channels = {{0, 1}, {0, 1}}}};
    s.reports = {{.name = "Week", .items = {{.text = "Hall"}}}};
}

void FillChannel(ChannelSettings& c)
{
    c.color = 0x00FF80;
    c.displayHigh = 250.5;
    c.displayLow = -20;
    c.decimals = 2;
    c.automaticDecimals = false;
    c.options = ChannelOption::MathOn;
    c.marker = 3;
    c.display = {DisplayFlag::Digital, DisplayFlag::Logarithmic};
    c.zeroCorrection = ZeroCorrection::MathData;
    c.dataMode = DataMode::Hold;
    c.divisor = 10;
    c.savingType = SavingType::DeadBand;
    c.savingValue = 0.5f;
    c.type = ChannelType::Integrator;
    c.integratorMaximum = 9999;
    c.lineWidth = 4;
    c.numberFormat = NumberFormat::Exponent6;
    c.unit = "°C";
    c.comment = "Zone";
    c.formula = "X1*2";
    const AlarmDelayInfo delay{true, 9, AlarmEventKind::High, 1, true, AlarmDelayAction::Suspend, true};
    c.levels.fill({true,
                   ALARM_TYPE_DL,
                   "12.5",
                   "3",
                   0.25f,
                   6,
                   0x8000,
                   {1, 2, 3, 4, 7},
                   Flags{ALARM_FLAG_LOG, ALARM_FLAG_HAS_MESSAGE, ALARM_FLAG_HAS_OUTPUT, ALARM_FLAG_SET_DEVICE},
                   "Lamp",
                   8,
                   "help.html",
                   "30",
                   5,
                   delay});
    c.outputs.fill({"AO1", true, 1, 2, 3, 5, true, 0.125f});
    c.alarmAnalogOutputs.fill({true, "AO2"});
    c.userColumns.fill({1, "North"});
    c.sqlColumnName = "zone_1";
    c.deviceSerial = "SN7";
}

} // namespace

std::shared_ptr<CProject> MakeFullProject()
{
    std::shared_ptr<CProject> project = MakeTestProject(2);
    AddTestChannel(*project, {DeviceType::MODBUS, 2});
    AddTestMathChannel(*project, "X1+X2");
    FillChannel(project->channels[0].settings);
    ProjectSettings& settings = project->settings;
    FillHead(settings);
    FillRecording(settings);
    FillAlarms(settings);
    FillAutomation(settings.automation);
    FillDisplay(settings);

    const std::vector<VariableValue> values = {{VariableType::Int16, -5},     {VariableType::Int32, 70000},
                                               {VariableType::Float, 1.5f},   {VariableType::Double, 2.25},
                                               {VariableType::Date, 1.7e9},   {VariableType::Text, QString("a\r\nb")},
                                               {VariableType::Boolean, true}, {VariableType::Byte, 200}};
    for (const VariableValue& value : values)
        SetVariable(*project, QString("V%1").arg(static_cast<int>(value.type)), value, VariableFlag::Stored);
    SetVariable(*project, "Passing", values[0]);

    InitScanDevices(*project);
    ScanDeviceEntry& device = project->scanDevices.at(0);
    device.identification = "Meter\r\nV2";
    device.serialNumber = "SN7";
    device.imageExport = {ImageExportFlag::EachScan,
                          ImageFlag::AddTime,
                          50,
                          80.5f,
                          -5,
                          2,
                          3,
                          4,
                          ImageFileFormat::Jpg,
                          ImageTemperatureMode::OffsetToAverage,
                          "cam.jpg",
                          {FileRetentionRule::Mode::KeepLastFiles, 5, 2, FileRetentionRule::Unit::Days}};
    project->scanDevices.at(1).serialNumber = "SN8";
    return project;
}

QByteArray WithChecksum(QByteArray bytes)
{
    // CRC-16/MODBUS, bit by bit; the file has its high byte first.
    unsigned crc = 0xFFFF;
    for (const char byte : bytes) {
        crc ^= static_cast<unsigned char>(byte);
        for (int bit = 0; bit < 8; ++bit)
            crc = (crc & 1) != 0 ? (crc >> 1) ^ 0xA001 : crc >> 1;
    }
    return bytes.append(static_cast<char>(crc >> 8)).append(static_cast<char>(crc & 0xFF));
}
