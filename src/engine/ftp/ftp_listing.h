#pragma once

// The folder listings of FTP servers. Any thread.

#include "common/time/time_value.h"

#include <QByteArrayView>
#include <QString>

#include <cstdint>
#include <vector>

struct FTPFileInfo {
    QString name;
    std::uint64_t size = 0;
    TimeValue lastWriteTime = 0; ///< As the server gives it, in whatever zone; 0 when unknown.
    bool isFolder = false;
};

/// Reads the lines of MLSD and of Unix and DOS listings. It leaves out links, and names that would lead out of a local
/// folder or into a command.
std::vector<FTPFileInfo> ParseFtpListing(QByteArrayView listing);
