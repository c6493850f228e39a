#include "features/device_manager/ui/device_catalogue.h"

#include "common/files/files.h"
#include "common/format.h"
#include "common/system/program_folders.h"
#include "drivers/kit/ui/texts.h"
#include "engine/devices/table/device_types.h"
#include "features/device_manager/ui/texts.h"
#include "toolkit/dialogs/x_tree_select.h"

#include <QDir>

namespace {

using enum DeviceType;

struct Model {
    const char* text;
    DeviceType type;
};

struct Group {
    QString name;
    std::vector<Model> models;
    std::vector<Group> groups = {};
};

Group CommonModels()
{
    Group group{Format("<%s>", text::CommonDevices),
                {{"ALLDRV", ALLDRV},
                 {"CANBUS", CANBUS},
                 {"DV2D", DV2D},
                 {"FILEDRV", FILEDRV},
                 {"IRDEMO", IRDEMO},
                 {"KEYDRV", KEYDRV},
                 {"MODBUS", MODBUS},
                 {"MQTT", MQTT},
                 {"OPCDA", OPC},
                 {"OPCUA", OPCUA},
                 {"SMSDRV", SMSDRV},
                 {"TESTDRV", TESTDRV},
                 {"TOPASS", TOPASS},
                 {"WITS", WITS}}};
    if (!IsDirectory(QDir(GetProgramFolders().program).filePath("IRDemo")))
        std::erase_if(group.models, [](const Model& model) { return model.type == IRDEMO; });
    return group;
}

std::vector<Group> YokogawaSeries()
{
    return {
        {"DARWIN",
         {{"DA100", DA100},
          {"DC100", DC100},
          {"DR130", DR130},
          {"DR231", DR231},
          {"DR232", DR232},
          {"DR241", DR241},
          {"DR242", DR242}}},
        {"MX/MW", {{"MX100", MX100}, {"MW100", MW100}}},
        {"DX/MV/FX",
         {{"DX200", DX200},
          {"DX200P", DX200P},
          {"MV200", MV200},
          {"DX100", DX100},
          {"DX100P", DX100P},
          {"MV100", MV100},
          {"FX100", FX100},
          {"DX1000", DX1000},
          {"DX2000", DX2000},
          {"MV1000", MV1000},
          {"MV2000", MV2000}}},
        {"CX", {{"CX2000", CX2000}, {"CX1000", CX1000}}},
        {"GX/GP/GM", {{"GX10", GX10}, {"GP10", GP10}, {"GX20", GX20}, {"GP20", GP20}, {"GM10", GM10}}},
        {"HR", {{"HR1300", HR1300}, {"HR2300", HR2300}, {"HR2400", HR2400}, {"HR2500", HR2500}, {"DA2500", DA2500}}},
        {"LR", {{"LR4100", LR4100}, {"LR8100", LR8100}, {"LR12000", LR12000}}},
        {"OR", {{"OR1400", OR1400}, {"ORM", ORM}, {"ORP", ORP}}},
        {"UR", {{"UR1000", UR1000}, {"UR1800", UR1800}, {"UR10000", UR10000}, {"UR20000", UR20000}}},
        {"VR", {{"VR100", VR100}, {"VR200", VR200}}},
        {"DPM",
         {{"2531", DPM2531},
          {"WT110", WT110},
          {"WT130", WT130},
          {"WT200", WT200},
          {"WT210", WT210},
          {"WT230", WT230},
          {"WT310", WT310},
          {"WT330", WT330},
          {"WT1010", WT1010},
          {"WT1030", WT1030},
          {"WT1030M", WT1030M},
          {"WT2010", WT2010},
          {"WT2030", WT2030},
          {"WT500", WT500},
          {"WT1600", WT1600},
          {"WT1800", WT1800},
          {"WT3000", WT3000},
          {"WT5000", WT5000}}},
        {"Controller", {{"GS-Ctrl", GSCTRL}}},
        {"Scopes", {{"DL708", DL708}, {"DL716", DL716}}},
        {"XL", {{"XL100", XL100}}},
    };
}

std::vector<Group> LegacyMakers()
{
    return {
        {"Beamex", {{"MC5", MC5}}},
        {"Eurotherm", {{"5100E", Model5100E}, {"5100V", Model5100V}, {"5180V", Model5180V}, {"5000B", Model5000B}}},
        {"Fluke", {{"NetDaq", NetDaq}}},
        {"Gantner", {{"ISM110", ISM110}, {"IDL100", IDL100}, {"e.bloxx", EBloxx}}},
        {"ICP", {{"P8R8 / P16R16", ICPDRV}}},
        {"InfraTec", {{"VarioCam", VARIOCAM}, {"VarioScan", VARIOSCAN}, {"VarioTherm", VARIOTHERM}}},
        {"IOTech", {{"PersonalDAQ", PDAQ}}},
        {"SensoPlan", {{"SensoTorq", STorq}}},
        {"Testo", {{"TESTO645", TESTO645}}},
        {"Walcher", {{"WATCH32", WATCH32}}},
    };
}

std::vector<Group> Makers()
{
    return {
        CommonModels(),
        {"Advantech",
         {{"A4011", A4011},
          {"A4017", A4017},
          {"A4018", A4018},
          {"A5000", A5000},
          {"A6015", A6015},
          {"A6017", A6017},
          {"A6018", A6018},
          {"A6050", A6050},
          {"A6051", A6051},
          {"A6052", ADQ},
          {"A6060", A6060},
          {"A6066", A6066},
          {"A4716", A4716},
          {"A4718", A4718}}},
        {"Vostrel", {{"PWX700", PWX700}}},
        {"Dias", {{"PyroLine", PYROLINE}, {"PyroView", PYROVIEW}, {"PyroSpot", PyroSpot}}},
        {"Driesen+Kern", {{"DCXP", DCXP}, {"DKAS (AsciiStream)", DKAS}}},
        {"FLIR", {{"A20", A20}, {"A40", A40}, {"A320", A320}, {"A325", A325}, {"SC640", SC640}}},
        {"Greisinger", {{"Easybus", Easybus}}},
        {"GraphTec", {{"GL100", GL100}, {"GL240", GL240}, {"GL840", GL840}, {"GLT400", GLT400}}},
        {"Keithley", {{"KE2700", KE2700}, {"KE2701", KE2701}, {"KE2750", KE2750}, {"KE3706", KE3706}}},
        {"KeySight", {{"34970A", Model34970A}, {"34980A", Model34980A}, {"DAQ970A", DAQ970A}}},
        {"Lufft", {{"Opus20", OPUS20}, {"Opus300", OPUS300}, {"UMB", UMB}}},
        {"Measurement Computing", {{"MCDRV", MCDRV}}},
        {"Optris", {{"CT", CT}, {"PI", PI}}},
        {"PMS", {{"PMS", PMS}}},
        {"Rigol", {{"M300", M300}}},
        {"Rotronic", {{"HygroLogNT", HLNT}, {"HygroFlex", HYGROFLEX}, {"RMSLOGL", RMSLOGL}, {"RMSLOGR", RMSLOGR}}},
        {"SensorTherm", {{"Metis", Metis}}},
        {"Siemens", {{"S7", S7}}},
        {"TandD", {{"TR7", TR7}}},
        {"Testo", {{"T6351", T6351}, {"T6651", T6651}, {"T6681", T6681}}},
        {"Wago", {{"W750", W750}}},
        {"Yokogawa", {}, YokogawaSeries()},
        {"<Legacy>", {}, LegacyMakers()},
    };
}

void AppendContents(std::vector<XTreeSelectInfo>& entries, const Group& group)
{
    for (const Group& subGroup : group.groups) {
        entries.emplace_back().text = subGroup.name;
        AppendContents(entries, subGroup);
    }
    entries.emplace_back().text = XTreeSelectInfo::EndOfSubGroups;
    for (const Model& model : group.models) {
        entries.emplace_back().text = model.text;
        entries.back().value = static_cast<int>(model.type);
    }
    entries.emplace_back().text = XTreeSelectInfo::EndOfGroup;
}

} // namespace

DeviceType SelectDeviceTypeFromCatalogue()
{
    std::vector<XTreeSelectInfo> entries;
    AppendContents(entries, {{}, {}, Makers()});
    XTreeSelect dialog(text::AddNewDevice);
    dialog.SetHelpContext(text::TopicDeviceConfiguration.id);
    dialog.entries = &entries;
    dialog.Body().Label("See also help: Chapter devices!!!");
    if (dialog.DoModal() != IdOk || dialog.index < 0)
        return None;
    return static_cast<DeviceType>(entries.at(dialog.index).value);
}
