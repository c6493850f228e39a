#include "features/plc_editor/ui/plc_editor_view.h"

#include "common/log/service_message.h"
#include "drivers/kit/management/device_editing.h"
#include "drivers/w750/w750_driver.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/connection/network_links.h"
#include "engine/devices/table/device_types.h"
#include "features/plc_editor/ui/plc_canvas.h"
#include "features/plc_editor/ui/plc_editor_frame.h"
#include "features/plc_editor/ui/plc_settings_dialog.h"
#include "platform/io/fixed_ports.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"
#include "support/test_folder.h"
#include "support/ui/dialog_driver.h"
#include "support/w750_unit.h"
#include "toolkit/bars/drag_tab_ctrl.h"
#include "toolkit/frames/mdi_client.h"
#include "toolkit/frames/mdi_frame.h"

#include <QMouseEvent>

#include <gmock/gmock.h>

using testing::ElementsAre;
using enum PLCEditorView::Command;

namespace {

constexpr int And = 3;
constexpr int Not = 5;

class PlcEditorWindow : public testing::Test {
protected:
    explicit PlcEditorWindow(const PLCEditorOpenRequest& request = {}) : view(*new PLCEditorView(request))
    {
        frame.setAttribute(Qt::WA_DeleteOnClose, false);
        frame.SetView(std::unique_ptr<XView>(&view));
        frame.resize(900, 600);
        frame.show();
        QApplication::processEvents();
    }

    bool Run(CommandId id)
    {
        const CommandRule* rule = view.Commands().FindRule(id);
        const bool enabled = !rule || (*rule)().enabled;
        if (enabled)
            (*view.Commands().FindHandler(id))();
        return enabled;
    }

    void Mouse(QEvent::Type type, QPoint point)
    {
        const Qt::MouseButtons held = type == QEvent::MouseButtonRelease ? Qt::NoButton : Qt::LeftButton;
        QMouseEvent event(type, point, view.Canvas().mapToGlobal(point),
                          type == QEvent::MouseMove ? Qt::NoButton : Qt::LeftButton, held, {});
        QApplication::sendEvent(&view.Canvas(), &event);
    }

    void Drag(QPoint from, QPoint to)
    {
        Mouse(QEvent::MouseButtonPress, from);
        Mouse(QEvent::MouseMove, to);
        Mouse(QEvent::MouseButtonRelease, to);
    }

    void Click(QPoint point) { Drag(point, point); }
    void Key(Qt::Key key, Qt::KeyboardModifiers modifiers = {}) { QTest::keyClick(&view.Canvas(), key, modifiers); }

    void Place(CommandId command, QPoint point)
    {
        EXPECT_TRUE(Run(command));
        Click(point);
    }

    /// AI1 and 5 into an AND, and that to DO2.
    void DrawModule()
    {
        user.choices.push_back(And);
        user.inputs.insert(user.inputs.end(), {"ai1", "5", "do2"});
        Place(AddFunction, {200, 40});
        Place(AddSource, {40, 40});
        Place(AddSource, {40, 70});
        Place(AddDestination, {400, 40});
        Drag({120, 50}, {190, 50});
        Drag({190, 80}, {120, 80});
        Drag({310, 50}, {390, 50});
    }

    static std::vector<PLCModule> Stored(std::vector<PLCModule> modules)
    {
        for (PLCModule& module : modules) {
            for (PLCItem& item : module.items)
                item.selected = false;
        }
        return modules;
    }

    ScriptedPrompts user;
    MDIFrame frame;
    PLCEditorView& view;
    const PLCEditor& editor = view.Editor();
};

/// A plain controller with the QORN program. It takes every configuration.
struct Controller {
    Controller()
    {
        DeviceInterfaceData& device = GetDevice(index);
        device.interfaceType = InterfaceType::ETHERNET;
        device.netAddress = "127.0.0.1";
        device.secAddress = 1;
        device.timeout = 1e5; // The clock leaps while a reply is awaited.
        InitNetworkDevice(index);
        W750Driver::SettingsOf(device).controllerCode = 881;
        unit.StartQorn(W750Unit::PlainCommands, [this](const QByteArray& command) {
            if (command[0] == 4)
                return QByteArray::fromHex("00514f524e2c01010000");
            configurations += command;
            return QByteArray(2, '\0');
        });
    }

