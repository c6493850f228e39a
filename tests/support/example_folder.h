#pragma once

#include "support/data_file_decoder.h"
#include "support/test_folder.h"

#include <QDeadlineTimer>
#include <QProcess>
#include <QThread>

#include <functional>

/// Polls until the condition holds; false after half a minute.
inline bool Eventually(const std::function<bool()>& condition)
{
    const QDeadlineTimer deadline(30000);
    while (!condition()) {
        if (deadline.hasExpired())
            return false;
        QThread::msleep(20);
    }
    return true;
}

/// A working folder made by make-example: one device of ten channels, and two math channels.
struct ExampleFolder {
    static constexpr int Channels = 10; ///< math channels are computed when read

    const QString folder = TestPath("example");
    const QString keyFile = folder + "/#zelk.ini";

    explicit ExampleFolder(const QString& interval)
    {
        QProcess::execute(ProgramFolderOfBuild() + "/make-example", {folder, "--interval", interval});
    }

    QString Path(const QString& name) const { return folder + '/' + name; }
    QByteArray Data() const { return ReadTestFile(Path("Demo.dat")); }
    DecodedFile Recorded() const { return DataFileDecoder({.channels = Channels}).Decode(Data()); }
};
