#pragma once

#include "common/files/text_cursor.h"
#include "common/flags.h"
#include "common/numbers/number_scanner.h"

#include <QStringList>

#include <optional>
#include <utility>

bool BeginsLine(QByteArrayView text, qsizetype position);
bool IsRestOfLineBlank(QByteArrayView rest);

/// Where a key line begins in the text, or -1. The key must stand alone on its line, so that a user's text that
/// mentions it is not taken for it; of a key without a colon only the beginning counts.
qsizetype FindKeyLine(QByteArrayView text, QByteArrayView key);

/// A place in the text of a project file. Whatever the text lacks, a field or whole lines, keeps its value.
class SectionReader {
public:
    explicit SectionReader(QByteArrayView text) : m_cursor(text) {}

    /// The place after the next line with this key.
    std::optional<SectionReader> Find(QByteArrayView key) const;

    /// One line of numbers separated by commas.
    template <class... T>
    void Fields(T&... fields)
    {
        NumberScanner scanner(Line());
        bool first = true;
        static_cast<void>((((std::exchange(first, false) || scanner.Skip(',')) && Scan(scanner, fields)) && ...));
    }

    /// The same for the line after a key. False when the key is missing.
    template <class... T>
    bool Section(QByteArrayView key, T&... fields) const
    {
        std::optional<SectionReader> section = Find(key);
        if (section)
            section->Fields(fields...);
        return section.has_value();
    }

    /// Takes a line, without its line end.
    QByteArrayView Line();
    /// The number that begins the line, or 0.
    int Number() { return LeadingInt(Line()); }
    /// A `maxLength` of -1 is no limit.
    void TextLine(QString& text, qsizetype maxLength = -1);
    QString TextLine();
    QStringList TextLines(int count);
    void SkipLines(int count);

    /// Calls `read(index)` for the records that a count announces, for as long as there is text.
    template <class Read>
    void Repeat(int count, Read read)
    {
        for (int index = 0; index < count && !AtEnd(); ++index)
            read(index);
    }

    /// Reads such records into a table of fixed size; those beyond it are read and dropped.
    template <class Table, class Read>
    void FillTable(int count, Table& table, Read read)
    {
        Repeat(count, [&](int index) {
            if (index < std::ssize(table)) {
                read(table[static_cast<std::size_t>(index)]);
            } else {
                typename Table::value_type surplus{};
                read(surplus);
            }
        });
    }

    bool AtEnd() const { return m_cursor.AtEnd(); }
    QByteArrayView Rest() const { return m_cursor.Rest(); }
    bool StartsWithNoCase(QByteArrayView text) const;
    TextCursor& Cursor() { return m_cursor; }

private:
    template <class T>
    static bool Scan(NumberScanner& scanner, T& field)
    {
        return scanner.Read(field);
    }
    template <class Enum>
    static bool Scan(NumberScanner& scanner, Flags<Enum>& flags)
    {
        typename Flags<Enum>::Word word = flags.Raw();
        const bool found = scanner.Read(word);
        flags = Flags<Enum>::FromRaw(word);
        return found;
    }

    TextCursor m_cursor;
};
