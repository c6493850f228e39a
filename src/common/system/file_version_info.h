#pragma once

#include <QString>

#include <array>
#include <optional>

/// The version of the program or of a shared library.
struct FileVersionInfo {
    std::array<int, 4> numbers = {};

    /// The running program has the version of its build; a library has the one that ends the name of its real file
    /// (libname.so.1.2.3). Nothing for a missing file or one without a version.
    static std::optional<FileVersionInfo> OfFile(const QString& path);
    static FileVersionInfo OfProgram();

    /// "9.0.0.0"
    QString ToText() const;
};
