#include "features/vbscript/interpreter.h"
#include "features/vbscript/objects/native_object.h"

#include "common/preset_buttons.h"
#include "support/scripted_prompts.h"
#include "support/test_folder.h"

#include <gmock/gmock.h>

#include <random>

namespace {

/// Scripts call `Say`.
class Console final : public vbs::NativeObject<Console> {
public:
    static constexpr const char* ClassName = "Console";
    static std::span<const Member> Members()
    {
        static constexpr Member members[] = {Method("Say", 1, 1, Calls<&Console::Say>),
                                             Method("End", 0, 0, Gives<&Console::lines>)};
        return members;
    }

    void Say(vbs::Arguments a) { lines += (lines.isEmpty() ? "" : "|") + ToText(a[0]); }

    QString lines;
};

/// What the script said, and then "!number@line:column" for the error that ended it.
QString Output(const QString& text)
{
    vbs::Interpreter interpreter;
    auto* console = new Console;
    interpreter.AddNamedItem("Console", console);
    const std::optional<vbs::Error> error = interpreter.Run("SetLocale 1033\n" + text);
    return console->lines +
           (error ? QString("!%1@%2:%3").arg(error->number).arg(error->position.line - 1).arg(error->position.column)
                  : "");
}

using Cases = std::initializer_list<std::pair<const char*, const char*>>;

/// Each expression gives "subtype value", or "!number".
void ExpectValues(Cases cases)
{
    for (const auto& [expression, expected] : cases)
        EXPECT_EQ(Output(QString("v = %1 : Say Trim(TypeName(v) & \" \" & v)").arg(expression)).section('@', 0, 0),
                  expected)
            << expression;
}

void ExpectOutputs(Cases cases)
{
    for (const auto& [text, expected] : cases)
        EXPECT_EQ(Output(text), expected) << text;
}

} // namespace

// clang-format off
TEST(VBScript, OperatorsPromoteRoundAndCompareBySubtype)
{
    ExpectValues({
        {"32767 + 1", "Long 32768"}, {"2147483647 + 1", "Double 2147483648"}, {"CByte(200) + CByte(100)", "Integer 300"},
        {"CSng(1.5) * 2", "Single 3"}, {"CSng(1) + 40000", "Double 40001"}, {"CCur(0.1) + 0.2", "Currency 0.3"},
        {"CCur(0.0005) * CCur(0.5)", "Currency 0.0002"}, {"True + True", "Integer -2"}, {"Empty + Empty", "Integer 0"},
        {"\"1\" + \"2\"", "String 12"}, {"\"1\" + 2", "Double 3"}, {"\"a\" + 2", "!13"}, {"Null + 1", "Null"},
        {"Null & \"a\"", "String a"}, {"4 / 2", "Double 2"}, {"1 / 0", "!11"}, {"0 / 0", "!6"}, {"7.5 \\ 2", "Long 4"},
        {"-7 Mod 3", "Integer -1"}, {"-2 ^ 2", "Double 4"}, {"2 ^ -1", "Double 0.5"}, {"2 ^ 3 ^ 2", "Double 64"}, {"(-8) ^ 0.5", "!5"},
        {"1 + 2 * 3 & 4", "String 74"}, {"Not 1 = 2 And 3 > 2", "Boolean True"}, {"6 And 3", "Integer 2"},
        {"Not CByte(1)", "Byte 254"}, {"Null And False", "Boolean False"}, {"Null Or False", "Null"},
        {"False Imp Null", "Boolean True"}, {"&HFFFF", "Integer -1"}, {"&HFFFF&", "Long 65535"}, {"&O17", "Integer 15"},
        {"1e15", "Double 1E+15"}, {".00001", "Double 0.00001"}, {"1e-20", "Double 1E-20"}, {"1 / 30", "Double 3.33333333333333E-02"}, {"1e308 * 10", "!6"},
        {"CInt(2.5) & CInt(3.5) & CLng(-0.5)", "String 240"}, {"CInt(32768)", "!6"}, {"CInt(\"&HFFFF\") & CLng(\"&HFFFF&\")", "String -165535"}, {"CStr(Null)", "!94"},
        {"Empty = 0 And Empty = \"\"", "Boolean True"}, {"Null = Null", "Null"}, {"CSng(0.1) = 0.1", "Boolean True"},
        {"Trim(\"10\") > 9", "Boolean True"}, {"Trim(\"5\") = Abs(5)", "Boolean False"}, {"Abs(10) < \"9\"", "Boolean True"},
        {"#12/31/2024# + 1", "Date 1/1/2025"}, {"#2024-03-01# - #2/28/2024#", "Double 2"}});
}

