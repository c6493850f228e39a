// An arithmetic loop in VBScript against the same in python3, and the memory of many runs in both languages.

#include "features/scripting/jscript/jscript_engine.h"
#include "features/scripting/script_object.h"
#include "features/vbscript/interpreter.h"

#include <QCoreApplication>
#include <QProcess>

#include <malloc.h>

#include <cstdio>
#include <ctime>

namespace {

constexpr int Runs = 10000;
constexpr int WarmUpRuns = 200;

// Both in a function, where Python's variables are fastest, and both time the loop alone.
constexpr char BasicLoop[] = "Function Work(n)\n s = 0 : x = 0.5\n For i = 1 To n\n"
                             "  s = (s + i * 3) Mod 1000003\n  x = x * 0.999 + i / 7\n"
                             "  If s > 500000 Then s = s - 1\n Next\n Work = s\nEnd Function\nI1 = Work(5000000)";
constexpr char PythonLoop[] =
    "import time\ndef work(n):\n s = 0; x = 0.5\n for i in range(1, n + 1):\n"
    "  s = (s + i * 3) % 1000003\n  x = x * 0.999 + i / 7\n  if s > 500000: s = s - 1\n"
    " return s\nt = time.process_time(); s = work(5000000); print(time.process_time() - t, s)";

constexpr char BasicRun[] = "Class C : Public Other : End Class : Set o = New C : Set o.Other = o\n"
                            "Set d = CreateObject(\"Scripting.Dictionary\") : d.Add \"a\", o : I2 = I2 + d.Count";
constexpr char JScriptRun[] = "var d = new ActiveXObject('Scripting.Dictionary'); d.Add('a', {}); I2 = I2 + d.Count";

template <class Engine>
void Run(const vbs::Value& zelk, const char* text)
{
    Engine engine;
    engine.AddNamedItem("ZELK", zelk);
    if (const std::optional<vbs::Error> error = engine.Run(text))
        qFatal("%s", qPrintable(error->description));
}

double CpuSeconds()
{
    return static_cast<double>(std::clock()) / CLOCKS_PER_SEC;
}

template <class Engine>
void MeasureRuns(const char* language, const vbs::Value& zelk, const char* text)
{
    for (int run = 0; run < WarmUpRuns; ++run)
        Run<Engine>(zelk, text);
    const auto before = static_cast<double>(mallinfo2().uordblks);
    const double start = CpuSeconds();
    for (int run = 0; run < Runs; ++run)
        Run<Engine>(zelk, text);
    std::printf("%-8s %d runs: %.3f ms each, heap %+.0f bytes\n", language, Runs, 1000 * (CpuSeconds() - start) / Runs,
                static_cast<double>(mallinfo2().uordblks) - before);
}

} // namespace

int main(int argc, char** argv)
{
    const QCoreApplication application(argc, argv);
    const vbs::Value zelk = new ScriptObject;
    const double start = CpuSeconds();
    Run<vbs::Interpreter>(zelk, BasicLoop);
    const double own = CpuSeconds() - start;

    QProcess python;
    python.start("python3", {"-c", PythonLoop});
    python.waitForFinished(-1);
    const QList<QByteArray> answer = python.readAll().trimmed().split(' ');
    if (answer.value(1).toInt() != zelk.AsObject()->Invoke("i1", vbs::Access::Get, {}).Whole())
        qFatal("python3 gives another result");
    std::printf("loop: VBScript %.2f s, python3 %.2f s, ratio %.2f (target: at most 2)\n", own, answer[0].toDouble(),
                own / answer[0].toDouble());

    MeasureRuns<vbs::Interpreter>("VBScript", zelk, BasicRun);
    MeasureRuns<JScriptEngine>("JScript", zelk, JScriptRun);
}
