#include "features/scripting/methods/methods.h"

#include "common/strings/number_lists.h"
#include "engine/devices/table/device_table.h"
#include "engine/project/change/take_over.h"
#include "engine/project/dataops/data_operations.h"
#include "engine/project/events/channel_event_edit.h"
#include "engine/project/events/channel_events.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/queues/script_queue.h"
#include "engine/project/runtime/runtime_support.h"
#include "engine/project/scan/scan_devices.h"
#include "engine/settings/users/users.h"
#include "features/project_editor/channel_insertion.h"
#include "features/project_editor/grid_cells.h"
#include "features/scripting/methods/edited_projects.h"
#include "features/scripting/project_api.h"
#include "features/scripting/script_runner.h"

namespace script {

namespace {

constexpr int AutomaticDecimals = -1;
constexpr int MostDecimals = 7;

bool ChangeChannel(CProject& project, const Channel& channel, const std::function<void(ChannelSettings&)>& change)
{
    ChangeWithWorkingCopy(project, channel, [&](CProject& target, Channel& own) {
        const ConfigurationLock lock(target);
        change(own.settings);
    });
    return true;
}

QString InOneLine(QString text)
{
    return text.replace('\n', ' ');
}

int GetProjectChannelCount(CProject& project)
{
    return project.channels.Count();
}

template <class Result, auto Field>
Result Get(Channel& channel)
{
    return static_cast<Result>(channel.settings.*Field);
}

template <QString ChannelSettings::*Field, int Longest>
bool SetText(CProject& project, Channel& channel, const QString& text)
{
    return ChangeChannel(project, channel, [&](ChannelSettings& own) { own.*Field = InOneLine(text.left(Longest)); });
}

/// From then on it is no longer that of the instrument.
bool SetChannelUnit(CProject& project, Channel& channel, const QString& unit)
{
    return ChangeChannel(project, channel, [&](ChannelSettings& own) {
        own.unit = InOneLine(unit.left(MaxUnitLength));
        own.options.Clear(ChannelOption::UnitFromDevice);
    });
}

template <double ChannelSettings::*End>
bool SetScale(CProject& project, Channel& channel, float value)
{
    ChangeChannel(project, channel, [&](ChannelSettings& own) { own.*End = value; });
    project.run.jobs.Set(ProjectJob::SettingsChanged);
    return true;
}

/// For an enumeration that counts from 0 to `Last`.
template <auto Field, auto Last>
bool SetChoice(CProject& project, Channel& channel, int choice)
{
    return choice >= 0 && choice <= static_cast<int>(Last) &&
           ChangeChannel(project, channel,
                         [&](ChannelSettings& own) { own.*Field = static_cast<decltype(Last)>(choice); });
}

template <DisplayFlag Flag>
bool IsShown(Channel& channel)
{
    return channel.settings.display.Has(Flag);
}

template <DisplayFlag Flag>
bool Show(CProject& project, Channel& channel, int on)
{
    return ChangeChannel(project, channel, [&](ChannelSettings& own) { own.display.Assign(Flag, on != 0); });
}

int GetChannelDP(Channel& channel)
{
    return channel.settings.automaticDecimals ? AutomaticDecimals : channel.settings.decimals;
}

bool SetChannelDP(CProject& project, Channel& channel, int decimals)
{
    return decimals >= AutomaticDecimals && decimals <= MostDecimals &&
           ChangeChannel(project, channel, [&](ChannelSettings& own) {
               own.automaticDecimals = decimals == AutomaticDecimals;
               if (!own.automaticDecimals)
                   own.decimals = decimals;
           });
}

/// Of the active project, whichever the script's is.
int GetChannelFormat(int number)
{
    std::shared_ptr<CProject> project;
    const Channel* channel = GetActiveProjectChannel(number, &project);
    return channel ? channel->settings.decimals : -1;
}

bool GetChannelMathOn(Channel& channel)
{
    return channel.settings.options.Has(ChannelOption::MathOn);
}

/// An open configuration window takes the change alone, and checks it when it saves.
void ChangeMath(CProject& project, Channel& channel, const std::function<void(Channel&)>& change)
{
    const auto inWindow = [&](ConfigSession& session) {
        if (Channel* own = FindInSession(session, project, channel)) {
            change(*own);
            session.mathModified = true;
            session.SetModified();
        }
    };
    if (!Connected<ScriptWindows>().EditConfiguration(project, inWindow)) {
        const ConfigurationLock lock(project);
        change(channel);
    }
}

void SetChannelMathOn(CProject& project, Channel& channel, int on)
{
    ChangeMath(project, channel, [&](Channel& own) { own.settings.options.Assign(ChannelOption::MathOn, on != 0); });
}

bool SetChannelMathFormula(CProject& project, Channel& channel, const QString& formula)
{
    ChangeMath(project, channel, [&](Channel& own) { ChangeMathString(own, formula); });
    return true;
}

bool IsConfigurationScript()
{
    return CurrentScript().context.kind == ScriptKindOf(ScriptEvent::ProjectConfiguration);
}

/// The scan buffers of a running project have no room for another channel.
bool AddMathChannel(CProject& project, int)
{
    if (IsConfigurationScript() || IsRunningAnywhere(project))
        return false;
    const ConfigurationLock lock(project);
    const int uniqueId = GetNextChannelId(project);
    ChannelSettings& settings = AddChannel(project).settings;
    settings.deviceType = MathDeviceType;
    settings.specifier = 1;
    settings.uniqueId = uniqueId;
    settings.inputName.clear();
    InitScanDevices(project);
    return true;
}

bool InitMath(CProject& project, int)
{
    return RecompileMath(project);
}

QString GetChannelAnalogOutput(Channel& channel, int output)
{
    return output >= 1 && output <= OutputsPerChannel ? channel.settings.outputs[output - 1].outputName : QString();
}

QString GetChannelUserColumnText(CProject& project, Channel& channel, int column)
{
    return column >= 1 && column <= UserColumnCount ? GetChannelColumnText(project, channel, column - 1) : QString();
}

/// Scripts may name one column more than there are. Nothing can read it.
bool SetUserColumn(CProject& project, Channel& channel, int column, const std::function<void(UserColumnValue&)>& change)
{
    if (column < 1 || column > UserColumnCount)
        return column == UserColumnCount + 1;
    return ChangeChannel(project, channel, [&](ChannelSettings& own) { change(own.userColumns[column - 1]); });
}

bool SetChannelUserColumnText(CProject& project, Channel& channel, int column, const QString& text)
{
    return SetUserColumn(project, channel, column, [&](UserColumnValue& value) { value.text = InOneLine(text); });
}

bool SetChannelUserColumnInteger(CProject& project, Channel& channel, int column, int number)
{
    return SetUserColumn(project, channel, column, [&](UserColumnValue& value) { value.number = number; });
}

float GetChannelZMValue(Channel& channel)
{
    const bool ofMath = channel.settings.zeroCorrection == ZeroCorrection::MathData;
    return (ofMath ? channel.run.rawZero : channel.run.zero).value;
}

ZMInfo SelectedReference(const CProject& project)
{
    const ZeroMeasurementSettings& zero = project.settings.zeroMeasurement;
    return zero.selected >= 0 && zero.selected < std::ssize(zero.records) ? zero.records[zero.selected] : ZMInfo();
}

OleDate GetZMTime(CProject& project, int)
{
    return OleDate::Of(SelectedReference(project).time);
}

QString GetZMComment(CProject& project, int)
{
    return SelectedReference(project).name;
}

bool SetChannelEvent(CProject& project, OleDate time, Channel& channel, const QString& text, int type, int color)
{
    constexpr int TypeCount = 10;
    constexpr int OwnColor = -1;
    if (type < 1 || type > TypeCount)
        return false;
    if (HasServerRunScript(project))
        return true; // it comes from the server
    const LoginInfo user = ScriptRunner::Running().GetActor();
    return AddEventBetweenEdits(project, channel,
                                {time.Clock(), text,
                                 color == OwnColor ? channel.settings.color : static_cast<Color>(color), type - 1,
                                 user.name, user.userId});
}

/// False without a configuration window.
bool InConfiguration(CProject& project, const std::function<bool(ConfigSession&)>& change)
{
    bool done = false;
    Connected<ScriptWindows>().EditConfiguration(project, [&](ConfigSession& session) { done = change(session); });
    return done;
}

bool PCAddChannels(CProject& project, int count, int type, int specifier, const QString& inputName, int)
{
    constexpr int MostAtOnce = 999;
    const DeviceId device{static_cast<DeviceType>(type), specifier};
    return IsConfigurationScript() && count > 0 && InConfiguration(project, [&](ConfigSession& session) {
               return (IsMathDeviceType(device.type) || session.Describe(device)) &&
                      InsertChannels(session, InsertPosition::Bottom, {std::min(count, MostAtOnce), device, inputName});
           });
}

void PCSelectChannels(CProject& project, const QString& list, int flags)
{
    InConfiguration(project, [&](ConfigSession& session) {
        return ParseRangeList(list, session.channelMarks, session.Channels().Count(),
                              {.zeroBased = (flags & 1) != 0, .unselect = (flags & 2) != 0});
    });
}

bool PCSetChannelDevice(CProject& project, int number, int type, int specifier, int)
{
    return InConfiguration(project, [&](ConfigSession& session) {
        Channel* channel = session.Channels().Find(number);
        return channel && SetChannelDevice(session, *channel, {static_cast<DeviceType>(type), specifier});
    });
}

/// Always 0, as scripts have always known it.
int PCSetChannelName(CProject& project, int number, const QString& name, int)
{
    InConfiguration(project, [&](ConfigSession& session) {
        Channel* channel = session.Channels().Find(number);
        return channel && SetChannelInputName(session, *channel, name);
    });
    return 0;
}

using S = ChannelSettings;

constexpr ScriptMethod Table[] = {
    SCRIPT_METHOD(GetProjectChannelCount),
    Method<Get<QString, &S::inputName>>("GetChannelName"),
    Method<Get<QString, &S::tag>>("GetChannelTag"),
    Method<Get<QString, &S::comment>>("GetChannelComment"),
    Method<Get<QString, &S::unit>>("GetChannelUnit"),
    Method<Get<QString, &S::formula>>("GetChannelMathFormula"),
    Method<Get<QString, &S::sqlColumnName>>("GetChannelSQLName"),
    Method<Get<int, &S::color>>("GetChannelColor"),
    Method<Get<float, &S::displayHigh>, NoValue>("GetChannelMaxScale"),
    Method<Get<float, &S::displayLow>, NoValue>("GetChannelMinScale"),
    Method<Get<int, &S::dataMode>, -1>("GetChannelDataMode"),
    Method<Get<int, &S::zeroCorrection>, -1>("GetChannelZM"),
    Method<GetChannelDeviceName>("GetChannelDevice"),
    Method<SetText<&S::tag, MaxTagLength>>("SetChannelTag"),
    Method<SetText<&S::comment, MaxCommentLength>>("SetChannelComment"),
    SCRIPT_METHOD(SetChannelUnit),
    Method<SetScale<&S::displayHigh>>("SetChannelMaxScale"),
    Method<SetScale<&S::displayLow>>("SetChannelMinScale"),
    Method<SetChoice<&S::dataMode, DataMode::Hold>>("SetChannelDataMode"),
    Method<SetChoice<&S::zeroCorrection, ZeroCorrection::MathData>>("SetChannelZM"),
    Method<IsShown<DisplayFlag::Text>>("GetChannelTextOutput"),
    Method<IsShown<DisplayFlag::Graphic>>("GetChannelGraphicOutput"),
    Method<IsShown<DisplayFlag::Export>>("GetChannelExportOutput"),
    Method<IsShown<DisplayFlag::Digital>>("GetChannelDigitalGraphicOutput"),
    Method<IsShown<DisplayFlag::Logarithmic>>("GetChannelLogOutput"),
    Method<Show<DisplayFlag::Text>>("SetChannelTextOutput"),
    Method<Show<DisplayFlag::Graphic>>("SetChannelGraphicOutput"),
    Method<Show<DisplayFlag::Export>>("SetChannelExportOutput"),
    Method<Show<DisplayFlag::Digital>>("SetChannelDigitalGraphicOutput"),
    Method<Show<DisplayFlag::Logarithmic>>("SetChannelLog"),
    SCRIPT_METHOD_OR(GetChannelDP, -1),
    SCRIPT_METHOD(SetChannelDP),
    SCRIPT_METHOD(GetChannelFormat),
    SCRIPT_METHOD(GetChannelMathOn),
    SCRIPT_METHOD(SetChannelMathOn),
    SCRIPT_METHOD(SetChannelMathFormula),
    SCRIPT_METHOD(AddMathChannel),
    SCRIPT_METHOD(InitMath),
    SCRIPT_METHOD(GetChannelAnalogOutput),
    SCRIPT_METHOD(GetChannelUserColumnText),
    SCRIPT_METHOD(SetChannelUserColumnText),
    SCRIPT_METHOD(SetChannelUserColumnInteger),
    SCRIPT_METHOD(GetChannelZMValue),
    SCRIPT_METHOD(GetZMTime),
    SCRIPT_METHOD(GetZMComment),
    SCRIPT_METHOD(SetChannelEvent),
    SCRIPT_METHOD(PCAddChannels),
    SCRIPT_METHOD(PCSelectChannels),
    SCRIPT_METHOD(PCSetChannelDevice),
    SCRIPT_METHOD(PCSetChannelName),
};

} // namespace

ScriptMethods ChannelMethods()
{
    return Table;
}

} // namespace script
