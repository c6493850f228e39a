#include "toolkit/printing/enum_printers.h"

#include "common/connector.h"
#include "platform/io/tcp_socket.h"
#include "support/peers.h"
#include "toolkit/printing/print_server.h"

#include <QElapsedTimer>
#include <QPrinter>

#include <gtest/gtest.h>

#include <thread>

namespace {

class InstalledPrinters : public testing::Test, public PrintSpooler {
protected:
    InstalledPrinters() { list.Refresh(true); }

    std::vector<PrinterEntry> Printers() const override
    {
        return {{"Hall", "", "", "net", true}, {"Office", "", "", "net", true}, {"Office", "Room 1", "", "usb", false}};
    }

    bool ReadDefaults(PrinterSettings&) const override { return reachable; }

    bool reachable = true;
    Connection<PrintSpooler> connection{*this};
    CEnumPrinters list;
};

} // namespace

TEST_F(InstalledPrinters, AreListedOnceWithTheLocalOnesFirst)
{
    EXPECT_EQ(list.GetPrinterCount(), 2);
    EXPECT_EQ(list.GetPrinterLocation(0), "Room 1");
    EXPECT_EQ(list.GetPrinterShareName(1), "Hall");
    EXPECT_EQ(list.GetPrinterName(2), "Error");
    list.Refresh(false);
    EXPECT_FALSE(list.IsPrinterInstalled("Hall"));
}

TEST(PrintServer, ThatTakesAConnectionAndSaysNothingHoldsNobodyUpForLong)
{
    platform::TcpListener silent;
    ASSERT_TRUE(silent.Listen("127.0.0.1", 0));
    qputenv("CUPS_SERVER", "127.0.0.1:" + QByteArray::number(silent.Port()));
    QElapsedTimer time;
    time.start();
    CEnumPrinters printers;
    printers.Refresh(true);
    EXPECT_TRUE(silent.Accept(std::chrono::seconds(5))) << "the list does not come from there";
    EXPECT_GT(time.elapsed(), 1000);
    for (int look = 0; look < 100; ++look)
        printers.Refresh(true);
    EXPECT_FALSE(DoesPrintServerAnswer());
    EXPECT_LT(time.elapsed(), 8000);
}

TEST(PrintServer, ThatHasFallenSilentIsNotedAfterASecond)
{
    platform::TcpListener silent;
    ASSERT_TRUE(silent.Listen("127.0.0.1", 0));
    qputenv("CUPS_SERVER", "127.0.0.1:" + QByteArray::number(silent.Port()));
    ASSERT_TRUE(AskPrintServer([] {}));
    EXPECT_TRUE(DoesPrintServerAnswer()) << "asked for each step, a slow one would cost too much";
    std::this_thread::sleep_for(std::chrono::milliseconds(1100));
    EXPECT_FALSE(DoesPrintServerAnswer());
}

TEST(PrintServer, ThatIsSlowServesWhoWaitsForIt)
{
    const auto answer = [] { std::this_thread::sleep_for(std::chrono::milliseconds(2500)); };
    EXPECT_FALSE(AskPrintServer(answer));
    EXPECT_FALSE(DoesPrintServerAnswer(PrinterHaste::CanWait));
    EXPECT_TRUE(Eventually([] { return DoesPrintServerAnswer(PrinterHaste::CanWait); }));
    EXPECT_TRUE(AskPrintServer(answer)) << "its next answer is given the time that the last one took";
    ASSERT_TRUE(AskPrintServer([] {}));
    EXPECT_TRUE(AskPrintServer(answer)) << "the next question may take it more steps than the last one";
}

TEST_F(InstalledPrinters, TheSavedChoiceIsRestoredWhollyOrNotAtAll)
{
    ASSERT_TRUE(CEnumPrinters::SavePrinterConfig({"Office", "driver", "usb", PrinterOrientation::Landscape, 8, 2}));
    PrinterSettings settings{"Old", "driver", "lpt"};
    reachable = false;
    EXPECT_EQ(list.RestorePrinterConfig(settings), "");
    EXPECT_EQ(settings.name, "Old");
    EXPECT_EQ(settings.paperSize, 9);

    reachable = true;
    EXPECT_EQ(list.RestorePrinterConfig(settings), "Office");
    QPrinter printer;
    settings.ApplyTo(printer);
    EXPECT_EQ(printer.pageLayout().pageSize().id(), QPageSize::A3);
    EXPECT_EQ(printer.pageLayout().orientation(), QPageLayout::Landscape);
    EXPECT_EQ(settings.defaultSource, 2);

    ASSERT_TRUE(CEnumPrinters::SavePrinterConfig({"OFFICE", "driver", "usb"}));
    EXPECT_EQ(list.RestorePrinterConfig(settings), "");
}
