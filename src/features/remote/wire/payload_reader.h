#pragma once

#include "common/binary_io.h"
#include "common/numbers/number_scanner.h"
#include "engine/hooks/remote_messages.h"

#include <QStringList>

#include <stdexcept>

/// What a peer sent does not make sense. Whoever dispatches its frames catches this and refuses the frame.
class BadPayload : public std::runtime_error {
public:
    BadPayload() : std::runtime_error("A peer sent a faulty payload") {}
};

/// Throws `BadPayload` unless the condition holds.
void RequireOfPeer(bool condition);
/// A number from a peer that is to lie in 0 to `count` - 1.
int CheckedIndex(int index, qsizetype count);
/// Whether a number from a peer is one that the calendar can take.
bool IsPeerTime(double time);

/// A text as it travels: in the code page, with its closing zero.
QByteArray WireText(const QString& text);
/// The bytes that go with a message or a request.
QByteArray WirePayload(const RemotePayload& payload);
/// For a request that carries four bytes.
RemotePayload NumberPayload(std::int32_t number);
/// The bytes before the first zero.
QByteArrayView BeforeZero(QByteArrayView payload);

/// Takes a peer's payload apart, as binary fields or as lines. The bytes must outlive it. A field, number or count
/// that the payload does not hold throws `BadPayload`; a missing text is empty. Texts end at the first zero byte.
class PayloadReader {
public:
    explicit PayloadReader(QByteArrayView payload) : m_rest(payload) {}
    explicit PayloadReader(QByteArray&&) = delete;

    template <BinaryField T>
    T Get()
    {
        return LoadLe<T>(Bytes(sizeof(T)).data());
    }
    QByteArrayView Bytes(qsizetype count);
    QByteArrayView Rest() const { return m_rest; }
    bool AtTextEnd() const { return m_rest.isEmpty() || m_rest.front() == '\0'; }

    /// Up to the next separator, which is passed.
    QByteArrayView RawLine(char separator = '\n');
    QString Line(char separator = '\n');
    /// All that is left of the text.
    QString Text() { return Line('\0'); }
    /// The same, split. A closing separator begins no further line.
    QStringList Lines(char separator = '\n');

    /// A line that begins with all these numbers, separated by commas.
    template <ScannableNumber... T>
    void Numbers(T&... fields)
    {
        RequireOfPeer(ScanNumbers(RawLine(), fields...) == sizeof...(fields));
    }
    /// The number at the start of a line.
    int Int(char separator = '\n');
    double Double(char separator = '\n');
    /// The count of some things that follow, each of which takes a byte at least.
    int CheckedCount(int count) const { return CheckedIndex(count, m_rest.size() + 1); }

private:
    QByteArrayView m_rest;
};
