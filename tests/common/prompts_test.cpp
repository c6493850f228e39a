#include "common/busy.h"
#include "common/log/message_log.h"
#include "common/log/service_message.h"
#include "common/system/gui_call.h"
#include "common/system/program_state.h"
#include "common/system/thread_rules.h"
#include "support/scripted_prompts.h"
#include "support/test_clock.h"

#include <gmock/gmock.h>

#include <thread>

TEST(Prompts, NobodyToAskMeansCancel)
{
    const auto expectCancelled = [] {
        EXPECT_EQ(AskQuestion("Delete?"), REQ_CANCEL);
        EXPECT_EQ(ShowRequestDialog("", "Go on?", "Yes", "No", {.autoCloseSeconds = 5}), REQ_CANCEL);
        EXPECT_EQ(RunSelectionWindow({"a"}, {}, 0), -1);
        EXPECT_EQ(ShowInputWindow({.preset = "x"}), std::nullopt);
        EXPECT_TRUE(BusyWindow("Working", 10).Update(5));
    };
    expectCancelled();

    ScriptedPrompts prompts;
    prompts.answers = {REQ_YES};
    prompts.inputs = {"a\tb"};
    SetServiceMode(true);
    expectCancelled();
    SetServiceMode(false);
    {
        const MeasurementThreadMark mark;
        expectCancelled();
    }
    EXPECT_EQ(AskQuestion("Delete?"), REQ_CONFIRMED);
    EXPECT_EQ(ShowInputWindow({}), "ab");
}

TEST(Prompts, NotesGoToTheMessageLogWhileItIsOn)
{
    ShowMessage("before");
    SetMessageLogging(true);
    ShowMessage("caption", "note");
    AskQuestion("question");
    AddMessageLogEntry("numbered", 12);
    AddMessageLogEntry("unnumbered", 0);
    EXPECT_EQ(GetMessageLog(), (QStringList{"note", "\00112\002numbered\n"}));
}

TEST(Prompts, ServiceMessagesAreCollectedOnTheUserInterfaceThreadOnly)
{
    ScriptedPrompts prompts;
    std::jthread([] { ServiceMessageText("worker"); }).join();
    ServiceMessageFormat({1, "See %s."}, "100%");
    SetServiceMode(true);
    ServiceMessageText("Quiet.");
    EXPECT_EQ(prompts.shown, QStringList{"See 100%."});
    EXPECT_EQ(CollectedMessages(), "See 100%.Quiet.");
}

TEST(Prompts, WorkForOthersOpensNoBoxAndKeepsTheTextsForThem)
{
    struct Desk : ScriptedPrompts {
        PumpResult PumpEvents() override
        {
            EXPECT_EQ(AskQuestion("The user's own?"), REQ_CONFIRMED);
            return {};
        }
    } desk;
    {
        const WorkForOthers client;
        EXPECT_EQ(AskQuestion("Delete?"), REQ_CANCEL);
        ShowMessage("Damaged.");
        ServiceMessageText("Not found.");
        std::jthread([&desk] {
            desk.answers.push_back(REQ_YES);
            EXPECT_EQ(AskQuestion("Another thread's?"), REQ_CONFIRMED);
        }).join();
        desk.answers.push_back(REQ_YES);
        PumpOneMessage();
    }
    EXPECT_EQ(CollectedMessages(), "Delete?Damaged.Not found.");
    EXPECT_EQ(desk.shown, (QStringList{"Another thread's?", "The user's own?"}));
}

TEST(BusyWindow, FeedsTheWatchdogPerPercentAndStaysCancelled)
{
    TestClock clock;
    ScriptedPrompts prompts;
    prompts.cancelAtPercent = 50;
    int fed = 0;
    SetIdleCallback([&fed] { ++fed; });
    BusyWindow busy("Working", 10'000);
    int done = 0;
    while (busy.Update(done))
        ++done;
    EXPECT_EQ(done, 5000);
    EXPECT_EQ(fed, 51);
    EXPECT_FALSE(busy.Update(0));
    SetIdleCallback({});
}
