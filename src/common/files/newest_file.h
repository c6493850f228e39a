#pragma once

#include <QString>

#include <optional>

enum class NewestFileChoice {
    Automatic,
    ByUser, ///< from a list, newest first
};

/// Of the files of a series, whose names begin with year and month ("2024_11"): the name of the newest, without folder
/// and extension. Empty when no file matches; nothing when the user cancels.
std::optional<QString> FindNewestFileByName(const QString& folder, const QString& pattern,
                                            NewestFileChoice choice = NewestFileChoice::Automatic);
