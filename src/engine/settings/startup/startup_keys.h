#pragma once

#include "engine/settings/startup/startup_settings.h"

#include <QByteArray>

#include <optional>

// Reading the command line and the start-up key file. Nothing here acts on what it reads.

/// The start-up settings, and what the two sources say about values that live elsewhere.
struct StartupKeys {
    StartupSettings settings;
    int traceLevel = 0;
    bool noPing = false;
    bool gpibPause = false;
    bool serviceRun = false;
    bool offerConfigMode = false;

    // Present but empty means the program folder.
    std::optional<QString> workFolder;
    std::optional<QString> documentFolder;
    std::optional<QString> temporaryFolder;
};

void ReadCommandLine(const QStringList& arguments, StartupKeys& keys);

/// After the command line, whose switches some keys add to and others replace.
void ReadKeyFile(const QByteArray& content, StartupKeys& keys);

/// The other users of this computer whom the key file lets use the remote server.
QStringList ReadLocalUsers(const QByteArray& keyFile);