TEST(VBScript, BuiltInFunctions)
{
    ExpectValues({
        {"Round(2.5) & Round(1.125, 2) & Int(-1.5) & Fix(-1.5)", "String 21.12-2-1"}, {"Hex(-1) & Oct(8)", "String FFFF10"},
        {"Sqr(-1)", "!5"}, {"Rnd", "Single 0.7055475"}, {"RGB(1, 2, 300)", "Long 16712193"}, {"Len()", "!450"},
        {"Mid(\"abcdef\", 2, 3) & Left(\"ab\", 9) & Right(\"abc\", 1)", "String bcdabc"}, {"Mid(\"a\", 0)", "!5"},
        {"InStr(2, \"aXbx\", \"x\", 1) & InStr(\"a\", \"b\") & InStrRev(\"abab\", \"ab\", 3)", "String 201"},
        {"Replace(\"a.b.c.d\", \".\", \"--\", 3, 1)", "String b--c.d"}, {"UBound(Split(\"\"))", "Long -1"},
        {"Join(Filter(Split(\"ab,cd,a,e\", \",\", 3), \"a\"), \"+\")", "String ab+a,e"},
        {"LenB(ChrB(65)) & (ChrB(65) & ChrB(0)) & AscB(MidB(\"AB\", 3, 1))", "String 1A66"},
        {"Asc(ChrW(8364)) & AscW(Chr(128))", "String 1288364"}, {"Unescape(Escape(\"a b\" & ChrW(300))) = \"a b\" & ChrW(300)", "Boolean True"},
        {"IsNumeric(\"1e3\") & IsNumeric(\"\") & IsDate(\"2/30/2024\") & VarType(Array())", "String TrueFalseFalse8204"},
        {"FormatNumber(-1234.565, 2) & FormatPercent(0.5, 0) & FormatCurrency(-0.5, , 0, -1)", "String -1,234.5750%($.50)"},
        {"DateAdd(\"m\", 1, #1/31/2024 1:05 PM#)", "Date 2/29/2024 1:05:00 PM"}, {"DateSerial(99, 14, 0)", "Date 1/31/2000"},
        {"DateDiff(\"yyyy\", #12/31/2023#, #1/1/2024#) & DateDiff(\"h\", #10:59#, #11:00#) & DateDiff(\"ww\", #1/6/2024#, #1/7/2024#)", "String 111"},
        {"DatePart(\"ww\", #1/1/2021#, vbMonday, vbFirstFourDays) & Weekday(#12/24/2024#) & WeekdayName(1, True, vbMonday)", "String 533Mon"},
        {"CDate(-1.25)", "Date 12/29/1899 6:00:00 AM"}, {"CDate(\"March 5, 2020 17:00\")", "Date 3/5/2020 5:00:00 PM"}});
    ExpectOutputs({{"SetLocale \"de-de\" : Say 1.5 & \" \" & CDbl(\"1.000,5\") & \" \" & CDate(\"3.4.2024 7:00\") & \" \" & GetLocale",
                    "1,5 1000,5 03.04.2024 07:00:00 1031"}});
}

TEST(VBScript, StatementsArraysAndArguments)
{
    ExpectOutputs({
        {"For i = 3 To 1 Step -1 : Say i : Next : Say i", "3|2|1|0"},
        {"Do : i = i + 1 : While True : If i = 2 Then Exit Do\n i = 2 : Wend : Loop Until False : Say i", "2"},
        {"If 0 Then Say 1 : Say 2 Else Say 3 : Say 4\nIf Null Then\nSay 5\nElseIf 1 Then Say 6\nElse\nSay 7\nEnd If", "3|4|6"},
        {"For Each x In Array(1, \"b\", 3)\nSelect Case x\nCase 0, 1 : Say \"one\"\nCase \"b\" Say x\nCase Else\nExit For\nEnd Select\nNext : Say x", "one|b|3"},
        {"Const A = -1, [b c] = \"x\" ' note\nREM note\nSay A & _\n [b c] : A = 2", "-1x!501@4:10"},
        {"ReDim a(1, 1) : a(1, 1) = 5 : ReDim Preserve a(1, 2) : b = a : b(1, 1) = 6 : Say a(1, 1) & UBound(a, 2)\nReDim Preserve a(2, 2)", "52!9@2:1"},
        {"Dim a(1) : a(0) = Array(1, 2) : a(0)(1) = 7 : Say a(0)(1) : Erase a : Say IsEmpty(a(0))\nReDim a(3)", "7|True!10@2:1"},
        {"Sub Inc(n) : n = n + 1 : End Sub\nDim a(0) : x = 1 : Inc x : Inc(x) : Call Inc(x) : Call Inc((x)) : Inc a(0) : Say x & a(0)", "31"},
        {"Sub S(a, ByVal b) : ReDim g(0) : a = 1 : b = 1 : End Sub\nReDim g(5) : S g(0), y : Say g(0) & y : S g(0), y : Say (1 + 2) * 3", "1|9"},
        {"Function F(n) : F = 1 : If n > 1 Then F = n * F(n - 1)\nEnd Function\nSay F(200 - 195)", "120"},
        {"Sub S : t = 1 : g = 2 : End Sub\ng = 1 : S : Say IsEmpty(t) & g", "True2"},
        {"Sub S(x) : Execute \"y = x * 2\" : Say Eval(\"y = 4\") : ExecuteGlobal \"Function G : G = 9 : End Function\" : End Sub\nS 2 : Set r = GetRef(\"G\") : Say r()", "True|9"},
        {"With Console : .Say \"a\" : Say .End : End With", "a|a"}});
}

