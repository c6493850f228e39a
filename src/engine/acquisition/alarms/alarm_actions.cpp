#include "engine/acquisition/alarms/alarm_actions.h"

#include "common/files/paths.h"
#include "common/format.h"
#include "common/numbers/number_text.h"
#include "common/numbers/whole_value.h"
#include "common/time/clock.h"
#include "common/time/time_text.h"
#include "engine/acquisition/alarms/alarm_action_queue.h"
#include "engine/acquisition/alarms/texts.h"
#include "engine/acquisition/messages/message_log.h"
#include "engine/hooks/automatic_actions.h"
#include "engine/project/alarms/alarm_lines.h"
#include "engine/project/model/channels/alarm_names.h"
#include "engine/project/model/channels/alarm_values.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/project_alarms.h"
#include "engine/project/model/state/scan_history.h"
#include "engine/settings/messages/messages.h"
#include "engine/settings/program/settings.h"

namespace {

constexpr int ValueWidthBeforeDecimals = 7;
constexpr char StopTextEnd[] = " has stopped the measurement";

QString ProjectName(const CProject& project)
{
    return GetFileBaseName(project.files.path);
}

QString LimitText(float limit, int decimals)
{
    constexpr float FirstWithExponent = 100000;
    return std::fabs(limit) < FirstWithExponent ? FloatToString(limit)
                                                : FormatWholeValue(limit, 0, 0, decimals).ToString();
}

/// Name, value, unit, limit and time: how SMS and e-mail texts end.
QString AlarmDetails(const AlarmEvent& event)
{
    const ChannelSettings& settings = event.channel->settings;
    QString value;
    QString unit = settings.unit;
    QString limit;
    if (AlarmTypeTakesValue(settings.levels[event.level].type)) {
        value = FormatWholeValue(event.value, event.valueStatus, settings.decimals + ValueWidthBeforeDecimals,
                                 settings.decimals)
                    .ToString();
        if (!IsStatusValid(event.valueStatus))
            unit.clear();
        if (event.limit)
            limit = Format("%s: %s%s", text::AlarmLimit, LimitText(*event.limit, settings.decimals), settings.unit);
    }
    return Format("%s %s%s %s %s ", event.alarmName, value, unit, limit, FormatDateTime(event.raiseTime));
}

AlarmActionInfo QueueEntry(const CProject& project, AlarmActionInfo action, const AlarmEvent& event)
{
    action.projectGuid = project.settings.guid;
    action.eventKind = event.change;
    action.sendState = 0;
    return action;
}

/// That they are off is told once, by an alarm that wants them.
bool AreSmsOn()
{
    static std::atomic<bool> told = false;
    const bool on = Settings()->sms.active;
    if (!told.exchange(!on) && !on)
        AddDeviceMessage(MessageKind::SmsError, "Not sent, as \"Enable SMS messages\" is off in the settings");
    return on;
}

void QueueSms(const CProject& project, const AlarmActionInfo& action, const AlarmEvent& event)
{
    if (event.change != AlarmChange::Raised || !RunAllows(project, TestAction::Sms) || !AreSmsOn())
        return;
    const Channel& channel = *event.channel;
    AlarmActionInfo entry = QueueEntry(project, action, event);
    entry.text =
        Format("%s%s: %03d %s %s %s%s", event.gapFilled ? "GapFilling Alarm" : "", ProjectName(project), channel.number,
               channel.settings.inputName, channel.settings.tag, AlarmDetails(event), action.text);
    entry.text.replace(u'[', u'<').replace(u']', u'>');
    entry.recipient1 = Format("%d,%d", channel.number, event.level);
    TheAlarmActionQueue().Add(std::move(entry), {.channelNumber = channel.number, .level = event.level});
}

void QueueTimedOutput(const CProject& project, const AlarmActionInfo& action, const AlarmEvent& event)
{
    if (event.change == AlarmChange::Raised && action.Behaviour() == OutputBehaviour::SinglePulse &&
        RunAllows(project, TestAction::DigitalOutputs))
        TheAlarmActionQueue().Add(QueueEntry(project, action, event), {});
}

QString EmailText(const CProject& project, const AlarmEvent& event)
{
    const Channel& channel = *event.channel;
    const bool raised = event.change == AlarmChange::Raised;
    const QString kind = event.gapFilled ? QStringLiteral("Gapfilling Alarm")
                                         : LoadResourceText(raised ? text::NewActiveAlarm : text::InactiveAlarm);
    QString mail =
        Format("%s: %s\r\n%s:\r\n%03d %s %s %s %s", text::Project, ProjectName(project), kind, channel.number,
               channel.settings.inputName, channel.settings.tag, channel.settings.comment, AlarmDetails(event));
    if (!raised)
        mail += Format(" - %s ", FormatDateTime(event.lastActiveTime));
    if (const QString* message = FindAlarmMessageText(project, channel, event.level))
        mail += *message;
    return mail + QLatin1String("\r\n");
}

void CollectEmail(CProject& project, const AlarmActionInfo& action, const AlarmEvent& event)
{
    const bool wanted =
        event.change == AlarmChange::Raised || (event.change == AlarmChange::Cleared && action.MailsAtAlarmEnd());
    if (!wanted || !RunAllows(project, TestAction::Email))
        return;
    const QString mail = EmailText(project, event);
    std::scoped_lock lock(project.alarms.emails.lock);
    project.alarms.emails.texts[action.actionNumber] += mail;
}

void QueueScript(const CProject& project, const AlarmActionInfo& action, const AlarmEvent& event)
{
    const bool wanted = (event.change == AlarmChange::Raised && action.RunsAtAlarmStart()) ||
                        (event.change == AlarmChange::Cleared && action.RunsAtAlarmEnd());
    if (!wanted || !RunAllows(project, TestAction::Scripts))
        return;
    AlarmActionInfo entry = QueueEntry(project, action, event);
    entry.reservedText = Format("%d\t%d\t%d\n", event.channel->number, event.level + 1, event.change);
    TheAlarmActionQueue().Add(std::move(entry), {});
}

void QueueImage(const CProject& project, const AlarmActionInfo& action, const AlarmEvent& event)
{
    if (project.run.kind.HasAny({RunKind::Reference, RunKind::Test}))
        return;
    AlarmActionInfo entry = QueueEntry(project, action, event);
    const TimeValue time = event.change == AlarmChange::Raised ? event.raiseTime : project.run.scanTime.load();
    entry.text =
        Format("%d,%d,%d,%lf\n%s", event.channel->run.deviceIndex, action.option, event.alarmId, time, action.text);
    TheAlarmActionQueue().Add(std::move(entry), {event.channel->number, event.level, event.alarmId});
}

QString StopTextStart(const CProject& project)
{
    return ProjectName(project) + ": alarm ";
}

void StopMeasurement(CProject& project, const AlarmEvent& event)
{
    const bool isStopping =
        project.run.requests.Has(ScanRequest::Stop) || project.run.state.Has(RunState::StopRequested);
    project.run.requests.Set(ScanRequest::Stop);
    if (!isStopping && !project.run.kind.HasAny({RunKind::Reference, RunKind::Test})) // these go on
        AddDeviceMessage(MessageKind::SystemInformation,
                         StopTextStart(project) +
                             Format("%s of channel %d (%s)%s", FormatAlarmName(*event.channel, event.level),
                                    event.channel->number, event.channel->settings.tag, StopTextEnd));
}

} // namespace

