#include "support/scripted_prompts.h"
#include "support/test_users.h"
#include "support/ui/dialog_driver.h"
#include "support/ui/printouts.h"
#include "toolkit/printing/paint/grid_sheet.h"
#include "toolkit/printing/print_document.h"
#include "toolkit/printing/print_server.h"

#include <QAbstractButton>
#include <QAction>
#include <QApplication>
#include <QFileDialog>
#include <QFileInfo>
#include <QLineEdit>
#include <QTimer>

#include <gmock/gmock.h>

#include <future>

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

class PrintedDocument : public testing::Test {
protected:
    /// The user takes the offered printer.
    static void AcceptPrinter()
    {
        QTimer::singleShot(0,
                           [] { dynamic_cast<QDialog&>(*QApplication::activeModalWidget()).done(QDialog::Accepted); });
    }

    bool Print(int rows)
    {
        GridInfo table{.columns = {{"Head", 20}}};
        for (int row = 0; row < rows; ++row)
            table.AddRow({QString::number(row)});
        GridSheetContent content({table});
        AcceptPrinter();
        return PrintDocument({.name = "Rows"}, content, {});
    }
    QString File() const { return printers.documents.back().file; }

    PdfPrinters printers;
    ScriptedPrompts user;
};

TEST_F(PrintedDocument, ShowsTheProgressOfManyPages)
{
    ASSERT_TRUE(Print(100));
    EXPECT_THAT(user.progressCaptions, IsEmpty());
    ASSERT_TRUE(Print(2000));
    EXPECT_THAT(user.progressCaptions, ElementsAre("Printing..."));
    EXPECT_TRUE(PdfPages(File()).back().contains(" 1999 "));
}

TEST_F(PrintedDocument, LeavesNoFileWhenTheUserCancels)
{
    user.cancelAtPercent = 50;
    EXPECT_FALSE(Print(2000));
    EXPECT_THAT(user.shown, IsEmpty());
    EXPECT_FALSE(QFileInfo::exists(File()));
}

TEST_F(PrintedDocument, GoesToAFileAtOnceForAUserWhoDoesNotWaitForThePrintServer)
{
    std::promise<void> answer;
    AskPrintServer([answered = answer.get_future().share()] { answered.wait(); });
    user.answers = {REQ_NO};
    user.files = {{TestPath("rows.pdf")}};
    GridInfo table{.columns = {{"Head", 20}}};
    table.AddRow({"first"});
    GridSheetContent content({table});
    EXPECT_TRUE(PrintDocument({.name = "Rows"}, content, {}));
    answer.set_value();
    EXPECT_THAT(printers.documents, IsEmpty());
    EXPECT_TRUE(PdfPages(TestPath("rows.pdf")).value(0).contains("first"));
}

TEST(AutomaticPrintout, GoesToItsOwnPrinterAlsoWhenTheServerNamesThatLate)
{
    struct SlowServer : PdfPrinters {
        std::vector<PrinterEntry> Printers() const override
        {
            return isLate-- > 0 ? std::vector<PrinterEntry>{installed[0]} : installed;
        }
        mutable int isLate = 2;
    } printers;
    ThePrinters().RefreshPrinterList();
    GridInfo table{.columns = {{"Head", 20}}};
    table.AddRow({"first"});
    GridSheetContent content({table});
    EXPECT_TRUE(PrintDocument({.name = "Rows", .printer = "Lab"}, content, {}));
    EXPECT_EQ(printers.documents.at(0).printer, "Lab");
}

TEST(AutomaticPrintout, GoesToTheChosenPrinterThatAppearsAfterTheStart)
{
    PdfPrinters printers;
    ASSERT_TRUE(CEnumPrinters::SavePrinterConfig({"Lab", "winspool", "CUPS"}));
    const std::vector<PrinterEntry> all = std::exchange(printers.installed, {{printers.installed[0]}});
    ThePrinters().RestorePrinterSettings();
    printers.installed = all;
    GridInfo table{.columns = {{"Head", 20}}};
    table.AddRow({"first"});
    GridSheetContent content({table});
    EXPECT_TRUE(PrintDocument({.name = "Rows", .printer = ""}, content, {}));
    EXPECT_EQ(printers.documents.at(0).printer, "Lab");
}

TEST_F(PrintedDocument, SaysWhyItFailed)
{
    struct TooLarge : PageContent {
        int Paginate(QPainter&, const OutputArea&, const OutputArea&) override { return 0; }
        bool PrintPage(QPainter&, const OutputArea&, int) override { return false; }
    } content;
    AcceptPrinter();
    EXPECT_FALSE(PrintDocument({.name = "Rows"}, content, {}));
    EXPECT_THAT(user.shown, ElementsAre("Operation failed!\nThe place for the printout is too small: not one of its "
                                        "rows fits into it."));
}

TEST(PrintDialog, ProposesANameForThePdfFileOnEveryDesktop)
{
    struct Spooler : PdfPrinters {
        bool Open(QPrinter&, const PrinterSettings&) const override { return true; }
    };
    const Spooler printers;
    DialogDriver user;
    user.OnDialog([](QWidget& dialog) {
        EXPECT_TRUE(dialog.findChild<QLineEdit*>("filename")->text().endsWith("/Rows.pdf"));
        dynamic_cast<QDialog&>(dialog).reject();
    });
    QPrinter printer;
    printer.setDocName("Rows");
    EXPECT_FALSE(ThePrinters().SelectPrinter(printer, false));
}

TEST(PrintDialog, LetsNobodyDeleteOrReplaceTheProgramsFiles)
{
    WriteTestUsers({});
    const PdfPrinters printers;
    DialogDriver user;
    user.OnDialog([](QWidget& dialog) {
            auto& name = *dialog.findChild<QLineEdit*>("filename");
            dialog.findChild<QAbstractButton*>("fileBrowser")->click();
            EXPECT_EQ(name.text(), TestPath("report.pdf"));
            name.setText(TestPath("#user.inf"));
            dynamic_cast<QDialog&>(dialog).accept();
        })
        .OnDialog([](QWidget& dialog) {
            EXPECT_FALSE(dialog.findChild<QAction*>("qt_delete_action")->isVisible());
            dialog.findChild<QLineEdit*>("fileNameEdit")->setText(TestPath("report"));
            static_cast<QDialog&>(dynamic_cast<QFileDialog&>(dialog)).accept();
        })
        .OnMessage("The program needs this file");
    QPrinter printer;
    EXPECT_FALSE(ThePrinters().SelectPrinter(printer, false));
}

} // namespace
