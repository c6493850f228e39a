// A plant with instruments of three makes, a database, a web page and a second computer. All must tell the same values,
// also after a power cut.

#include "support/test_clock.h"
#include "support/ui/process_plant.h"

#include <QDirIterator>

#include <gmock/gmock.h>

#include <set>

namespace {

constexpr double Invalid = -1;

class Plant : public testing::Test, protected ProcessPlant {
protected:
    /// Those that the data file holds, in its order.
    static constexpr std::array Recorded = {Count, Level, Heat, Draught, Weight, Echo};

    Plant() : ProcessPlant("0.2") {}
    ~Plant() override { StopClient(); }

    void ReadRecorded()
    {
        const DecodedFile file =
            DataFileDecoder({.channels = static_cast<int>(Recorded.size())}).Decode(example.Data());
        EXPECT_EQ(file.fault, "");
        for (const DecodedBlock& block : file.blocks) {
            Values values(ChannelCount);
            for (std::size_t place = 0; place < Recorded.size(); ++place) {
                ASSERT_TRUE(block.values[place]);
                values[Recorded[place]] =
                    IsStatusValid(block.values[place]->status) ? block.values[place]->value : Invalid;
            }
            values[Total] = values[Count] + values[Heat] + values[Weight];
            values[Twice] = values[Count] * 2;
            recorded[TimeText(block.time)] = values;
            if (block.flags != 0)
                starts.insert(TimeText(block.time));
        }
        EXPECT_EQ(recorded.size(), file.blocks.size());
    }

    void ExpectClientAgrees() const
    {
        ASSERT_THAT(starts, testing::SizeIs(2));
        int before = 0;
        int after = 0;
        for (const auto& [time, values] : watched) {
            const auto scan = recorded.find(time);
            if (scan == recorded.end())
                continue;
            EXPECT_EQ(values, scan->second) << qPrintable(time);
            ++(time < *starts.rbegin() ? before : after);
        }
        EXPECT_GT(std::min(before, after), 10);
    }

    void ExpectExportAgrees() const
    {
        constexpr double Rounding = 0.005;
        constexpr int HeaderLines = 2;
        QDirIterator files(example.folder, {"Demo_*.xls"}, QDir::Files, QDirIterator::Subdirectories);
        ASSERT_TRUE(files.hasNext());
        const QStringList lines = QString::fromLatin1(ReadTestFile(files.next())).remove('"').split("\r\n");
        ASSERT_EQ(lines.size(), std::ssize(recorded) + HeaderLines + 1);
        int line = HeaderLines;
        for (const auto& [time, values] : recorded) {
            const QStringList cells = lines[line++].split('\t');
            EXPECT_EQ(QDate::fromString(cells[0], "dd.MM.yyyy").toString("yyyy-MM-dd ") + cells[1], time);
            for (int channel = 0; channel < ChannelCount; ++channel)
                EXPECT_NEAR(cells.value(2 + channel).toDouble(), values[channel], Rounding) << qPrintable(time);
        }
    }

    /// A row has the means of the scans since the row before it. The power cut may cost the file those of a row.
    void ExpectDatabaseAgrees() const
    {
        std::map<QString, QStringList> rows;
        for (const QString& row : database.Ask("select to_char(scantime, 'YYYY-MM-DD HH24:MI:SS.MS'), "
                                               "c0, c1, c2, c3, c4, c5, c6, c7 from zelk_demo"))
            rows[row.section('|', 0, 0)] = row.split('|').mid(1);
        int compared = 0;
        Values sums(ChannelCount);
        int scans = 0;
        for (const auto& [time, values] : recorded) {
            if (starts.contains(time))
                sums = Values(ChannelCount), scans = 0;
            ++scans;
            for (int channel = 0; channel < ChannelCount; ++channel)
                sums[channel] += values[channel];
            const auto row = rows.find(time);
            if (row == rows.end())
                continue;
            for (int channel = 0; channel < ChannelCount; ++channel)
                EXPECT_NEAR(row->second[channel].toDouble(), sums[channel] / scans, 1e-4) << qPrintable(time);
            sums = Values(ChannelCount), scans = 0;
            ++compared;
        }
        EXPECT_GE(compared, 1);
    }

    /// The page is open since before the power cut, and follows the values by itself.
    void ExpectBrowserSeesThem()
    {
        QStringList conditions;
        for (const auto& [channel, value] : now)
            conditions += QString("document.querySelectorAll('li b')[%1].innerText == %2").arg(channel).arg(value);
        EXPECT_TRUE(browser->Sees(conditions.join(" && ")));
    }

    SkippingClock clock;
    std::optional<Browser> browser;
    std::map<QString, Values> recorded;
    std::set<QString> starts; ///< of the measurement
};

} // namespace

TEST_F(Plant, FilesDatabasePageAndClientAgreeAlsoAfterAPowerCut)
{
    ASSERT_NO_FATAL_FAILURE(Configure());
    auto service = StartService();
    ASSERT_NO_FATAL_FAILURE(StartClient());
    browser.emplace(); // while the first row of the database, of ten seconds, is on its way
    browser->Open(PageUrl());
    ExpectBrowserSeesThem();
    ExpectThatAllSeeThem();

    service->Kill();
    Set(11, 21.5, 31);
    service = StartService();
    ASSERT_TRUE(Soon([this] { return ++clock.ahead, ClientSeesThem(); }));
    ExpectThatAllSeeThem();
    ExpectBrowserSeesThem();
    // The client has to answer meanwhile, or the service waits for it.
    service->Process().terminate();
    EXPECT_TRUE(Soon([&] { return service->Process().state() == QProcess::NotRunning; }));
    EXPECT_EQ(service->Process().exitCode(), 0);
    ReadRecorded();
    ExpectClientAgrees();
    ExpectExportAgrees();
    ExpectDatabaseAgrees();
}
