#include "engine/project/model/settings/alarm_action.h"

#include "engine/devices/io_lists/io_lists.h"

#include <gtest/gtest.h>

namespace {

QString TextOf(AlarmActionType type, ActionTextMode mode = ActionTextMode::Tabbed, const QString& recipients = "a@b")
{
    AlarmActionInfo action;
    action.type = type;
    action.text = "Horn";
    action.smsNumbers[0] = "+4912";
    action.recipient1 = recipients;
    return FormatAlarmActionText({action}, 0, mode);
}

} // namespace

TEST(AlarmAction, EachTypeHasItsLine)
{
    EXPECT_EQ(TextOf(ALARM_ACTION_NONE), "No alarm action");
    EXPECT_EQ(TextOf(ALARM_ACTION_MESSAGE), "Message:\tHorn");
    EXPECT_EQ(TextOf(ALARM_ACTION_SMS), "SMS:\t+4912: Horn");
    EXPECT_EQ(TextOf(ALARM_ACTION_OUTPUT), "DO:\tHorn");
    EXPECT_EQ(TextOf(ALARM_ACTION_EMAIL, ActionTextMode::Plain), "Email: a@b: Horn");
    EXPECT_EQ(TextOf(ALARM_ACTION_SCRIPT), "Script:\tHorn");
    EXPECT_EQ(TextOf(ALARM_ACTION_IRIMAGE), "IR Image");
    EXPECT_EQ(TextOf(static_cast<AlarmActionType>(7)), "");
    EXPECT_EQ(FormatAlarmActionText({}, 0, ActionTextMode::Plain), "");

    DigitalOutputInfo output;
    output.name = "Horn";
    output.comment = "Hall 2";
    RegisterDigitalOutput(output);
    EXPECT_EQ(TextOf(ALARM_ACTION_OUTPUT), "DO:\tHorn (Hall 2)");
}

TEST(AlarmAction, LongRecipientListsAreShortened)
{
    const auto line = [](const QString& recipients) { return QString("Email:\t" + recipients + ":\tHorn"); };
    const QString sixty(60, u'r');
    EXPECT_EQ(TextOf(ALARM_ACTION_EMAIL, ActionTextMode::Tabbed, sixty), line(sixty.left(49) + "..."));
    EXPECT_EQ(TextOf(ALARM_ACTION_EMAIL, ActionTextMode::Tabbed, sixty.left(50)), line(sixty.left(50)));
    EXPECT_EQ(TextOf(ALARM_ACTION_EMAIL, ActionTextMode::Full, sixty), line(sixty));
}

TEST(AlarmAction, NumbersAreNeverReused)
{
    AlarmSettings settings;
    EXPECT_EQ(AddAlarmAction(settings, {}), 1);
    settings.actions.pop_back();
    EXPECT_EQ(AddAlarmAction(settings, {}), 1);
    EXPECT_EQ(settings.Action(1).actionNumber, 2);
}

TEST(AlarmAction, ImageParametersHaveATextForm)
{
    const AlarmImageParameters image{1, 2, 3, 4, 120.5f, -20, "Cam, left"};
    const QString text = "1,2,3,4,120.5,-20,0,0,0,0,0\001Cam, left\001";
    EXPECT_EQ(image.Format(), text);
    EXPECT_EQ(AlarmImageParameters::Parse(text), image);
}
