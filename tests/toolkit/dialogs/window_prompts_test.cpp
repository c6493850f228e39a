#include "common/busy.h"
#include "common/connector.h"
#include "common/log/message_log.h"
#include "common/painted_waits.h"
#include "common/preset_buttons.h"
#include "common/system/gui_call.h"
#include "common/time/clock.h"
#include "support/test_clock.h"
#include "support/test_folder.h"
#include "support/ui/dialog_driver.h"
#include "toolkit/dialogs/busy_dialogs.h"
#include "toolkit/dialogs/input_window.h"
#include "toolkit/dialogs/request_dialog.h"
#include "toolkit/dialogs/selection_dialogs.h"
#include "toolkit/lists/dialogs/rows_dialog.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/menus/command_registry.h"

#include <QApplication>
#include <QFileDialog>
#include <QProgressBar>
#include <QPushButton>
#include <QTest>
#include <QTimer>

#include <gtest/gtest.h>

#include <future>

namespace {

struct PaintedWindow : QWidget {
    void paintEvent(QPaintEvent*) override { ++paints; }
    std::atomic<int> paints = 0;
};

template <class Result>
Result PumpUntilDone(std::future<Result>& worker)
{
    while (worker.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready)
        QApplication::processEvents();
    return worker.get();
}

XBusyDialog* VisibleBusyDialog()
{
    for (QWidget* window : QApplication::topLevelWidgets()) {
        if (auto* busy = dynamic_cast<XBusyDialog*>(window); busy && busy->isVisible())
            return busy;
    }
    return nullptr;
}

TEST(WindowPrompts, ButtonsGiveTheirRequestResults)
{
    DialogDriver user;
    const auto returnOnSecond = [](QWidget& box) {
        Control(box, XReqDialog::IdSecond).setFocus();
        Press(box, Qt::Key_Return);
    };
    user.OnDialog(returnOnSecond).OnDialog(returnOnSecond);
    EXPECT_EQ(ShowRequestDialog("c", "t", "1", "2"), REQ_NO);
    EXPECT_EQ(ShowRequestDialog3("c", "t", "1", "2", "3"), REQ_ALTERNATIVE);

    user.OnMessage("t", XReqDialog::IdThird).OnDialog([](QWidget& box) { Press(box, Qt::Key_Return); });
    EXPECT_EQ(ShowRequestDialog3("c", "t", "1", "2", "3"), REQ_NO);
    EXPECT_EQ(AskQuestion("c", "t"), REQ_CONFIRMED);

    user.OnDialog([](QWidget& box) { box.close(); }).OnDialog([](QWidget& box) {
        EXPECT_EQ(FindControl(box, IdCancel), nullptr);
        Press(box, Qt::Key_Escape);
    });
    EXPECT_EQ(AskQuestion("c", "t"), REQ_CANCEL);
    ShowMessage("note");
}

TEST(WindowPrompts, EnterPressesThePresetButton)
{
    const auto enter = [](const QStringList& buttons, Flags<RequestStyle> style) {
        DialogDriver user;
        user.OnDialog([](QWidget& box) { QTest::keyClick(box.focusWidget(), Qt::Key_Return); });
        return ShowRequestDialog("c", "t", buttons[0], buttons[1], {.style = style});
    };
    EXPECT_EQ(enter({"Yes", "No"}, SecondButtonPreset), REQ_NO);
    EXPECT_EQ(enter({"Yes", "No"}, ThirdButtonPreset), REQ_CANCEL);
    EXPECT_EQ(enter({"Yes", "No"}, {ThirdButtonPreset, RequestStyle::NoCancel}), REQ_YES);
}

TEST(WindowPrompts, CountDownEndsWithYes)
{
    TestClock clock;
    DialogDriver user;
    user.OnDialog([&](QWidget& box) {
        clock.Advance(4.5);
        FireTimers(box);
        EXPECT_EQ(TextOf(box, XReqDialog::IdCountDown), "ZELK will continue in 1 seconds");
        clock.Advance(0.5);
        FireTimers(box);
    });
    EXPECT_EQ(ShowRequestDialog("c", "t", "1", "2", {.autoCloseSeconds = 5}), REQ_YES);
}

TEST(WindowPrompts, RequestWindowStaysOpenAndItsCallbackMayDeleteIt)
{
    int calls = 0;
    std::unique_ptr<XReqDialog> window;
    window = CreateRequestWindow({"c", "t", {"1", "2"}}, [&] {
        if (++calls == 2)
            window.reset();
    });
    Press(*window, Qt::Key_Escape);
    QApplication::processEvents();
    EXPECT_TRUE(window->isVisible());
    EXPECT_EQ(window->pressedButton, XReqDialog::Pressed::Cancel);

    Click(*window, XReqDialog::IdSecond);
    EXPECT_EQ(window->pressedButton, XReqDialog::Pressed::Second);
    QApplication::processEvents();
    EXPECT_EQ(window, nullptr);
}

TEST(WindowPrompts, WorkerGetsItsAnswerFromTheUserInterfaceThread)
{
    DialogDriver user;
    user.OnDialog([](QWidget& dialog) {
        EXPECT_EQ(TextOf(dialog, XSWDialog::IdList), "a");
        Choose(dialog, XSWDialog::IdList, "b");
        Click(dialog, IdOk);
    });
    auto worker = std::async(std::launch::async, [] { return RunSelectionWindow({"a", "b"}); });
    EXPECT_EQ(PumpUntilDone(worker), 1);
}

TEST(WindowPrompts, ShutDownReleasesAWaitingWorkerAndShowsNothingLater)
{
    DialogDriver failsOnAnyDialog;
    WindowPrompts prompts;
    auto worker = std::async(std::launch::async, [&] { return prompts.Request({"c", "t", {"1", "2"}}); });
    prompts.StopAnsweringWorkers();
    EXPECT_EQ(worker.get(), REQ_CANCEL);
    QApplication::processEvents();
}

TEST(WindowPrompts, BusyWindowOfAWorkerShowsProgressReportsCancelAndClosesWithItsOwner)
{
    WindowPrompts prompts;
    auto display = std::async(std::launch::async, [&] {
                       auto opened = prompts.OpenBusyWindow("Export", {});
                       opened->SetPercent(125);
                       opened->SetText("Scan 7");
                       return opened;
                   }).get();
    QApplication::processEvents();
    XBusyDialog* window = VisibleBusyDialog();
    ASSERT_NE(window, nullptr);
    EXPECT_EQ(Control<QProgressBar>(*window, XBusyDialog::IdProgress).value(), 100);
    EXPECT_EQ(TextOf(*window, XBusyDialog::IdStatus), "Scan 7");
    EXPECT_FALSE(display->IsCancelled());

    window->close();
    EXPECT_TRUE(display->IsCancelled());
    EXPECT_TRUE(window->isVisible());
    display.reset();
    EXPECT_EQ(VisibleBusyDialog(), nullptr);
}

TEST(WindowPrompts, ADialogTakesNoClicksWhileItsOwnWorkGoesOn)
{
    WindowPrompts prompts;
    const Connection<Prompts> connection(prompts);
    QDialog dialog;
    QPushButton button("Detect", &dialog);
    int runs = 0;
    QObject::connect(&button, &QPushButton::clicked, [&] {
        ++runs;
        BusyWindow busy("Detecting", 1);
        QTest::mouseClick(&button, Qt::LeftButton);
        QTest::keyClick(&dialog, Qt::Key_Escape);
        EXPECT_TRUE(dialog.isVisible());
        QTest::mouseClick(&Control(*VisibleBusyDialog(), IdCancel), Qt::LeftButton);
        EXPECT_FALSE(busy.Update(0.5));
    });
    QTimer::singleShot(0, [&] {
        QTest::mouseClick(&button, Qt::LeftButton);
        QTest::keyClick(&dialog, Qt::Key_Escape);
    });
    dialog.exec();
    EXPECT_EQ(runs, 1);
}

TEST(WindowPrompts, WindowsArePaintedAndNothingElseRunsUntilLongWorkIsDoneOrCancelled)
{
    struct NotingPrompts : WindowPrompts {
        void PaintWindows(bool mayCancel) override
        {
            WindowPrompts::PaintWindows(mayCancel);
            showedProgress = VisibleBusyDialog() != nullptr;
        }
        bool showedProgress = true;
    };
    TestClock clock;
    NotingPrompts prompts;
    const Connection<Prompts> connection(prompts);
    PaintedWindow window;
    window.show();
    ASSERT_TRUE(QTest::qWaitForWindowExposed(&window));
    QTimer::singleShot(1, &window, [&] { window.setWindowTitle("timer"); });
    PostToGuiThread(window, [&] { window.setWindowTitle("call"); });

    const auto onGuiThread = [&](auto work) { QMetaObject::invokeMethod(&window, work, Qt::BlockingQueuedConnection); };
    const auto work = [&](const WorkReport& report) {
        const int former = window.paints;
        onGuiThread([&] { window.update(); });
        while (window.paints == former)
            QThread::msleep(1);
        clock.Advance(2);
        for (bool open = false; !open;)
            onGuiThread([&] { open = VisibleBusyDialog() != nullptr; });
        onGuiThread([&] {
            EXPECT_EQ(window.windowTitle(), "");
            EXPECT_EQ(QApplication::activeModalWidget(), VisibleBusyDialog());
            Click(*VisibleBusyDialog(), IdCancel);
        });
        for (;; QThread::msleep(1))
            report(0.5);
    };
    EXPECT_THROW(DoLongWork("Opening", {}, work), WorkCancelled);
    EXPECT_EQ(VisibleBusyDialog(), nullptr);
    EXPECT_FALSE(prompts.showedProgress); // the screen has followed
    EXPECT_EQ(window.windowTitle(), "");
    EXPECT_TRUE(QTest::qWaitFor([&] { return window.windowTitle() == "call"; }));
}

TEST(WindowPrompts, AQuestionDuringAWaitIsNotCoveredByItsProgress)
{
    DialogDriver user;
    user.OnDialog([](QWidget& box) {
        SleepMilliseconds(1100);
        EXPECT_EQ(VisibleBusyDialog(), nullptr);
        Click(box, IdOk);
    });
    const PaintedWaits waits("Get device settings");
    ShowMessage("The device refuses.");
}

TEST(WindowPrompts, LongWorkThatAnEventBeginsPaintsWhatWaitedBehindThatEvent)
{
    WindowPrompts prompts;
    const Connection<Prompts> connection(prompts);
    PaintedWindow window;
    window.show();
    ASSERT_TRUE(QTest::qWaitForWindowExposed(&window));
    const int former = window.paints;
    bool painted = false;
    const auto work = [&](const WorkReport&) {
        QThread::msleep(200);
        painted = window.paints > former;
    };
    QMetaObject::invokeMethod(
        &window, [&] { DoLongWork("Saving", BusyFlag::NoCancel, work); }, Qt::QueuedConnection);
    window.update();
    QApplication::processEvents();
    EXPECT_TRUE(painted);
}

TEST(WindowPrompts, CallsThatCameDuringLongWorkKeepTheirPlaceBeforeLaterOnes)
{
    WindowPrompts prompts;
    const Connection<Prompts> connection(prompts);
    QString calls;
    const auto post = [&](char16_t call) { PostToGuiThread(*qApp, [&calls, call] { calls += call; }); };
    DoLongWork("Saving", BusyFlag::NoCancel, [&](const WorkReport&) {
        post('1');
        post('2');
        QThread::msleep(200);
        EXPECT_EQ(calls, "");
    });
    post('3');
    EXPECT_TRUE(QTest::qWaitFor([&] { return calls.size() == 3; }));
    EXPECT_EQ(calls, "123");
}

TEST(WindowPrompts, PumpReportsThePauseKeyAndComesToRest)
{
    const DialogDriver user;
    const MessageWindow animated("c", "t", 1);
    QWidget window;
    QApplication::postEvent(&window, new QKeyEvent(QEvent::KeyPress, Qt::Key_Pause, {}));
    EXPECT_TRUE(PumpOneMessage().pausePressed);
    PumpPendingMessages();
    EXPECT_FALSE(PumpOneMessage().pausePressed);
}

TEST(WindowPrompts, RequiredInputCannotBeCancelledOrLeftEmpty)
{
    DialogDriver user;
    user.OnDialog([](QWidget& dialog) {
        Press(dialog, Qt::Key_Escape);
        Press(dialog, Qt::Key_Return);
        dialog.close();
        ASSERT_TRUE(dialog.isVisible());
        Type(dialog, XSIDialog::IdEdit, "1a2345");
        Press(dialog, Qt::Key_Return);
    });
    EXPECT_EQ(ShowInputWindow({.maxLength = 4, .flags = {XSI_REQUIRED, XSI_NUMBER}}), "1234");
}

TEST(WindowPrompts, InputTellsEmptyFromCancelledAndTakesTextsOutsideItsList)
{
    DialogDriver user;
    user.OnMessage({}, IdOk).OnMessage({}, IdCancel).OnMessage({}, IdOk).OnDialog([](QWidget& dialog) {
        Type(dialog, XSIDialog::IdChoices, "bx");
        Click(dialog, IdOk);
    });
    EXPECT_EQ(ShowInputWindow({}), "");
    EXPECT_EQ(ShowInputWindow({.preset = "a"}), std::nullopt);
    EXPECT_EQ(ShowInputWindow({.preset = "a\tb"}), "ab");
    EXPECT_EQ(ShowInputWindow({.maxLength = 10, .choices = {"bar"}}), "bx");
}

TEST(WindowPrompts, RowsComeBackHighlightedOrTicked)
{
    DialogDriver user;
    for (const bool checkBoxes : {false, true}) {
        user.OnMessage({}, IdOk);
        EXPECT_EQ(SelectRows({"c", {"Name"}, {{"a"}, {"b"}, {"c"}}, {2, 0, 9}, checkBoxes}), (QList<int>{0, 2}));
    }
}

TEST(WindowPrompts, RowsThatDoNotAdjoinAreChosenFromTheKeyboard)
{
    DialogDriver user;
    user.OnDialog([](QWidget& dialog) {
        Press(dialog, Qt::Key_Space);
        Press(dialog, Qt::Key_Down, Qt::ControlModifier);
        Press(dialog, Qt::Key_Down, Qt::ControlModifier);
        Press(dialog, Qt::Key_Space);
        Press(dialog, Qt::Key_Return);
    });
    EXPECT_EQ(SelectRows({"c", {"Name"}, {{"a"}, {"b"}, {"c"}}, {}, false}), (QList<int>{0, 2}));
}

TEST(WindowPrompts, SaveDialogStartsInTheFolderAddsTheExtensionAndHasHelp)
{
    int helps = 0;
    CommandSet owner;
    owner.Handle(Cmd::Help, [&] { ++helps; });
    TheCommandRegistry().SetActiveSet(&owner);
    DialogDriver user;
    user.OnDialog([&](QWidget& window) {
        auto& dialog = dynamic_cast<QFileDialog&>(window);
        QTest::keyClick(dialog.focusWidget(), Qt::Key_F1);
        EXPECT_EQ(helps, 1);
        EXPECT_EQ(dialog.nameFilters(), QStringList{"Projects (*.pro *.prj)"});
        static_cast<QDialog&>(dialog).accept();
    });
    const QString path = ChooseFile({.kind = FilePrompt::Kind::Save,
                                     .startFolder = TestFolder(),
                                     .description = "Projects (*.pro)",
                                     .pattern = "*.pro;*.prj",
                                     .defaultExtension = "*.pro",
                                     .initialName = "furnace"});
    EXPECT_EQ(path, QDir(TestFolder()).filePath("furnace.pro"));
}

TEST(MessageLogEntry, SplitsIntoNumberAndText)
{
    const NumberedText numbered = SplitNumberedText("\0011294\002Disk full!");
    EXPECT_EQ(std::pair(numbered.number, numbered.text), std::pair(1294, QString("Disk full!")));
    EXPECT_EQ(SplitNumberedText("\0011294").text, "\0011294");
    EXPECT_EQ(SplitNumberedText("7\002x").number, 0);
}

} // namespace
