// A project is set up by hand in the running program, started, and changed while it records.

#include "app/core/documents.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/devices/config/device_config_file.h"
#include "engine/project/model/interfaces/measurement_control.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/tables/formula_tables.h"
#include "engine/project/queues/command_queue.h"
#include "features/alarms/ui/settings/channel_alarm_dialog.h"
#include "features/project_editor/ui/grid/config_commands.h"
#include "features/project_editor/ui/grid/config_view.h"
#include "features/project_editor/ui/math/polynom_dialog.h"
#include "features/project_editor/ui/project/path_dialog.h"
#include "support/audit_lines.h"
#include "support/scripted_prompts.h"
#include "support/ui/dialog_driver.h"
#include "support/ui/grid_driver.h"
#include "support/ui/running_program.h"

#include <gmock/gmock.h>

namespace {

/// Makes the file the project's own, and its first polynomial 100 + 2x.
void EnterPolynomial(DialogDriver& windows, const QString& file)
{
    windows.OnDialog([file](QWidget& paths) {
        Type(paths, PathDialog::IdPolynomialFile, file);
        Click(paths, PathDialog::IdEditPolynomials);
        Click(paths, IdOk);
    });
    windows.OnDialog([](QWidget& editor) {
        constexpr int IdSecondRow = PolynomDialog::IdFirstValue + 3;
        Click(editor, PolynomDialog::IdCoefficients);
        Type(editor, PolynomDialog::IdFirstValue, "100");
        Type(editor, IdSecondRow, "2");
        Click(editor, IdOk);
    });
    EXPECT_TRUE(RunCommand(ConfigCmd::Paths));
}

void SetLimit(DialogDriver& windows, ChannelGrid& grid, int number, const QString& limit)
{
    windows.OnDialog([limit](QWidget& dialog) {
        if (!Control<QCheckBox>(dialog, ChannelAlarmDialog::IdOn[0]).isChecked())
            Click(dialog, ChannelAlarmDialog::IdOn[0]);
        Type(dialog, IdLevelValue[0], limit);
        Click(dialog, IdOk);
    });
    ClickCell(grid, number, ConfigColumn::Alarm);
}

class ConfigurationJourney : public testing::Test {
protected:
    ConfigurationJourney() { TheAuditTrail().SetActive(true); }

    static ConfigView* OpenView(CommandId command)
    {
        EXPECT_TRUE(RunCommand(command));
        QApplication::processEvents();
        return dynamic_cast<ConfigView*>(ActiveXView());
    }

    /// The text of the project file.
    std::string Stored() const { return ReadTestFile(path).toStdString(); }

    RunningProgram program;
    const QString path = program.example.Path("Oven.pro");
};

} // namespace

TEST_F(ConfigurationJourney, MakeSaveStartAndChangeALimitWhileItRuns)
{
    // Named like the project, whose first save clears away older files of its name once the user agrees.
    const QString polynomials = program.example.Path("Oven.pol");
    ASSERT_TRUE(CreatePolynomialFile(polynomials));

    DialogDriver windows;
    ScriptedPrompts user;
    user.choices = {0};
    ConfigView* view = OpenView(Cmd::NewProject);
    ASSERT_TRUE(view);
    const std::shared_ptr<CProject> project = view->Project();
    ChannelGrid& grid = view->Grid();

    Type(*view, ConfigView::IdSampleRate, "0,05");
    user.inputs = {"2"};
    user.answers = {REQ_YES};
    Click(*view, ConfigView::IdAddSeveral);
    Click(*view, ConfigView::IdAddOne);
    TypeInCell(grid, 2, ConfigColumn::Tag, "Oven top");
    ChooseInCell(grid, 4, ConfigColumn::Device,
                 GetColumnChoices(view->Session(), ConfigColumn::Device).indexOf("MATH"));
    TypeInCell(grid, 4, ConfigColumn::Formula, "p1(3)+m1*0");
    ClickCell(grid, 4, ConfigColumn::MathOn);
    EnterPolynomial(windows, polynomials);
    SetLimit(windows, grid, 4, "1234");
    user.files = {{path}};
    user.answers = {REQ_CONFIRMED};
    Click(*view, ConfigView::IdSave);

    ASSERT_TRUE(FindViews(project.get(), WindowKind::Configuration).empty()) << qPrintable(user.shown.join('\n'));
    for (const char* entry : {"Oven top", "P1(3)+M1*0", "Oven.pol", "1234"})
        EXPECT_THAT(Stored(), testing::HasSubstr(entry));
    EXPECT_EQ(AuditLines(AuditAction::ProjectSaved).size(), 1);
    EXPECT_EQ(AuditLines(AuditAction::PolynomialFileModified), QStringList{polynomials});

    windows.OnDialog([](QWidget& dialog) { Click(dialog, IdOk); });
    ASSERT_TRUE(RunCommand(Cmd::Start));
    ASSERT_TRUE(QTest::qWaitFor([&] { return project->run.scanCount > 3; }, 30000))
        << qPrintable(user.shown.join('\n'));

    view = OpenView(Cmd::ProjectConfiguration);
    ASSERT_TRUE(view);
    EXPECT_FALSE(view->Grid().CellIndex(0, ConfigColumn::Device).flags().testFlag(Qt::ItemIsEnabled));
    SetLimit(windows, view->Grid(), 4, "105.5");
    EXPECT_EQ(project->channels[3].settings.levels[0].valueText, "1234");
    Click(*view, ConfigView::IdSave);

    EXPECT_TRUE(FindViews(project.get(), WindowKind::Configuration).empty());
    EXPECT_THAT(Stored(), testing::HasSubstr("105.5"));
    EXPECT_EQ(AuditLines(AuditAction::ProjectChanged).filter("105.5").size(), 1);
    const auto isRaised = [&] {
        const MeasurementPause pause;
        const Channel& channel = project->channels[3];
        return channel.run.levels[0].active && channel.run.current.value == 106;
    };
    EXPECT_TRUE(QTest::qWaitFor(isRaised, 30000));
}

