#include "toolkit/bars/user_tool_bar.h"

#include "toolkit/bars/texts.h"

namespace {

struct Button {
    CommandId id;
    Text label;
};

constexpr Button Buttons[] = {
    {33288, text::ButtonCustomizeToolbar},
    {33238, text::ButtonNewSession},
    {33239, text::ButtonOpenSession},
    {33240, text::ButtonSessionConfiguration},
    {33241, text::ButtonStartSession},
    {33287, text::ButtonStopSession},
    {33244, text::ButtonOpenSessionDatabase},
    {33633, text::ButtonLoadProjectIntoServer},
    {33171, text::ButtonOpenOnlineProjectFromDAQServer},
    {33343, text::ButtonOpenProjectList},
    {33498, text::SelectProject},
    {33100, text::ButtonSelectAutoFileRecord},
    {33290, text::ButtonCloseProject},
    {33344, text::ButtonCloseAllProjects},
    {33056, text::ButtonProjectDataOperations},
    {33507, text::ProjectInformation},
    {33355, text::ButtonProcessMonitoringEditor},
    {33094, text::ButtonImportDeviceDataFromFloppy},
    {33236, text::ButtonImportAsciiFile},
    {33106, text::ButtonDownloadMemoryFile},
    {33095, text::ButtonExportChannelData},
    {33128, text::ButtonExportLimitExceedings},
    {33196, text::ButtonSelectProjectMultiWindowLayout},
    {33195, text::ButtonSaveProjectMultiWindowLayout},
    {33198, text::ButtonDeleteProjectMultiWindowLayout},
    {33210, text::ButtonSelectMultiProjectWindowLayout},
    {33211, text::ButtonSaveMultiProjectWindowLayout},
    {33212, text::ButtonDeleteMultiProjectWindowLayout},
    {33263, text::ButtonChangeOwnPassword},
    {33125, text::ButtonLogout},
    {33224, text::ButtonSmartQuit},
    {57665, text::ButtonQuitZELK},
    {33137, text::ButtonAnalogDigitalGraphicWindow},
    {33448, text::ButtonAlarmsTrend},
    {33132, text::ButtonProjectEventLogfile},
    {33146, text::ButtonProjectAlarmLogfile},
    {33233, text::ButtonGlobalAlarmLogfile},
    {33250, text::ButtonGlobalAlarmActionStatusLogfile},
    {33266, text::ButtonAdministratorLogfile},
    {33281, text::ButtonAudittrail},
    {33068, text::ButtonDataAcquisitionManager},
    {33147, text::ButtonOnlineAlarmWindow},
    {33614, text::ButtonAlarmSettings},
    {33131, text::ButtonLogUserEvent},
    {33443, text::ButtonKeydrvValues},
    {33285, text::ButtonPauseDataAcquisition},
    {33485, text::ButtonManualSaving},
    {33071, text::ButtonNewOnlineTextWindow},
    {33073, text::ButtonNewOnlineTrendWindow},
    {33078, text::ButtonNewOnlineSoloWindow},
    {33203, text::ButtonNewOnlineBargraphWindow},
    {33390, text::ButtonNewOnlineThermoWindow},
    {33049, text::ButtonStatistics},
    {33091, text::ButtonUserFunctions},
    {33092, text::ButtonPolynomials},
    {33520, text::ButtonResourceAnalysis},
    {33552, text::ButtonResourceReporter},
    {33149, text::ButtonEditTimeMeasurement},
    {33148, text::ButtonRunTimeMeasurement},
    {33029, text::ButtonZELKSettings},
    {33059, text::ButtonDeviceManager},
    {33080, text::ButtonPrintLayoutManager},
    {33133, text::ButtonRemoteConnection},
    {33389, text::ButtonHideProcessWindow},
    {33435, text::ButtonPrintProcessWindow},
    {33216, text::ButtonRunScript},
    {33291, text::ButtonRunScript1},
    {33292, text::ButtonRunScript2},
    {33293, text::ButtonRunScript3},
    {33294, text::ButtonRunScript4},
    {33295, text::ButtonRunScript5},
    {33296, text::ButtonRunScript6},
    {33297, text::ButtonRunScript7},
    {33298, text::ButtonRunScript8},
    {33299, text::ButtonRunScript9},
    {33300, text::ButtonRunScript10},
    {33425, text::ButtonDLLStart},
};

/// What the bar shows when its saved arrangement cannot be read.
constexpr CommandId FullArrangement[] = {
    33288, 33238, 33239, 33240, 33241, 33287, 33244, 33633, 33171, 33343, 33498, 33100, 33290, 33344, 33056, 33355,
    33094, 33236, 33105, 33106, 33095, 33128, 33196, 33195, 33198, 33210, 33211, 33212, 33263, 33125, 33224, 57665,
    33137, 33448, 33132, 33146, 33233, 33250, 33266, 33281, 33068, 33147, 33131, 33443, 33285, 33485, 33071, 33073,
    33078, 33203, 33390, 33049, 33091, 33092, 33520, 33552, 33149, 33148, 33029, 33059, 33080, 33133, 33389, 33435,
    33216, 33291, 33292, 33293, 33294, 33295, 33296, 33297, 33298, 33299, 33300, 33425};

std::vector<ToolBarButtonInfo> ButtonTable()
{
    std::vector<ToolBarButtonInfo> table;
    for (const Button& button : Buttons)
        table.push_back({button.id, LoadResourceText(button.label)});
    return table;
}

} // namespace

UserToolBar::UserToolBar(QWidget* parent)
    : CDkToolBar(ButtonTable(), "Software\\Vostrel\\ZELK8.1", "CustomToolBar", parent)
{
    setWindowTitle("User toolbar");
    WriteDefaultState();
    LoadToolBar({std::begin(FullArrangement), std::end(FullArrangement)}, true);
}
