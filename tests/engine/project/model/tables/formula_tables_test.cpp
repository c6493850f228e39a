#include "engine/project/model/tables/formula_tables.h"

#include "support/scripted_prompts.h"
#include "support/test_clock.h"
#include "support/test_folder.h"

#include <gtest/gtest.h>

namespace {

const QByteArray One = QByteArray::fromHex("0000803f");

/// The start of record 500 in a file that was created at 2^30 seconds.
QByteArray LastRecordHead()
{
    return QByteArray("500\0\n#", 6) + QByteArray::fromHex("000000000000d041") + QByteArray(9, 0) + '\n';
}

} // namespace

TEST(FormulaTables, NewPolynomialFileHoldsIdentities)
{
    const TestClock clock(1 << 30);
    ScriptedPrompts prompts;
    prompts.files = {{TestPath("new.pol")}};
    CreatePolynomialFile();

    const QByteArray file = ReadTestFile(TestPath("new.pol"));
    ASSERT_EQ(file.size(), 196000);
    EXPECT_EQ(file.mid(195608), LastRecordHead() + "\2\n\2\n" + QByteArray(4, 0) + One + QByteArray(32, 0) + '\n' +
                                    QByteArray(8, 0) + One + One + QByteArray(144, 0) + '\n' + One.repeated(20) + '\n' +
                                    QByteArray(80, 0) + '\n');
    EXPECT_EQ(ReadPolynomialRecord(TestPath("new.pol"), 500), DefaultPolynomial(1 << 30));
    EXPECT_FALSE(ReadPolynomialRecord(TestPath("new.pol"), 0));
    EXPECT_FALSE(ReadPolynomialRecord(TestPath("new.pol"), 501));
}

TEST(FormulaTables, NewFunctionFileHoldsUndefinedFunctions)
{
    const TestClock clock(1 << 30);
    ScriptedPrompts prompts;
    WriteTestFile(TestPath("plain"), "a file, not a folder");
    prompts.files = {{TestPath("new.mat")}, {TestPath("plain/new.mat")}};
    CreateUserFunctionFile();
    EXPECT_TRUE(prompts.shown.isEmpty());
    CreateUserFunctionFile();
    EXPECT_EQ(prompts.shown, QStringList{"Operation failed!"});

    const QByteArray file = ReadTestFile(TestPath("new.mat"));
    ASSERT_EQ(file.size(), 154000);
    EXPECT_EQ(file.mid(153692), LastRecordHead() + QByteArray(200, 0) + '\n' + QByteArray(80, 0) + "\n0\n");
}

TEST(FormulaTables, FunctionsSurviveAndShortFilesAreFilledUp)
{
    const QString path = TestPath("f.mat");
    const UserFunctionRecord function{.creationTime = 5, .formula = "A*B", .comment = "Fläche", .parameterCount = 2};
    ASSERT_TRUE(WriteUserFunctionFile(path, {{}, function, function}));
    WriteTestFile(path, ReadTestFile(path).left(2 * 308 + 10));

    EXPECT_EQ(ReadUserFunctionRecord(path, 2), function);
    EXPECT_FALSE(ReadUserFunctionRecord(path, 3));
    const auto records = ReadUserFunctionFile(path).value();
    ASSERT_EQ(records.size(), 500u);
    EXPECT_EQ(records[1], function);
    EXPECT_EQ(records[499], UserFunctionRecord{});
    EXPECT_FALSE(ReadUserFunctionFile(TestPath("missing.mat")));
}

TEST(FormulaTables, CountsAndTextsOfADamagedFileAreBounded)
{
    WriteTestFile(TestPath("bad"), QByteArray(400, 'z'));
    const PolynomialRecord polynomial = ReadPolynomialRecord(TestPath("bad"), 1).value();
    EXPECT_EQ(std::tuple(polynomial.pairCount, polynomial.coefficientCount), std::tuple(20, 10));
    EXPECT_EQ(polynomial.comment.size(), 79);
    EXPECT_EQ(ReadUserFunctionRecord(TestPath("bad"), 1).value().formula.size(), 199);
}

TEST(FormulaTables, FitFollowsTheWeightedPairs)
{
    PolynomialRecord record;
    record.pairCount = 4;
    record.coefficientCount = 3;
    record.pairs = {{{0, 1, 1}, {1, 3, 1}, {2, 9, 5}, {4, -50, 0}, {5, 77, 1}}};
    EXPECT_NEAR(FitPolynomialRecord(record).value(), 0, 1e-6);
    EXPECT_NEAR(EvaluatePolynomialRecord(record, 3), 19, 1e-5);

    record.pairCount = 2;
    const PolynomialRecord before = record;
    EXPECT_FALSE(FitPolynomialRecord(record));
    EXPECT_EQ(record, before);
}
