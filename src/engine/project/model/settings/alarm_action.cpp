#include "engine/project/model/settings/alarm_action.h"

#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/string_helpers.h"
#include "engine/devices/io_lists/io_lists.h"
#include "engine/project/model/texts.h"

namespace {

constexpr int ListedRecipientLength = 50;
constexpr int FullRecipientLength = 500;
constexpr QChar DeviceNameMark{0x01};

QString OutputText(const QString& name)
{
    const auto outputs = DigitalOutputList();
    const DigitalOutputInfo* output = outputs.Find(FindDigitalOutput(name));
    return output && !output->comment.isEmpty() ? Format("%s (%s)", name, output->comment) : name;
}

QString TabbedText(const AlarmActionInfo& action, int recipientLength)
{
    switch (action.type) {
    case ALARM_ACTION_NONE:
        return QStringLiteral("No alarm action");
    case ALARM_ACTION_MESSAGE:
        return Format("%s:\t%s", text::Message, action.text);
    case ALARM_ACTION_SMS:
        return Format("SMS:\t%s: %s", action.smsNumbers.front(), action.text);
    case ALARM_ACTION_OUTPUT:
        return Format("DO:\t%s", OutputText(action.text));
    case ALARM_ACTION_EMAIL:
        return Format("Email:\t%s:\t%s", ShortenWithEllipsis(action.recipient1, recipientLength), action.text);
    case ALARM_ACTION_SCRIPT:
        return Format("%s:\t%s", text::Script, action.text);
    case ALARM_ACTION_IRIMAGE:
        return QStringLiteral("IR Image");
    }
    return {};
}

} // namespace

const AlarmActionInfo& AlarmSettings::Action(int index) const
{
    static const AlarmActionInfo none;
    return index >= 0 && index < std::ssize(actions) ? actions[index] : none;
}

int AddAlarmAction(AlarmSettings& settings, AlarmActionInfo action)
{
    action.actionNumber = settings.nextActionNumber++;
    settings.actions.push_back(std::move(action));
    return static_cast<int>(settings.actions.size()) - 1;
}

QString FormatAlarmActionText(const std::vector<AlarmActionInfo>& actions, int index, ActionTextMode mode)
{
    if (index < 0 || index >= std::ssize(actions))
        return {};
    QString line =
        TabbedText(actions[index], mode == ActionTextMode::Full ? FullRecipientLength : ListedRecipientLength);
    if (mode == ActionTextMode::Plain)
        line.replace(u'\t', u' ');
    return line;
}

AlarmImageParameters AlarmImageParameters::Parse(const QString& text)
{
    AlarmImageParameters image;
    ScanNumbers(text.toLatin1(), image.firstX, image.firstY, image.secondX, image.secondY, image.maximumTemperature,
                image.minimumTemperature);
    image.deviceName = text.section(DeviceNameMark, 1, 1);
    return image;
}

QString AlarmImageParameters::Format() const
{
    return ::Format("%d,%d,%d,%d,%g,%g,0,0,0,0,0", firstX, firstY, secondX, secondY, maximumTemperature,
                    minimumTemperature) +
           DeviceNameMark + deviceName + DeviceNameMark;
}
