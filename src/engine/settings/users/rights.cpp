#include "engine/settings/users/rights.h"

#include "common/format.h"

#include <algorithm>
#include <initializer_list>
#include <utility>

namespace {

struct Catalogue {
    std::vector<UserRightsNameInfo> entries;

    void Add(const char* path, std::initializer_list<std::pair<Right, const char*>> rights)
    {
        for (const auto& [right, name] : rights)
            entries.push_back({right, name, path});
    }

    void AddAlarmGroups(const char* path)
    {
        for (int group = 0; group < AlarmGroupRightCount; ++group)
            entries.push_back({AlarmGroupRight(group), QChar('A' + group), path});
    }

    void AddAccessGroups(const char* path)
    {
        for (int group = 0; group < AccessGroupRightCount; ++group)
            entries.push_back({AccessGroupRight(group), Format("%s %d", "Access group", group + 1), path});
    }
};

std::vector<UserRightsNameInfo> MakeCatalogue()
{
    using enum Right;
    Catalogue catalogue;
    catalogue.Add("Batch manager\\Session", {{NewSession, "New session"},
                                             {LoadSession, "Load session"},
                                             {ConfigureSession, "Config session"},
                                             {RunSession, "Run session"},
                                             {QuitSession, "Quit session"}});
    catalogue.Add("Batch manager\\Data base", {{LoadBatchDatabase, "Load batch database"},
                                               {CloseBatchDatabase, "Close batch database"},
                                               {LoadBatchFile, "Load batchfile"},
                                               {BatchFileInfoWindow, "Batchfile info window"},
                                               {ModifyBatchInfo, "Info data modification"},
                                               {FindBatch, "Find batch in database"},
                                               {AddRemoveBatchDirectory, "Add/Remove directory"},
                                               {LinkBatchToDirectory, "Link batch to directory"},
                                               {ExternalStorage, "External storage"},
                                               {ChangeBatchDirectory, "Change directory in path"},
                                               {MoveBatchFile, "Move batchfile"},
                                               {ExtractBatches, "Extract to different database"},
                                               {ImportBatchFile, "Import batchfile"},
                                               {SignatureLevel1, "ERES: Signature level 1"},
                                               {SignatureLevel2, "ERES: Signature level 2"},
                                               {SignatureLevel3, "ERES: Signature level 3"}});
    catalogue.Add("Batch manager\\Control window", {{SetupBatch, "Setup batch"},
                                                    {StartBatch, "Start batch"},
                                                    {StopBatch, "Stop batch"},
                                                    {SendBatchMessage, "Send message"}});
    catalogue.Add("Project", {{NewProject, "New project"},
                              {OpenProject, "Open project"},
                              {OpenFromServer, "Open from DAQ-server"},
                              {SelectAutoFileRecord, "Select AutoFile record"},
                              {CloseProject, "Close"}});
    catalogue.Add(
        "Project\\Configuration",
        {{BaseSettings, "Base settings"}, {ViewSettings, "View settings"}, {AddOwners, "Add additional owners"}});
    catalogue.Add("Project\\Data", {{CopyProjectWithoutData, "Copy project without data"},
                                    {CopyProjectWithData, "Copy project with data"},
                                    {CombineProjects, "Combine projects"},
                                    {CombineAutoFiles, "Combine AutoFiles"},
                                    {CombineWithOriginal, "Combine with original project"},
                                    {RemoveProject, "Remove project"},
                                    {DeleteProjectData, "Delete project data"},
                                    {RemoveLogFiles, "Remove logfiles"},
                                    {RemoveAutoFiles, "Remove AutoFiles"},
                                    {CheckDataIntegrity, "Check data integrity"},
                                    {GapFilling, "Gap filling"}});
    catalogue.Add("Project\\Extras", {{SaveTemplate, "Save template"},
                                      {EditProjectList, "Create / edit project list"},
                                      {DynamicAlarmFileSettings, "Dynamic alarm file settings"},
                                      {PrinterSetup, "Printer setup"},
                                      {ProcessScreenEditor, "PMON-Editor"},
                                      {AutoFileToBatchFile, "AutoFile to BatchFile"},
                                      {SuccessorProject, "Successor project"}});
    catalogue.Add("Project\\Import", {{ImportFile, "File"}, {MemoryDownload, "Memory download"}});
    catalogue.Add("Project", {{ExportPrint, "Export/Print"}});
    catalogue.Add("Project\\Window manager",
                  {{LoadWindowLayout, "Load window layout"}, {SaveWindowLayout, "Save/Remove window layout"}});
    catalogue.Add("Project\\Quit ZELK",
                  {{SmartQuit, "Smart quit"}, {QuitServer, "Quit ZELK DAQ server"}, {QuitClient, "Quit ZELK client"}});
    catalogue.Add("Display", {{NumericDisplay, "Numeric"},
                              {GraphicDisplay, "Graphic"},
                              {ProfileDisplay, "Profile"},
                              {ResourceMonitor, "Resource monitor"},
                              {ImageWindow, "Image window"},
                              {LogFiles, "Logfiles"},
                              {AuditTrail, "Audittrail"},
                              {Comparison, "Comparison"}});
    catalogue.Add("Data acquisition", {{DaqManager, "DAQ manager"}, {MessageWindow, "Message window"}});
    catalogue.Add("Data acquisition\\Alarm window", {{OpenAlarmWindow, "Open alarm window"},
                                                     {AcknowledgeAlarm, "Acknowledge alarm"},
                                                     {RemoveAlarms, "Remove alarms"}});
    catalogue.AddAlarmGroups("Data acquisition\\Alarm window\\Alarm groups");
    catalogue.Add("Data acquisition\\Alarm settings", {{SetAlarmOnOff, "Set alarm on/off"},
                                                       {SetAlarmType, "Set alarm type"},
                                                       {SetAlarmValue, "Set alarm value"},
                                                       {SetAlarmDelay, "Set alarm delay"}});
    catalogue.Add("Data acquisition", {{LogEvent, "Log event"},
                                       {ReferenceMeasurement, "Reference measurement"},
                                       {KeyboardValues, "Keydrv values"},
                                       {ManualSaving, "Manual saving"},
                                       {TestMeasurement, "Test"},
                                       {StartMeasurement, "Start"},
                                       {PauseMeasurement, "Pause"},
                                       {StopMeasurement, "Stop"},
                                       {OnlineWindows, "Online windows"}});
    catalogue.Add("Mathematic", {{Statistic, "Statistic"},
                                 {UserFunctions, "User functions"},
                                 {Polynomials, "Polynomials"},
                                 {NewMathFiles, "New math files"},
                                 {ResourceAnalysis, "Resource analysis"},
                                 {ResourceAnalysisReport, "Resource analysis report"},
                                 {ResourceAnalysisConfiguration, "Resource analysis configuration"}});
    catalogue.Add("Mathematic\\Time measurements", {{RunTimeMeasurement, "Run"}, {EditTimeMeasurement, "Edit"}});
    catalogue.Add("Configuration\\ZELK Settings", {{PasswordSettings, "Passwords"},
                                                   {GeneralSettings, "General"},
                                                   {GraphicSettings, "Graphic"},
                                                   {ProjectSettings, "Project"},
                                                   {AdminSettings, "Admin"},
                                                   {UserSettings, "Users"},
                                                   {DirectorySettings, "Directories"},
                                                   {MessageSettings, "Messages"},
                                                   {NetworkSettings, "Network"},
                                                   {ZServSettings, "ZServ"},
                                                   {SmsEmailSettings, "SMS/Email"},
                                                   {BatchSettings, "Batch"},
                                                   {DllSettings, "DLL"},
                                                   {EresSettings, "ERES"},
                                                   {ProcessMonitorSettings, "PMON"},
                                                   {WebServerSettings, "Web server"},
                                                   {CloudSettings, "Cloud"},
                                                   {SqlSettings, "SQL"}});
    catalogue.Add("Configuration", {{Interfaces, "Interfaces"}});
    catalogue.Add("Configuration\\Device manager", {{HandleDevices, "Handle devices"},
                                                    {ReceiveSetup, "Receive setup"},
                                                    {SendSetup, "Send setup"},
                                                    {EditSetup, "Edit setup"},
                                                    {LockSetup, "Lock setup"},
                                                    {TestDevice, "Test device"},
                                                    {SendCommands, "Send commands"},
                                                    {PlcEditor, "PLC Editor"}});
    catalogue.Add("Extras", {{PrintLayout, "Print layout"}});
    catalogue.Add("Extras\\Remote", {{RemoteConnect, "Connect/ disconnect"}, {RemoteConfiguration, "Configuration"}});
    catalogue.Add("Extras", {{Script, "Script"}, {ServiceManager, "Service manager"}});
    catalogue.Add("Window", {{CascadeWindows, "Cascade"},
                             {TileWindows, "TILE"},
                             {CloseAllWindows, "Close all windows"},
                             {LockFrameWindow, "Lock frame window"},
                             {HideProcessWindow, "Hide process window"},
                             {ShowWorkingDirectory, "Show working directory"}});
    catalogue.Add("Special access", {{RemoveMessageFile, "Remove message file"},
                                     {RemoveGlobalAlarmFile, "Remove global alarm file"},
                                     {RemoveAlarmActionFile, "Remove alarm action file"},
                                     {UserToolbarAdministration, "User toolbar administration"},
                                     {WebServer, "Web server"}});
    catalogue.AddAccessGroups("Special access\\P-Monitoring");
    catalogue.Add("Remote control (Client->Server)", {{RemoteBatchSession, "Batchmanager: Connect to remote session"},
                                                      {RemoteNewProject, "New project"},
                                                      {RemoteOpenProject, "Open project"},
                                                      {RemoteCloseProject, "Close project"},
                                                      {RemoteProjectConfiguration, "Project configuration"},
                                                      {RemoteStartStop, "Start/stop data acqusition"}});
    return std::move(catalogue.entries);
}

} // namespace

const std::vector<UserRightsNameInfo>& UserRightsNames()
{
    static const std::vector<UserRightsNameInfo> names = MakeCatalogue();
    return names;
}

const UserRightsNameInfo* FindRightName(Right right)
{
    const auto found = std::ranges::find(UserRightsNames(), right, &UserRightsNameInfo::rightId);
    return found == UserRightsNames().end() ? nullptr : &*found;
}
