// zelkkeepalive PROGRAM SECONDS PROCESS BLOCK [ARGUMENT...]
// Waits for the process to end and, unless it wrote "S" into the shared block first, starts the program again after
// the interval. The block may also bring a new interval; 0 switches the restart off.

#include "app/service/keep_alive.h"
#include "platform/process.h"
#include "platform/shared_text_block.h"
#include "platform/stop_signal.h"

#include <QCoreApplication>

#include <thread>

int main(int argc, char** argv)
{
    enum Argument {
        Program = 1,
        Seconds,
        Process,
        Block,
        FirstOfProgram
    };
    const QCoreApplication application(argc, argv);
    const QStringList arguments = application.arguments();
    platform::SharedTextBlock block;
    if (arguments.size() < FirstOfProgram || !block.Create(arguments[Block]))
        return 1;

    block.Write(arguments[Seconds].toLatin1());
    while (platform::IsProcessAlive(arguments[Process].toInt()) && block.Read() != KeepAlive::StopMessage)
        std::this_thread::sleep_for(std::chrono::milliseconds(250));
    const int seconds = block.Read().toInt();
    block.Close();
    if (seconds < 1)
        return 0;
    std::this_thread::sleep_for(std::chrono::seconds(seconds));
    return platform::StartDetached(arguments[Program], arguments.mid(FirstOfProgram)) ? 0 : 1;
}