TEST_F(ConfigurationJourney, ChannelsComeAndGoWhileATrendShowsTheProject)
{
    ScriptedPrompts user;
    CProject& project = *program.project;
    const int count = project.channels.Count();
    const auto saveAndGoOn = [&](ConfigView& view) {
        Click(view, ConfigView::IdSave);
        const int scans = project.run.scanCount;
        EXPECT_TRUE(QTest::qWaitFor([&] { return project.run.scanCount > scans + 10; }, 30000));
        program.Frame().grab();
    };

    ConfigView* view = OpenView(Cmd::ProjectConfiguration);
    ASSERT_TRUE(view);
    user.inputs = {"3"};
    user.answers = {REQ_ALTERNATIVE};
    Click(*view, ConfigView::IdAddSeveral);
    saveAndGoOn(*view);
    ASSERT_EQ(project.channels.Count(), count + 3) << qPrintable(user.shown.join('\n'));

    view = OpenView(Cmd::ProjectConfiguration);
    ASSERT_TRUE(view);
    for (const int number : {1, 2, 3, count + 3})
        ClickCell(view->Grid(), number, ConfigColumn::Number);
    // An audited recording offers no "Delete".
    ASSERT_TRUE(RunCommand(ConfigCmd::Cut));
    saveAndGoOn(*view);
    EXPECT_EQ(project.channels.Count(), count - 1) << qPrintable(user.shown.join('\n'));
    EXPECT_EQ(AuditLines(AuditAction::ProjectChanged).filter("Numbers of channels changed").size(), 2);
}

TEST_F(ConfigurationJourney, ClosingTheProjectAsksBeforeItDiscardsEdits)
{
    ScriptedPrompts user;
    TheDAManager().RemoveProject(*program.project);
    ConfigView* view = OpenView(Cmd::ProjectConfiguration);
    ASSERT_TRUE(view);
    TypeInCell(view->Grid(), 1, ConfigColumn::Tag, "Oven top");
    user.answers = {REQ_CANCEL};
    ASSERT_TRUE(RunCommand(Cmd::CloseProject));
    ASSERT_EQ(FindViews(program.project.get(), WindowKind::Configuration).size(), 1u);
    user.answers = {REQ_CONFIRMED};
    ASSERT_TRUE(RunCommand(Cmd::CloseProject));
    EXPECT_TRUE(QTest::qWaitFor([] { return ProjectDocuments().empty(); }, 30000));
}

TEST_F(ConfigurationJourney, WhoeverElseClosesTheProjectLeavesUnsavedEditsAlone)
{
    ScriptedPrompts user;
    TheDAManager().RemoveProject(*program.project);
    const QString other = program.example.Path("Other.pro");
    WriteTestFile(other, ReadTestFile(program.example.Path("Demo.pro")));
    ConfigView* view = OpenView(Cmd::ProjectConfiguration);
    ASSERT_TRUE(view);
    TypeInCell(view->Grid(), 1, ConfigColumn::Tag, "Oven top");
    ClickCell(view->Grid(), 2, ConfigColumn::Tag);
    const auto isStillEdited = [&] { return FindViews(program.project.get(), WindowKind::Configuration).size() == 1; };

    PostCommand({.code = MF_CMD_CLOSE_PROJECT, .value = 1, .document = program.project});
    ASSERT_TRUE(QTest::qWaitFor([] { return TheCommandQueue().IsEmpty(); }, 30000));
    ASSERT_TRUE(isStillEdited()) << "a client or a script";

    TheDeviceManagerSettings().projectMultiMode = false;
    user.answers = {REQ_CANCEL, REQ_CONFIRMED};
    EXPECT_FALSE(OpenDocumentFile(other));
    ASSERT_TRUE(isStillEdited()) << qPrintable(user.shown.join('\n'));
    EXPECT_TRUE(OpenDocumentFile(other));
    EXPECT_EQ(ProjectDocuments().size(), 1u);
}
