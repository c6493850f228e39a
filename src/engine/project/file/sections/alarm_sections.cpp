#include "engine/project/file/sections/sections.h"

#include "common/strings/stored_text.h"

namespace {

constexpr int MaxMessageLength = 259;
constexpr int MaxNameLength = 79;
constexpr int MaxSmsLength = 559;
constexpr QChar FurtherNumberMark = u'+';
// An e-mail's body takes one line.
constexpr QChar StoredCr = u'\002';
constexpr QChar StoredLf = u'\003';
// The fields that follow the name in the line of an action.
constexpr int FieldsAfterOutput = 5;
constexpr int FieldsAfterScript = 3;

void WriteSms(SectionWriter& out, const AlarmActionInfo& action)
{
    QStringList fields;
    for (QString number : action.smsNumbers) {
        number.replace(u',', u' ');
        fields += fields.isEmpty() ? number : QString(FurtherNumberMark + number);
    }
    out.Fields(fields.join(u','), action.text);
}

void ReadSms(const QString& line, AlarmActionInfo& action)
{
    for (int index = 0; index < SmsNumberCount; ++index)
        action.smsNumbers[index] = line.section(u',', index, index).left(MaxNameLength).mid(index == 0 ? 0 : 1);
    action.text = line.section(u',', SmsNumberCount).left(MaxSmsLength);
}

void WriteEmail(SectionWriter& out, const AlarmActionInfo& action)
{
    out.Fields(action.option, Reserved{4});
    for (const QString& text : {action.reservedText, action.recipient1, action.recipient2, action.subject})
        out.TextLine(text);
    out.TextLine(QString(action.text).replace(u'\r', StoredCr).replace(u'\n', StoredLf));
    out.EmptyLines(2);
}

void ReadEmail(SectionReader& in, AlarmActionInfo& action)
{
    in.Fields(action.option);
    for (QString* text : {&action.reservedText, &action.recipient1, &action.recipient2, &action.subject})
        in.TextLine(*text);
    action.text = in.TextLine().replace(StoredCr, u'\r').replace(StoredLf, u'\n');
    in.SkipLines(2);
}

/// Reads "name,number,...". A line with more than `fieldCount` commas has the surplus ones in its name.
template <class... T>
QString ReadNameAndNumbers(QByteArrayView line, int fieldCount, T&... numbers)
{
    qsizetype comma = line.indexOf(',');
    for (qsizetype surplus = line.count(',') - fieldCount; surplus > 0; --surplus)
        comma = line.indexOf(',', comma + 1);
    if (comma < 0)
        return FromStoredText(line);
    ScanNumbers(line.sliced(comma + 1), numbers...);
    return FromStoredText(line.first(comma));
}

void WriteAction(SectionWriter& out, const AlarmActionInfo& action)
{
    out.Fields(action.type);
    switch (action.type) {
    case ALARM_ACTION_MESSAGE:
        return out.Fields(action.messageOption, action.text);
    case ALARM_ACTION_SMS:
        return WriteSms(out, action);
    case ALARM_ACTION_OUTPUT:
        return out.Fields(action.text, action.option, Shortest{action.outputDuration}, Reserved{3});
    case ALARM_ACTION_EMAIL:
        return WriteEmail(out, action);
    case ALARM_ACTION_SCRIPT:
        return out.Fields(action.text, action.option, Reserved{2});
    case ALARM_ACTION_IRIMAGE:
        out.Fields(action.option, Reserved{2});
        return out.TextLine(action.text);
    case ALARM_ACTION_NONE:
        return;
    }
}

AlarmActionInfo ReadAction(SectionReader& in)
{
    AlarmActionInfo action;
    in.Fields(action.type);
    switch (action.type) {
    case ALARM_ACTION_MESSAGE: {
        const QString line = in.TextLine();
        action.messageOption = LeadingInt(line);
        action.text = line.section(u',', 1).left(MaxMessageLength);
        break;
    }
    case ALARM_ACTION_SMS:
        ReadSms(in.TextLine(), action);
        break;
    case ALARM_ACTION_OUTPUT:
        action.text =
            ReadNameAndNumbers(in.Line(), FieldsAfterOutput, action.option, action.outputDuration).left(MaxNameLength);
        break;
    case ALARM_ACTION_EMAIL:
        ReadEmail(in, action);
        break;
    case ALARM_ACTION_SCRIPT:
        action.text = ReadNameAndNumbers(in.Line(), FieldsAfterScript, action.option);
        break;
    case ALARM_ACTION_IRIMAGE:
        in.Fields(action.option);
        in.TextLine(action.text);
        break;
    case ALARM_ACTION_NONE:
        break;
    }
    return action;
}

} // namespace

void WriteAlarmSettings(SectionWriter& out, const ProjectSettings& settings)
{
    const AlarmSettings& alarms = settings.alarms;
    const qsizetype actionCount = std::max<qsizetype>(std::ssize(alarms.actions) - 1, 0);
    out.Section(ProjectKey::AlarmActions, actionCount);
    for (int index = 1; index <= actionCount; ++index)
        WriteAction(out, alarms.Action(index));

    out.Section(ProjectKey::AlarmComments, alarms.defaultAlarmComments.size());
    for (const QString& comment : alarms.defaultAlarmComments) {
        out.Fields(Reserved{1});
        out.TextLine(comment);
    }

    out.Section(ProjectKey::DynamicAlarmFiles, settings.dynamicAlarmFiles.size(), alarms.useDynamicAlarmFile,
                alarms.dynamicAlarmFileIndex);
    for (const DAFInfo& file : settings.dynamicAlarmFiles)
        out.TextLine(file.name);
}

void ReadAlarmSettings(const SectionReader& body, ProjectSettings& settings)
{
    AlarmSettings& alarms = settings.alarms;
    if (auto actions = body.Find(ProjectKey::AlarmActions)) {
        actions->Repeat(actions->Number(), [&](int) { AddAlarmAction(alarms, ReadAction(*actions)); });
        if (auto in = actions->Find(ProjectKey::AlarmComments)) {
            in->Repeat(in->Number(), [&](int) {
                in->SkipLines(1);
                alarms.defaultAlarmComments += in->TextLine();
            });
        }
    }
    if (auto in = body.Find(ProjectKey::DynamicAlarmFiles)) {
        int count = 0;
        in->Fields(count, alarms.useDynamicAlarmFile, alarms.dynamicAlarmFileIndex);
        in->Repeat(count, [&](int) { in->TextLine(settings.dynamicAlarmFiles.emplace_back().name); });
    }
}