TEST(VBScript, ClassesEndWithTheirLastReference)
{
    const QString box = "Class Box\n Private v\n Public Other, List(1)\n"
        " Private Sub Class_Initialize : v = 1 : End Sub\n Private Sub Class_Terminate : Say \"end\" & v : End Sub\n"
        " Public Default Property Get Value : Value = v : End Property\n Property Let Value(n) : v = n : End Property\n"
        " Property Set Link(o) : Set Other = o : End Property\n Function Self : Set Self = Me : End Function\nEnd Class\n";
    EXPECT_EQ(Output(box + "Set a = New Box : Set b = a.Self : b.Value = 2 : a.List(1) = 3 : Say a + b.List(1)\n"
                           "Set a = Nothing : Say TypeName(b) : Set b = Nothing : Say \"after\""), "5|Box|end2|after");
    EXPECT_EQ(Output(box + "With New Box : Set .Link = .Self : End With : Say \"circle\""), "circle|end1");
    EXPECT_EQ(Output(box + "Set a = New Box\nSay a.v"), "end1!438@12:1");
}

TEST(VBScript, ErrorsNameTheirPlaceAndAreResumedPerProcedure)
{
    ExpectOutputs({
        {"Sub S\n  x = 1 / 0\n  Say \"no\"\nEnd Sub\nOn Error Resume Next\nS\nSay Err.Number & Err.Description\nOn Error GoTo 0\nSay Err\nS", "11Division by zero|0!11@2:3"},
        {"Sub S : On Error Resume Next : Err.Raise vbObjectError + 1, \"me\", \"bad\" : End Sub\nS : Say Hex(Err) & Err.Source\nx = y(1)", "80040001me!13@3:1"},
        {"On Error Resume Next\nFor i = 1 To 1 / 0 : Say \"for\" : Next\nFor Each e In 1 : Say \"each\" : Next\n"
         "With 1 / 0 : Say \"with\" : End With\nSelect Case 1 : Case 1 / 0 : Say \"case\" : Case 1 : Say \"no\" : End Select",
         "for|each|with|case"},
        {"On Error Resume Next\nIf 1 / 0 Then Say \"then\"\nExecute \"If\" : Say Err.Number", "then|1023"},
        {"Set o = Nothing\no.Add 1", "!91@2:1"}, {"Option Explicit\nDim a\n b = 1", "!500@3:2"}, {"Say 1\nIf x Say", "!1017@2:6"}, {"x = \"a", "!1033@1:7"},
        {"Say(1, 2)", "!1044@1:10"}, {"Dim a, a", "!1041@1:8"}, {"Exit For", "!1039@1:6"}, {"Set o = 1", "!424@1:1"},
        {"Set o = CreateObject(\"WScript.Shell\")", "!429@1:1"}, {"WScript.Echo 1", "!424@1:1"}});
}

TEST(VBScript, DictionariesAndRegularExpressions)
{
    ExpectOutputs({
        {"Set d = CreateObject(\"Scripting.Dictionary\") : d.CompareMode = vbTextCompare : d.Add \"b\", 1 : d(\"A\") = 2 : d.Item(\"a\") = 3\n"
         "d.Key(\"B\") = \"c\" : x = d(1) : For Each k In d : Say k & d(k) : Next : d.Remove 1.0 : Say d.Count & d.Keys()(1)\nd.Add \"C\", 0", "c1|A3|1|2A!457@3:1"},
        {"Set r = New RegExp : r.Pattern = \"(\\w)(\\d)?\\u002C\" : r.Global = True\nFor Each m In r.Execute(\"a1,b,\") : Say m & m.FirstIndex & TypeName(m.SubMatches(1)) : Next\n"
         "Say r.Replace(\"a1,b,\", \"$2$1$$\") : r.Pattern = \"a$\" : Say r.Test(\"a\" & vbLf) : r.Pattern = \"(\"\nr.Test \"\"", "a1,0String|b,3Empty|1a$b$|False!5017@4:1"}});
}

