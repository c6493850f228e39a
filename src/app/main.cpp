#include "app/core/application.h"
#include "app/crash/abrupt_exit.h"
#include "app/crash/crash_capture.h"
#include "platform/stop_signal.h"

#include <QApplication>

#include <algorithm>
#include <clocale>
#include <cstdio>
#include <span>

namespace {

bool AsksForService(std::span<char*> arguments)
{
    return std::ranges::any_of(arguments, [](const char* argument) { return qstricmp(argument, "-SERVICE") == 0; });
}

bool HasDisplay()
{
    return std::ranges::any_of(std::array{"DISPLAY", "WAYLAND_DISPLAY", "QT_QPA_PLATFORM"},
                               [](const char* variable) { return !qEnvironmentVariableIsEmpty(variable); });
}

/// The platform without a display remarks on every window that it cannot size or raise.
void DropPlatformRemarks(QtMsgType type, const QMessageLogContext& context, const QString& message)
{
    if (!message.startsWith("This plugin does not support"))
        std::fprintf(stderr, "%s\n", qPrintable(qFormatLogMessage(type, context, message)));
}

} // namespace

int main(int argc, char** argv)
{
    platform::CatchStopSignals();
    if (AsksForService({argv, static_cast<std::size_t>(argc)})) {
        qputenv("QT_QPA_PLATFORM", "offscreen");
        qInstallMessageHandler(DropPlatformRemarks);
    } else if (!HasDisplay()) {
        std::fputs("zelk: there is no display. Use -SERVICE to measure without one.\n", stderr);
        return EXIT_FAILURE;
    }
    QApplication application(argc, argv);
    std::setlocale(LC_NUMERIC, "C");
    QApplication::setQuitOnLastWindowClosed(false);
    QApplication::setDesktopFileName("zelk");
    if (const std::optional<int> status = ShowCrashMessageAndExit(QApplication::arguments()))
        return *status;

    CZelkApp program;
    const AbruptExitGuard guard;
    const int status = program.InitInstance(QApplication::arguments()) ? QApplication::exec() : EXIT_FAILURE;
    program.ExitInstance();
    return status;
}