AlarmEvent DescribeAlarmEvent(const CProject& project, const Channel& channel, int level, AlarmChange change)
{
    const AlarmLevelState& state = channel.run.levels[level];
    const AlarmValue limit = GetAlarmLimitValue(project, channel, level);
    return {.channel = &channel,
            .level = level,
            .change = change,
            .alarmName = change == AlarmChange::StillActive ? QString() : FormatAlarmName(channel, level),
            .alarmId = state.alarmId,
            .raiseTime = state.raiseTime,
            .lastActiveTime = state.lastActiveTime,
            .value = channel.run.current.value,
            .valueStatus = channel.run.current.status,
            .limit = limit.valid && level < StandardLevelCount ? std::optional(limit.value) : std::nullopt};
}

QString FindAlarmStop(const CProject& project)
{
    const std::vector<DAMessage> messages = TheMessageLog().Messages();
    const QString start = StopTextStart(project);
    const TimeValue earliest = GetLocalTimeSeconds() - SecondsPerMinute;
    const auto isStop = [&](const DAMessage& message) {
        return message.time >= earliest && message.text.startsWith(start) && message.text.endsWith(StopTextEnd);
    };
    const auto found = std::find_if(messages.rbegin(), messages.rend(), isStop);
    return found != messages.rend() ? found->text : QString();
}

void QueueAlarmActions(CProject& project, const AlarmEvent& event)
{
    const AlarmLevelSettings& settings = event.channel->settings.levels[event.level];
    // One that stood before a restart may be over now.
    if (settings.flags.Has(ALARM_FLAG_STOP_DAQ) && event.change != AlarmChange::Cleared)
        StopMeasurement(project, event);

    for (const int index : settings.actions) {
        const AlarmActionInfo& action = project.settings.alarms.Action(index);
        switch (action.type) {
        case ALARM_ACTION_SMS:
            QueueSms(project, action, event);
            break;
        case ALARM_ACTION_OUTPUT:
            QueueTimedOutput(project, action, event);
            break;
        case ALARM_ACTION_EMAIL:
            CollectEmail(project, action, event);
            break;
        case ALARM_ACTION_SCRIPT:
            QueueScript(project, action, event);
            break;
        case ALARM_ACTION_IRIMAGE:
            QueueImage(project, action, event);
            break;
        case ALARM_ACTION_NONE:
        case ALARM_ACTION_MESSAGE:
            break;
        }
    }
}

void QueueGapAlarmActions(CProject& project, const Channel& channel, int level, const GapAlarmData& gap)
{
    AlarmEvent event;
    {
        std::scoped_lock historyLock(project.history.lock);
        std::scoped_lock lock(ChannelAlarmLock());
        event = DescribeAlarmEvent(project, channel, level, AlarmChange::Raised);
    }
    event.raiseTime = gap.time;
    event.value = gap.value;
    event.valueStatus = 0;
    event.limit = gap.limit;
    event.gapFilled = true;
    QueueAlarmActions(project, event);
}

void SendCollectedEmails(CProject& project)
{
    std::unique_lock lock(project.alarms.emails.lock);
    std::map<int, QString> texts = std::exchange(project.alarms.emails.texts, {});
    lock.unlock();
    if (texts.empty())
        return;

    for (const AlarmActionInfo& action : project.settings.alarms.actions) {
        const auto collected = texts.find(action.actionNumber);
        if (action.type != ALARM_ACTION_EMAIL || collected == texts.end())
            continue;
        QStringList recipients{action.recipient1};
        if (!action.recipient2.isEmpty())
            recipients.append(action.recipient2);
        Connected<AutomaticActions>().AddEmail({.recipients = recipients,
                                                .subject = action.subject,
                                                .body = action.text + QLatin1String("\r\n") + collected->second,
                                                .origin = ProjectName(project)});
    }
}
