#pragma once

#include <QStringList>

/// How a cell of a setup editor looks, and what can be done with it.
struct SetupCell {
    enum class Kind {
        Text,
        Choice,
        Check,
        Selection, ///< Chosen in a window of its own.
    };

    Kind kind = Kind::Text;
    QString text; ///< "1" or "0" for a check box.
    QStringList choices = {};
    bool editable = false;
    int maxLength = 0;
    bool hasButton = false; ///< Beside what it is by its kind.

    /// The length limits what can be typed.
    static SetupCell MakeText(const QString& text, bool editable, int maxLength = 0)
    {
        return {Kind::Text, text, {}, editable, editable ? maxLength : 0};
    }
    static SetupCell MakeChoice(const QString& text, const QStringList& choices)
    {
        return {Kind::Choice, text, choices, true};
    }
    static SetupCell MakeCheck(bool on, bool editable) { return {Kind::Check, on ? "1" : "0", {}, editable}; }

    bool operator==(const SetupCell&) const = default;
};
