#pragma once

// Numbers as instruments, other programs and people write them: the one reader for texts that this program did not
// write. It reads what a person reads, and nothing where he would be in doubt. Any thread; nothing allocates for a
// number that ends its text. The text is in ASCII, Latin-1 or UTF-8.

#include <QByteArrayView>

#include <cstdint>
#include <optional>

/// What is known of the character before the decimals. It counts where both could be meant; a number that makes sense
/// only with the other one is read all the same.
enum class DecimalCharacter : std::uint8_t {
    Unknown, ///< A single point or comma is it, and a comma may also part the values of a list.
    Point,
    Comma,
};

struct TextNumber {
    double value = 0;
    qsizetype end = 0; ///< Behind it. A unit, a mark or the next value may follow.
    /// The decimal character, where the number's form alone shows it: in "21.5" and "1.234,5", but not in "1.234".
    DecimalCharacter shown = DecimalCharacter::Unknown;
};

/// The number that begins at `start`; white space and a sign may stand before its digits. Nothing when there is none,
/// as in "OVER", "<0.05", a date, a time or an IP address, and when a digit is damaged.
std::optional<TextNumber> ReadNumber(QByteArrayView text, qsizetype start, DecimalCharacter known);

/// The number in a cell of a table, which may have quotes around it and a unit or a mark behind it. Nothing when the
/// cell holds more numbers than one.
std::optional<TextNumber> ReadCellNumber(QByteArrayView cell, DecimalCharacter known);

/// The number in the `length` characters from `start`, in a text without known decimal character. Decimals may be cut
/// off; nothing when it is another number without the rest.
std::optional<double> ReadNumberWithin(QByteArrayView text, qsizetype start, qsizetype length);

/// Whether a person sees the start of a number there, as opposed to a word such as "OVER", though it may be damaged.
bool BeginsLikeNumber(QByteArrayView text);
