#include "common/files/write_test.h"

#include "common/files/files.h"

bool CanWriteTestFile(const QString& path)
{
    File file = OpenFileShared(path, OpenMode::Write);
    const bool written = file && file.Write("TEST\n") && file.Close();
    RemoveFile(path);
    return written;
}
