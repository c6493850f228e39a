#include "platform/process.h"

#include <QDir>

#include <gtest/gtest.h>

#include <pwd.h>
#include <unistd.h>

TEST(Process, FindsItsHomeFolderWithoutTheVariable)
{
    qunsetenv("HOME");
    platform::SetMissingHome();
    EXPECT_EQ(qgetenv("HOME"), getpwuid(geteuid())->pw_dir);
    qputenv("HOME", "/elsewhere");
    platform::SetMissingHome();
    EXPECT_EQ(QDir::homePath(), "/elsewhere");
}
