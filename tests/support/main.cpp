#include "common/system/thread_rules.h"
#include "support/test_folder.h"

#include <QCoreApplication>

#include <gmock/gmock.h>

int main(int argc, char** argv)
{
    testing::InitGoogleMock(&argc, argv);
    InstallTestFolders();
    qputenv(FatalThreadRulesVariable, "1");
    const QCoreApplication application(argc, argv);
    return RUN_ALL_TESTS();
}
