#pragma once

#include "engine/ftp/ftp_connection.h"

struct FTPFileChoice {
    std::vector<FTPFileInfo> files = {}; ///< By their remote paths. None when cancelled.
    bool import = false;                 ///< Else they are only copied.
};

/// The window in which the user chooses among a server's files. GUI thread.
class FTPFileChooser {
public:
    virtual ~FTPFileChooser() = default;

    virtual FTPFileChoice Choose(const FTPFolder& /*tree*/) { return {}; }
};
