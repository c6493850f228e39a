#pragma once

// What the importers of text files share. Any one thread.

#include "common/files/files.h"
#include "common/numbers/number_reader.h"
#include "engine/project/model/channels/channel_value.h"

#include <optional>

/// Reads a file of any size line by line. One in UTF-16 comes in Latin-1.
class TextLines {
public:
    explicit TextLines(const QString& path, char endOfLine = '\n');

    /// Without its end, and good until the next call. Nothing at the end of the file and after a failure.
    std::optional<QByteArrayView> Next();
    /// The file could not be opened or read, or has a line that is too long to be one.
    bool HasFailed() const { return m_failed; }
    /// False when the file ended within the line that `Next` gave last.
    bool WasLineEnded() const { return m_lineEnded; }

    std::int64_t Size() const { return m_file.Size(); }
    /// Of the next line.
    std::int64_t Position() const { return m_position; }
    void Seek(std::int64_t position);

private:
    bool ReadMore();

    void RecogniseEncoding();

    File m_file;
    char m_endOfLine;
    bool m_failed;
    bool m_lineEnded = false;
    QByteArray m_buffer;
    qsizetype m_taken = 0;
    std::int64_t m_position = 0;
    int m_characterSize = 1;
    bool m_isBigEndian = false;
};

/// Takes the text up to the next semicolon off `rest`, and that too.
QByteArrayView TakeTextField(QByteArrayView& rest);

/// The number in the field. An error when it is none, or a float cannot hold it. Instruments part no thousands, so for
/// their files the decimal character need not be known.
ScanChannelInfo ParseImportValue(QByteArrayView field, DecimalCharacter known = DecimalCharacter::Unknown);

/// Day, month and so on as integers with any one character between them. Returns how many the text had.
int ScanSeparatedIntegers(QByteArrayView text, std::initializer_list<int*> fields);