    TestEngine engine;
    const int other = engine.devices.AddSimulated();
    W750Unit unit;
    const platform::MovedPort moved{502, unit.server->Port()};
    const int index = engine.devices.Add(DeviceType::W750);
    QByteArrayList configurations;
};

class PlcEditorOfADevice : public Controller, public PlcEditorWindow {
protected:
    PlcEditorOfADevice() : PlcEditorWindow({.deviceIndex = index}) {}
};

} // namespace

TEST_F(PlcEditorWindow, AProgramOfTwoModulesIsDrawnUndoneRedoneSavedAndReopened)
{
    EXPECT_EQ(view.Tabs().tabText(0), "Module1");
    EXPECT_FALSE(Run(Save)) << "nothing to save";
    DrawModule();
    const PLCModule first = editor.Module();
    ASSERT_EQ(first.connections.size(), 3U);
    EXPECT_EQ(first.connections[1].sourceItem, 2);
    EXPECT_EQ(first.connections[1].inputPin, 1);

    user.answers = {REQ_NO};
    Run(AddModule);
    EXPECT_EQ(editor.CurrentModule(), 1);
    DrawModule();
    while (Run(Undo))
        continue;
    EXPECT_TRUE(editor.Module().items.empty());
    while (Run(Redo))
        continue;
    EXPECT_EQ(Stored({editor.Module()}), Stored({first}));
    {
        DialogDriver dialogs;
        dialogs.OnDialog([](QWidget& dialog) {
            const QList<QLineEdit*> edits = dialog.findChildren<QLineEdit*>();
            edits[0]->setText("Pumps & valves");
            edits[1]->setText("6-4");
            ::Click(dialog, IdOk);
            edits[1]->setText("4-6");
            ::Click(dialog, IdOk);
        });
        dialogs.OnMessage("Invalid input!");
        Run(Settings);
    }
    EXPECT_EQ(view.Tabs().tabText(1), "Pumps && valves");
    EXPECT_EQ(editor.Module().steps, "4-6");

    view.Tabs().MoveTab(1, 0);
    EXPECT_EQ(editor.Module().name, "Pumps & valves");
    user.files = {{TestPath("made.qorn")}, {TestPath("made.qorn")}};
    Run(Save);
    EXPECT_EQ(frame.windowTitle(), "PLC Editor  " + TestPath("made.qorn"));
    const std::vector<PLCModule> saved = Stored(editor.Program().modules);
    Run(New);
    EXPECT_EQ(view.Tabs().count(), 1);
    Run(Load);
    EXPECT_EQ(editor.Program().modules, saved);
    EXPECT_FALSE(Run(Undo));
    EXPECT_FALSE(editor.modified);
}

TEST_F(PlcEditorWindow, MouseAndKeysSelectMoveAndDelete)
{
    DrawModule();
    CollectedMessages().clear();
    Drag({120, 50}, {390, 50});
    EXPECT_TRUE(CollectedMessages().startsWith("To connect")) << "a source and a destination";

    Drag({250, 60}, {264, 90});
    EXPECT_EQ(editor.Item(0).rect.left, 210);
    Key(Qt::Key_Left);
    EXPECT_EQ(editor.Item(0).rect.left, 200) << "once";
    Drag({20, 20}, {320, 200});
    EXPECT_TRUE(editor.IsMultiSelection());
    Drag({60, 50}, {60, 150});
    EXPECT_EQ(editor.Item(1).rect.top, 140);
    EXPECT_EQ(editor.Item(3).rect.top, 40) << "outside of the band";
    Click({600, 300});
    EXPECT_FALSE(editor.HasSelectedItems());

    const Rect piece = editor.Routes().at(0).segments.at(0);
    Click({piece.left + 12, piece.top});
    EXPECT_TRUE(editor.HasSelectedConnection());
    Key(Qt::Key_Delete);
    EXPECT_EQ(editor.Module().connections.size(), 2U);
    Key(Qt::Key_A, Qt::ControlModifier);
    Key(Qt::Key_Delete, Qt::ShiftModifier);
    EXPECT_TRUE(editor.Module().items.empty());
    Key(Qt::Key_Insert, Qt::ShiftModifier);
    EXPECT_EQ(editor.Module().items.size(), 4U);
    EXPECT_EQ(editor.Module().connections.size(), 2U);
    const Rect pasted = editor.Item(0).rect;
    Click({600, 300});
    Click({pasted.left + 50, pasted.top + 30});
    EXPECT_EQ(editor.SelectedItem(), 0);
    EXPECT_EQ(editor.Item(0).rect, pasted) << "beside the grid, but only clicked";

    for (int copies = 1; copies < 200; copies *= 2) {
        Key(Qt::Key_A, Qt::ControlModifier);
        Run(Duplicate);
    }
    EXPECT_GT(view.Canvas().height(), editor.GetItemsBoundingRect().bottom) << "all can be reached";
}

