#pragma once

// The set file of the maker's setup program: a head, the system's equipment and the lines of its setup. Any thread.

#include <QByteArrayList>

#include <optional>

struct DarwinSetFile {
    static constexpr int SystemBlockSize = 112;

    QByteArray systemBlock = QByteArray(SystemBlockSize, '\0');
    QByteArrayList lines; ///< The first, which begins with '!', describes the system and is not sent.

    QByteArray Write() const;
    /// Nothing for another kind of file, and for one that its writer has not completed.
    static std::optional<DarwinSetFile> Read(const QByteArray& file);

    /// Where the standard part of the setup begins; the base part lies before it.
    qsizetype StandardPart() const;
};

/// What a system tells about itself, in hexadecimal digits.
struct DarwinEquipment {
    QByteArray hardware; ///< The answer to "_H".
    QByteArray options;  ///< The answer to "_X".
    QByteArray details;  ///< The answer to "_TD".

    int ModelCode() const;
    bool HasMathChannels() const;
    QByteArray SystemBlock() const;
    /// The queries whose answers make up the setup.
    QByteArrayList SetupQueries() const;
};
