#include "common/formula/upn.h"

#include <gtest/gtest.h>

#include <cfenv>
#include <cmath>
#include <random>

namespace {

/// X is 3, BAD has the status 8, THROW throws; F doubles its argument through a formula of its own, G is function 50.
struct Resolver : UpnResolver {
    UpnValue Variable(std::string_view name, int slot) override
    {
        asked += std::string(name) + ":" + std::to_string(slot) + " ";
        if (name == "THROW")
            throw std::runtime_error("resolver");
        if (name == "F" || name == "G")
            return {name == "F" ? 100.0 : 50.0, 0};
        return name == "BAD" ? UpnValue{7, 8} : UpnValue{3, 0};
    }

    UpnValue Function(int, std::span<const UpnValue> arguments) override
    {
        return {arguments[0].value * EvaluateUPN("1;1;+").value, 0};
    }

    std::string asked;
};

UpnValue Evaluate(const QString& formula)
{
    Resolver resolver;
    const QByteArray prepared = PrepareUpnFormula(formula).value();
    const UpnValue result = EvaluateUPN(UpnProgram(prepared), &resolver);
    EXPECT_EQ(EvaluateUPN(prepared, &resolver), result);
    return result;
}

TEST(Formula, PreparesPostfixText)
{
    const std::pair<const char*, const char*> cases[] = {
        {"A + B*C", "A;B;C;*+"},
        {"A-B-C", "A;B;-C;-"},
        {"2^3^2", "2;3;^2;^"},
        {"SIN(A)", "SIN;A;2;$"},
        {"MAX(A,B,C)*-2", "MAX;A;B;C;4;$=2;*"},
        {"-A++B", "=A;B;+"},
        {"A+B&C", "A;B;C;&+"},
        {"((A+B))*C", "A;B;+C;*"},
        {"GT(A+1,MIN(B,(C)),1.5E-3,E-1)", "GT;A;1;+MIN;B;C;3;$1.5E-3;E;1;-5;$"},
        {"DLL(1,\"a; (*/b\")", "DLL;1;\"a\x01 (*/b\";3;$"},
        {"A!B", "AB;"},
    };
    for (const auto& [formula, prepared] : cases)
        EXPECT_EQ(PrepareUpnFormula(formula).value_or("rejected"), prepared);

    const IdentifierInfo aliases[] = {{"ab", "5"}, {"T1", "X5"}, {"Mean", "T10/2"}, {"T10", "X14"}, {"T101", "X6"}};
    EXPECT_EQ(PrepareUpnFormula("AB+ab", aliases).value(), "5;ab;+");
    EXPECT_EQ(PrepareUpnFormula("T10-T1*T101+MEAN", aliases).value(), "X14;X5;X6;*-X14;2;/+");
}

TEST(Formula, RejectsMalformedTextAndExcess)
{
    for (const char* formula : {"", "(A,B)", "(A+B,C)", "A,B", "A+B,C", "2**3", "A=B", "3(A)", "(A)(B)", "(A)B", "-(A)",
                                "(A", "A)", "F()", "(A$B)"})
        EXPECT_FALSE(PrepareUpnFormula(formula)) << formula;

    const auto nested = [](const char* open, int count) {
        return QString(open).repeated(count) + "1" + QString(count, ')');
    };
    EXPECT_EQ(Evaluate(nested("ABS(", 19)).value, 1);
    EXPECT_FALSE(PrepareUpnFormula(nested("ABS(", 20)));
    EXPECT_EQ(Evaluate(nested("1+(", 999)).value, 1000);
    EXPECT_FALSE(PrepareUpnFormula(nested("1+(", 1000)));
    EXPECT_EQ(Evaluate("MAX(" + QString("1,").repeated(39) + "2)").value, 2);
    EXPECT_FALSE(PrepareUpnFormula("MAX(" + QString("1,").repeated(40) + "2)"));
    EXPECT_EQ(Evaluate(QString("MIN(1,2)+").repeated(2000) + "0").value, 2000);
}

TEST(Formula, ComputesOperatorsAndFunctions)
{
    const std::pair<const char*, double> cases[] = {
        {"2^3^2", 64},
        {"10-X-2", 5},
        {"-X*.5E1", -15},
        {"-PI/PI", -1},
        {"-5&3", 3},
        {"-1|0", 4294967295},
        {"SIN(PI/2)", 1},
        {"COS(0)+TAN(0)", 1},
        {"SQRT(16)", 4},
        {"LN(EXP(2))", 2},
        {"LOG(1000)", 3},
        {"COSH(1)-SINH(1)", 1 / M_E},
        {"TANH(100)", 1},
        {"ASIN(1)", M_PI / 2},
        {"ACOS(-1)", M_PI},
        {"ATAN(1)", M_PI / 4},
        {"ABS(-2)", 2},
        {"GT(2,2,INV,8)", 8},
        {"GE(2,2,7,8)", 7},
        {"EQ(1,1.00005,7,8)", 7},
        {"AND(1,2,0)", 0},
        {"OR(0,0,-X)", 1},
        {"XOR(2,2,1)", 1},
        {"XOR(2,2)", 0},
        {"NOT(0)", 1},
        {"ITG(-2.75)", -2},
        {"FRAC(-2.75)", -0.75},
        {"MIN(INV,5,6)", 5},
        {"MAX(-5,BAD,-6)", -5},
        {"MEAN(1,inv,2)", 1.5},
        {"BIT(5,3)", 1},
        {"BIT(5,2)", 0},
        {"BIT(-1,32)", 1},
        {"RV(1/0,5)", 5},
        {"RV(4,INV)", 4},
        {"GE", 27},
        {"1+F(F(X))", 13},
        {"F(BAD)", 14},
    };
    for (const auto& [formula, expected] : cases) {
        SCOPED_TRACE(formula);
        std::feraiseexcept(FE_OVERFLOW); // left over from other work on the thread
        const UpnValue result = Evaluate(formula);
        EXPECT_NEAR(result.value, expected, 1e-12);
        EXPECT_EQ(result.status, 0);
    }
}

TEST(Formula, CarriesFaultsInTheStatus)
{
    const std::pair<const char*, int> cases[] = {
        {"1/0", 1},           {"SQRT(-1)", 1},        {"LOG(0)", 1},        {"ASIN(2)", 1},       {"EXP(1000)", 1},
        {"1E300*1E300", 1},   {"1E-300*1E-300", 1},   {"-8^.5", 1},         {"BIT(5,0)", 1},      {"BIT(5,33)", 1},
        {"THROW", 1},         {"INV+1", 2},           {"SIN(BAD)", 2},      {"MEAN(INV,INV)", 2}, {"G(BAD)", 2},
        {"GE(2,1,7,INV)", 2}, {"GT(BAD,1/0,1,2)", 9}, {"EQ(1,1,BAD,2)", 8}, {"BAD*INV", 10},      {"GT(1,2,3)", 4},
    };
    for (const auto& [formula, status] : cases)
        EXPECT_EQ(Evaluate(formula).status, status) << formula;

    EXPECT_EQ(Evaluate("1/0").value, 1);
    EXPECT_EQ(Evaluate("LN(0)").value, 0);
    EXPECT_EQ(EvaluateUPN("A;"), (UpnValue{0, 2}));
    EXPECT_EQ(EvaluateUPN("UNKNOWN;1;2;$").status, 2);
    EXPECT_EQ(Evaluate(QString(498, 'A')).status, 0);
    EXPECT_EQ(Evaluate(QString(499, 'A')), (UpnValue{0, 4}));
}

TEST(Formula, SurvivesDamagedPreparedText)
{
    for (const QByteArray& prepared : {QByteArray(), QByteArray("1;+"), QByteArray("SIN;1;9;$"), QByteArray("1;1;$"),
                                       QByteArray("1;").repeated(1001), QByteArray("1;").repeated(60) + "50;$"})
        EXPECT_EQ(EvaluateUPN(prepared).status, 4) << prepared.left(20).toStdString();

    const char* const pieces[] = {"1;", "3;", "MAX;", "GT;", "X;", "=", ";", "$", "$", "+", ",", "\""};
    std::mt19937 random(1);
    for (int round = 0; round < 5000; ++round) {
        QByteArray prepared;
        for (int count = 0; count < round % 12; ++count)
            prepared += pieces[random() % std::size(pieces)];
        ASSERT_EQ(EvaluateUPN(prepared), EvaluateUPN(UpnProgram(prepared))) << prepared.toStdString();
        ExecuteUpnTokens(prepared, [](std::string_view) { return UpnOperandCheck(); });
    }
}

TEST(Formula, ProgramsNumberTheirNames)
{
    const UpnProgram program(PrepareUpnFormula("F(-X)+SIN(2)*X").value());
    EXPECT_EQ(program.Names(), (std::vector<QByteArray>{"F", "X", "X"}));
    Resolver resolver;
    EvaluateUPN(program, &resolver);
    EXPECT_EQ(resolver.asked, "F:0 X:1 X:2 ");
}

TEST(Formula, ChecksOperandsAndArgumentCounts)
{
    const auto checkOperand = [](std::string_view name) {
        return name == "F" ? UpnOperandCheck{100, true} : UpnOperandCheck{name == "BAD" ? -12 : 0};
    };
    const auto checkArity = [](int id, int count) {
        return id != 100 ? UpnArity::BuiltInRule : count == 2 ? UpnArity::Accept : UpnArity::Reject;
    };
    const std::tuple<const char*, int, int> cases[] = {
        {"F(INV,MAX(1,2,3))", 0, 100}, {"1+GT(1,2,3)", 3, 14}, {"F(1)", 3, 100}, {"SIN(1,2)", 3, 0},
        {"1+-BAD", -12, -1},           {"X(1)", -13, -1},      {"1+", -13, -1},  {"-F(1,2)", -13, -1},
    };
    for (const auto& [formula, code, faultId] : cases) {
        const UpnCheckResult result = ExecuteUpnTokens(PrepareUpnFormula(formula).value(), checkOperand, checkArity);
        EXPECT_EQ(std::pair(result.code, result.faultId), std::pair(code, faultId)) << formula;
    }
    EXPECT_EQ(ExecuteUpnTokens("SIN;1;2;3;$", checkOperand).code, 0);
}

} // namespace