TEST_F(PlcEditorWindow, DoubleClicksEditAndWrongTextsAreRefused)
{
    DrawModule();
    user.inputs = {"V0", "m7", "a1", ""};
    EXPECT_TRUE(Run(AddSource));
    EXPECT_EQ(editor.editMode, EDIT_MODE_SELECT);
    Click({60, 50});
    for (int edit = 0; edit < 2; ++edit) {
        Mouse(QEvent::MouseButtonDblClick, {60, 50});
        EXPECT_EQ(editor.Item(1).operand, "M7");
    }
    Place(AddComment, {40, 300});
    EXPECT_EQ(editor.Module().items.size(), 4U) << "an empty comment";
    EXPECT_EQ(editor.editMode, EDIT_MODE_SELECT);
    user.choices = {Not};
    Place(AddFunction, {250, 60});
    EXPECT_EQ(editor.editMode, EDIT_MODE_FUNCTION) << "there is no room, so the next click may place it";
}

TEST_F(PlcEditorOfADevice, UploadsOnlyWhatWasSaved)
{
    DrawModule();
    user.answers = {REQ_NO, REQ_CONFIRMED, REQ_CONFIRMED, REQ_CONFIRMED};
    Run(AddModule);
    DrawModule();
    RemoveDevices({other}); // The controller moves up in the table.
    user.files = {{TestPath("no folder/a.qorn")}, {TestPath("a.qorn")}};
    Run(Upload);
    EXPECT_TRUE(configurations.isEmpty());
    EXPECT_TRUE(IsPlcProgramUnsaved());
    Run(Upload);
    EXPECT_FALSE(IsPlcProgramUnsaved());
    ASSERT_EQ(configurations.size(), 1);
    // An AND of AI1 and 5 to DO2, for each module.
    EXPECT_EQ(configurations[0].mid(10, 34).toHex(), "0020"
                                                     "03000d0000"
                                                     "0001"
                                                     "030000a040"
                                                     "010502"
                                                     "03000d0100"
                                                     "0001"
                                                     "030000a040"
                                                     "010502"
                                                     "0000");

    CMDIClient area;
    const std::shared_ptr<void> feature = RegisterPlcEditor();
    DeviceCommandBlock archived(DEV_CMD_OPEN_BACKUP_FILE, NoDevice);
    archived.deviceType = DeviceType::W750;
    archived.fileName = TestPath("a.qorn");
    ProcessDeviceCommand(nullptr, archived);
    ASSERT_EQ(area.subWindowList().size(), 1);
    auto& shown = static_cast<MDIFrame&>(*area.subWindowList()[0]);
    EXPECT_EQ(shown.windowTitle(), "PLC Editor  " + TestPath("a.qorn"));
    user.files = {{TestPath("b.qorn")}};
    (*shown.View()->Commands().FindHandler(Save))();
    EXPECT_EQ(shown.windowTitle(), "PLC Editor  " + TestPath("b.qorn")) << "the archived file stays as it was";

    WriteTestFile(TestPath("foreign.qorn"), "#ZELK-QORN\n");
    user.files = {{TestPath("foreign.qorn")}};
    Run(Load);
    EXPECT_EQ(editor.Module().items.size(), 4U) << "the editor keeps its program";
}
