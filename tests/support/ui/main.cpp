#include "common/system/thread_rules.h"
#include "support/test_folder.h"
#include "toolkit/paint/shared_fonts.h"
#include "toolkit/style/toolkit_context.h"

#include <QApplication>

#include <gmock/gmock.h>

int main(int argc, char** argv)
{
    // After a crash of a test, which would otherwise run all of them.
    if (argc > 1 && QByteArrayView(argv[1]).startsWith("--crash-"))
        return EXIT_FAILURE;
    testing::InitGoogleMock(&argc, argv);
    // The font cache stays the user's, or every test would build it anew.
    if (!qEnvironmentVariableIsSet("XDG_CACHE_HOME"))
        qputenv("XDG_CACHE_HOME", qgetenv("HOME") + "/.cache");
    InstallTestFolders();
    qputenv(FatalThreadRulesVariable, "1");
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QApplication application(argc, argv);
    ApplyStartUpLook(true);
    InstallToolkitStyle();
    return RUN_ALL_TESTS();
}
