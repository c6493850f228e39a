#pragma once

#include "engine/settings/program/base_config_info.h"

#include <QByteArray>
#include <QString>

#include <optional>

// program2.cfg, which holds the settings and the program folders. An empty path means that file in the working folder.
// Any thread; calls are serialised.

struct BaseConfigLoadOptions {
    /// At start-up a missing file is written first. Otherwise the web server and the link to the central server
    /// follow their changed settings.
    bool firstLoad = false;
    /// What the installation asked for; it overrides the file.
    std::optional<OperationMode> installedMode = {};
};

/// Settings that the file lacks keep their values. A damaged file is reported and used. False when there is no file.
bool LoadBaseConfig(const QString& path = {}, const BaseConfigLoadOptions& options = {});

/// The previous file is kept with the extension "before". A failure is reported, and leaves both files as they were.
bool SaveBaseConfig(const QString& path = {});

/// Switches the trace and its categories as the settings say. Loading and saving do so too.
void ApplySystemLogging(const BaseConfigInfo& settings, int lowestLevel = 0);

/// The libraries of the settings as the text of their section, for a file of its own.
QByteArray FormatDllSection(const CustomDllSlots& dllSlots);
/// Takes the libraries of such a file into the settings. False, with nothing changed, for any other or a damaged file.
bool LoadDllSection(const QString& path);
