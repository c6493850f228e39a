#include "common/files/file_content.h"
#include "common/system/program_folders.h"
#include "engine/project/model/tables/polynomial_import.h"
#include "engine/project/model/tables/user_curve_import.h"
#include "engine/project/model/tables/user_function_check.h"
#include "support/test_folder.h"

#include <gtest/gtest.h>

TEST(UserFunctionCheck, CountsParametersAndNamesTheFault)
{
    using enum UserFunctionError;
    const struct {
        const char* formula;
        int number;
        UserFunctionCheck expected;
    } cases[] = {
        {"(A+B)*F2(A)", 3, {None, 2}},
        {"(A+B)*F2(A)", 2, {ForwardCall}},
        {"C+B+A", 1, {None, 3}},
        {"A+C", 1, {ParameterGap}},
        {"F1 A", 2, {Syntax}},
        {"-SIN(A)*1.5E3+SR", 1, {None, 1}},
        {"(A+", 1, {Syntax}},
        {"1X+A", 1, {Syntax}},
        {"AB+1", 1, {InvalidIdentifier}},
        {"A²", 1, {Syntax}},
        {"A+?", 1, {InvalidVariable}},
        {"F12(A)", 13, {None, 1}},
        {"MAX(A,B)*(A+B)", 1, {None, 2}},
        {"A (B+1)", 1, {Syntax}},
        {"2*SR(A)", 1, {Syntax}},
    };
    for (const auto& [formula, number, expected] : cases)
        EXPECT_EQ(CheckUserFunctionFormula(formula, number), expected) << formula;
}

TEST(PolynomialImport, ReplacesOneRecordForEachLine)
{
    std::vector records(FormulaTableSize, DefaultPolynomial(0));
    EXPECT_EQ(ImportPolynomials("1;2;3\r\n7\n;;\r\n\r\n", {}, records), 2);
    EXPECT_EQ(records[0].pairCount, 0);
    EXPECT_EQ(EvaluatePolynomialRecord(records[0], 2), 17);
    EXPECT_EQ(records[1].coefficientCount, 1);
    EXPECT_EQ(records[2], DefaultPolynomial(0));
    EXPECT_EQ(records[3], DefaultPolynomial(0));

    PolynomialImportSettings settings{
        .linesToSkip = 1, .charactersToSkip = 2, .decimalComma = true, .delimiter = '\t', .firstPolynomial = 500};
    settings.columns = {PolynomialImportSettings::Comment, PolynomialImportSettings::Ignored, 4};
    EXPECT_EQ(ImportPolynomials("head\n> Probe\t9\t0,5\n> more", settings, records), 1);
    EXPECT_EQ(records.back().comment, "Probe");
    EXPECT_EQ(EvaluatePolynomialRecord(records.back(), 2), 4);

    EXPECT_EQ(ImportPolynomials("1\n", {.firstPolynomial = 3, .lastPolynomial = 2}, records), 0);
}

TEST(PolynomialImport, RemembersItsSettingsUnlessTheFileWasAltered)
{
    ProgramFolders folders;
    folders.work = TestFolder();
    SetProgramFolders(folders);
    const PolynomialImportSettings settings{.linesToSkip = 3, .decimalComma = true, .lastPolynomial = 9};
    ASSERT_TRUE(SavePolynomialImportSettings(settings));
    EXPECT_EQ(LoadPolynomialImportSettings(), settings);

    QByteArray content = ReadWholeFile(TestPath("#PolyImport.inf")).value();
    EXPECT_TRUE(content.startsWith("3,0,1,10,59,1,9,0,0,0\n1\n2\n3\n0\n"));
    content[0] = '4';
    WriteWholeFile(TestPath("#PolyImport.inf"), content);
    EXPECT_EQ(LoadPolynomialImportSettings(), PolynomialImportSettings());
}

TEST(UserCurveImport, TakesEveryLineWithNumbers)
{
    using Points = std::vector<UserCurvePointInfo>;
    EXPECT_EQ(ImportUserCurvePoints("10;1.5\nnone\n20;2,5;0\r\n30;3", {.decimalComma = true}),
              (Points{{10, 1.5f, true}, {20, 2.5f, false}, {30, 3, true}}));
    EXPECT_EQ(
        ImportUserCurvePoints("head\n#4;9\n",
                              {.linesToSkip = 1, .charactersToSkip = 1, .fixedInterval = true, .intervalSeconds = 7}),
        (Points{{7, 4, true}}));
    EXPECT_FALSE(ImportUserCurvePoints("head\n", {.linesToSkip = 2}));
}
