#pragma once

#include "support/data_file_decoder.h"
#include "support/peers.h"
#include "support/test_folder.h"

#include <QProcess>
#include <QThread>

/// A working folder made by make-example: one device of ten channels, and two math channels.
struct ExampleFolder {
    static constexpr int Channels = 10; ///< math channels are computed when read

    const QString folder;
    const QString keyFile = folder + "/#zelk.ini";

    explicit ExampleFolder(const QString& interval, const QStringList& options = {}, const QString& name = "example")
        : folder(TestPath(name))
    {
        QProcess::execute(ProgramFolderOfBuild() + "/make-example",
                          QStringList{folder, "--interval", interval, "--port", "0"} + options);
    }

    QString Path(const QString& name) const { return folder + '/' + name; }
    QByteArray Data() const { return ReadTestFile(Path("Demo.dat")); }
    DecodedFile Recorded() const { return DataFileDecoder({.channels = Channels}).Decode(Data()); }
};
