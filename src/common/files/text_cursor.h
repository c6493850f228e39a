#pragma once

#include <QByteArray>
#include <QByteArrayView>
#include <QString>

/// Moves through the code-page bytes of a settings file or a device reply, token by token and line by line.
/// It does not own the bytes and never passes their end; a zero byte ends them too. Cheap to copy.
class TextCursor {
public:
    TextCursor() = default;
    explicit TextCursor(QByteArrayView text);
    /// The bytes would be gone before the cursor is used.
    explicit TextCursor(QByteArray&&) = delete;

    bool AtEnd() const { return m_rest.isEmpty(); }
    /// 0 at the end.
    char Peek() const { return AtEnd() ? '\0' : m_rest.front(); }
    QByteArrayView Rest() const { return m_rest; }
    bool StartsWith(QByteArrayView text) const { return m_rest.startsWith(text); }
    void Advance(qsizetype count);

    /// The characters up to the line end, the character `stop` or the count `max` (0: no limit), without moving.
    /// A negative `stop` lets line ends through and stops only at the character -stop.
    QByteArray ScanToken(int stop = 0, int max = 0) const;
    /// ScanToken, then moves to the start of the next line.
    QByteArray TakeLine(int stop = 0, int max = 0);
    /// TakeLine, decoded from the code page.
    QString TakeText(int stop = 0, int max = 0);

    /// Moves past the next `wanted`. False when `stop` or the end comes first; the cursor then stands there.
    bool SkipToChar(char wanted, char stop);
    /// Moves past the next `wanted`, or to the end. True when more text follows.
    bool SkipPastChar(char wanted);
    bool SkipLine() { return SkipPastChar('\n'); }
    /// Skips up to the next blank, then the blanks.
    void SkipWord();
    /// Repeats SkipPastChar until the cursor stands on a digit or at the end.
    void SkipToDigit(char separator);

private:
    QByteArrayView m_rest;
};