TEST(VBScript, FilesAreReachedByAnySpellingOfTheirPath)
{
    const QString start = "Set f = CreateObject(\"Scripting.FileSystemObject\") : p = \"" + TestPath("Logs") + "\"\n";
    EXPECT_EQ(Output(start + "f.CreateFolder p : Set t = f.CreateTextFile(p & \"\\A.txt\") : t.WriteLine ChrW(8364) : t.Close\n"
                             "f.OpenTextFile(p & \"\\a.TXT\", 8).Write \"two\" : f.CopyFile p & \"\\a.txt\", p & \"\\b.txt\"\n"
                             "For Each e In f.GetFolder(p).Files : Say e.Name & e.Size : Next\n"
                             "Set t = f.OpenTextFile(p & \"\\b.txt\") : t.SkipLine : Say t.ReadLine & t.AtEndOfStream & t.Line\nt.ReadLine"),
              "A.txt6|b.txt6|twoTrue2!62@6:1");
    EXPECT_EQ(ReadTestFile(TestPath("Logs/A.txt")), "\x80\r\ntwo");
    EXPECT_EQ(Output(start + "On Error Resume Next : f.CreateTextFile p & \"\\a.txt\", False : Say Err : f.OpenTextFile p & \"\\no\\x\" : Say Err\n"
                             "f.DeleteFolder \"\" : Say Err : f.DeleteFile p & \"\\b*\" : Say f.GetFolder(p).Files.Count : f.DeleteFolder p : Say f.FolderExists(p)\n"
                             "Say f.GetParentFolderName(\"C:\\x\") & f.GetParentFolderName(\"C:\\x\\y\\\") & f.GetBaseName(\"a\\b.c.d\")"),
              "58|76|76|1|False|C:\\C:\\xb.c");
}
// clang-format on

TEST(VBScript, MessageAndInputBoxesAskTheUser)
{
    ScriptedPrompts user;
    user.answers = {REQ_NO};
    user.inputs = {"typed"};
    EXPECT_EQ(Output("Say MsgBox(\"Go?\", vbYesNoCancel + vbQuestion) & InputBox(\"Name\", , \"x\") & MsgBox(\"\", 1)"),
              "7typed2");
    EXPECT_EQ(user.shown.value(0), "Go?");
    Output("MsgBox \"Empty the tank?\", vbYesNo + vbDefaultButton2");
    EXPECT_TRUE(user.requests.last().options.style.Has(SecondButtonPreset));
}

TEST(VBScript, NoTextExhaustsTheStack)
{
    EXPECT_THAT(Output("Sub S : S : End Sub : S").toStdString(), testing::StartsWith("!28@"));
    EXPECT_THAT(Output("t = \"Execute t\" : Execute t").toStdString(), testing::StartsWith("!28@"));
    for (const char* piece : {"(", "-", "1+", "Not "})
        EXPECT_THAT(Output("x = " + QString(piece).repeated(20000) + '1').toStdString(), testing::StartsWith("!1001@"));
    EXPECT_THAT(Output("x = a" + QString(".b").repeated(50000)).toStdString(), testing::StartsWith("!"));
    EXPECT_EQ(
        Output("Class N : Public p : End Class\nFor i = 1 To 50000 : Set o = New N : o.p = a : a = Array(o) : Next\n"
               "o = 0 : a = 0 : Say 1"),
        "1");
}

TEST(VBScript, DamagedTextsEndInAnErrorAtWorst)
{
    const QStringList words =
        QString("Class C \n Public a(2) \n Function F ( x ) \n F = x & a ( 1 ) \n End Function \n End Class \n "
                "On Error Resume Next \n Set o = New C \n ReDim Preserve b ( 2 , 1 ) \n For Each e In b \n "
                "With o \n .a ( 1 ) = Mid ( .F ( b ( 1 , 1 ) ) , 1 ) + Null \n End With \n Erase b \n Next \n "
                "Select Case Eval ( \"Me\" ) \n Case Nothing , #1/1/100# - 1e9 \n End Select")
            .split(' ');
    std::mt19937 random(1);
    for (int run = 0; run < 2000; ++run) {
        QStringList damaged = words;
        damaged[random() % words.size()] = run % 3 ? words[random() % words.size()] : QString();
        Output(damaged.join(' '));
    }
}

TEST(VBScript, RunsOnSeveralThreadsAndCanBeStopped)
{
    vbs::Interpreter endless;
    std::jthread looping(
        [&] { EXPECT_FALSE(endless.Run("On Error Resume Next : SetLocale 1031 : Do : x = 1.5 & \"\" : Loop")); });
    EXPECT_EQ(Output("For i = 1 To 5000 : s = CStr(i / 2000) : Next : Say s"), "2.5");
    endless.Stop();
}
