#include "features/project_editor/ui/math/function_dialog.h"
#include "features/project_editor/ui/math/math_editors.h"
#include "features/project_editor/ui/math/polynom_dialog.h"
#include "support/audit_lines.h"
#include "support/file_size_limit.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"
#include "support/test_folder.h"
#include "support/ui/dialog_driver.h"

#include <gtest/gtest.h>

namespace {

using Poly = PolynomDialog;

int ValueId(int row, int column)
{
    return Poly::IdFirstValue + 3 * row + column;
}

QString NewPolynomialFile()
{
    const QString path = TestPath("a.pol");
    EXPECT_TRUE(CreatePolynomialFile(path));
    return path;
}

} // namespace

TEST(PolynomialEditor, FitsTypedPairsAndRefusesWrongOrUnusableOnes)
{
    const QString path = NewPolynomialFile();
    DialogDriver user;
    user.OnDialog([](QWidget& dialog) {
            Type(dialog, ValueId(1, 1), "1x");
            Choose(dialog, Poly::IdRecord, "002: ");
            EXPECT_EQ(TextOf(dialog, Poly::IdRecord), "001: ");
            EXPECT_EQ(TextOf(dialog, ValueId(1, 1)), "1x");
            Type(dialog, ValueId(1, 1), "1,5");
            Choose(dialog, Poly::IdPower, "2");
            EXPECT_EQ(TextOf(dialog, Poly::IdPairCount), "3");
            EXPECT_EQ(TextOf(dialog, ValueId(2, 2)), "1");
            Click(dialog, IdOk); // the new pair repeats the first
            Type(dialog, ValueId(2, 0), "2");
            Type(dialog, ValueId(2, 1), "6");
            Type(dialog, ValueId(2, 2), "1500");
            Click(dialog, Poly::IdDisplay);
            Click(dialog, IdOk);
        })
        .OnMessage("Syntax error!")
        .OnMessage("Polynomial 1:");
    OpenPolynomialEditor(path);

    const PolynomialRecord record = ReadPolynomialRecord(path, 1).value();
    EXPECT_EQ(record.pairs[2].weight, 999);
    EXPECT_NEAR(EvaluatePolynomialRecord(record, 4), 24, 1e-3);
}

TEST(PolynomialEditor, LookingAtARecordKeepsAllItsDigits)
{
    const QString path = TestPath("a.pol");
    const PolynomialRecord exact{.coefficientCount = 2, .coefficients = {1.2345678f, 7.6543212f}, .comment = {}};
    WritePolynomialFile(path, {exact});
    DialogDriver user;
    user.OnDialog([](QWidget& dialog) { Click(dialog, IdOk); });
    OpenPolynomialEditor(path);
    EXPECT_EQ(ReadPolynomialRecord(path, 1), exact);
}

TEST(PolynomialEditor, StaysOpenWhenTheWriteFailsAndAsksBeforeDiscarding)
{
    const QString path = NewPolynomialFile();
    DialogDriver user;
    user.OnDialog([](QWidget& dialog) {
            Type(dialog, Poly::IdComment, "Probe");
            {
                const FileSizeLimit full(1000);
                Click(dialog, IdOk);
            }
            EXPECT_TRUE(dialog.isVisible());
            Click(dialog, IdCancel);
        })
        .OnMessage("Cannot write file")
        .OnMessage("Discard changes?");
    OpenPolynomialEditor(path);
    EXPECT_EQ(ReadPolynomialRecord(path, 1).value().comment, "");
}

TEST(PolynomialEditor, ASecondEditorOnlyReadsAndAMissingFileOpensNone)
{
    const QString path = NewPolynomialFile();
    DialogDriver user;
    user.OnDialog([&](QWidget& first) {
            OpenPolynomialEditor(path);
            Click(first, IdCancel);
        })
        .OnMessage("File is read only!")
        .OnDialog([&](QWidget& second) {
            EXPECT_EQ(second.windowTitle(), "Polynomials:  !" + path);
            EXPECT_FALSE(Control(second, IdOk).isEnabled());
            Click(second, IdCancel);
        })
        .OnMessage("Cannot open file");
    OpenPolynomialEditor(path);
    OpenPolynomialEditor(QString());
}

TEST(PolynomialEditor, AnImportIsSavedUnderAnotherNameAndALaterChangeIsAudited)
{
    UseTestFolderForProgram();
    TheAuditTrail().SetActive(true);
    const QString path = NewPolynomialFile();
    const QString other = TestPath("b.pol");
    WriteTestFile(TestPath("import.txt"), "1;2;3\n4;5;6\n");
    DialogDriver user;
    user.OnDialog([&](QWidget& dialog) {
            ScriptedPrompts files;
            files.files = {{TestPath("import.txt")}, {other}};
            Click(dialog, Poly::IdImport);
            Click(dialog, Poly::IdSaveAs);
            Type(dialog, Poly::IdComment, "Probe");
            Click(dialog, IdOk);
        })
        .OnDialog([](QWidget& import) { Click(import, IdOk); });
    OpenPolynomialEditor(path);

    EXPECT_EQ(EvaluatePolynomialRecord(ReadPolynomialRecord(other, 2).value(), 10), 654);
    EXPECT_EQ(ReadPolynomialRecord(other, 1).value().comment, "Probe");
    EXPECT_EQ(ReadPolynomialRecord(path, 1).value().comment, "");
    EXPECT_EQ(AuditLines(AuditAction::PolynomialFileModified), QStringList{other});
}

TEST(FunctionEditor, StoresOnlyACheckedFormula)
{
    const QString path = TestPath("a.mat");
    CreateUserFunctionFile(path);
    DialogDriver user;
    user.OnDialog([](QWidget& dialog) {
            auto& formula = Control<QPlainTextEdit>(dialog, FunctionDialog::IdFormula);
            formula.setPlainText("a+c");
            Click(dialog, IdOk);
            formula.setPlainText("a+b  ");
            Control(dialog, FunctionDialog::IdComment).setFocus();
            Press(dialog, Qt::Key_Return);
            EXPECT_TRUE(dialog.isVisible());
            Click(dialog, IdOk);
        })
        .OnMessage("not in sequence");
    OpenFunctionEditor(path);
    const UserFunctionRecord record = ReadUserFunctionRecord(path, 1).value();
    EXPECT_EQ(record.formula, "A+B");
    EXPECT_EQ(record.parameterCount, 2);
}

TEST(FunctionEditor, RefusesACommentWhoseLettersDoNotFit)
{
    const QString path = TestPath("a.mat");
    CreateUserFunctionFile(path);
    DialogDriver user;
    user.OnDialog([](QWidget& dialog) {
            auto& comment = Control<QLineEdit>(dialog, FunctionDialog::IdComment);
            comment.setText("Сопротивление датчика");
            Click(dialog, IdOk);
            comment.setText("Датчик, kΩ");
            Click(dialog, IdOk);
        })
        .OnMessage("too long");
    OpenFunctionEditor(path);
    EXPECT_EQ(ReadUserFunctionRecord(path, 1).value().comment, "Датчик, kΩ");
}
