#pragma once

// How a read channel picks its messages and finds its value in them. Any thread.

#include "engine/devices/table/scan_record.h"

#include <QByteArrayList>
#include <QStringList>

#include <optional>

/// A channel's topic: '#' and '*' stand for any run of characters, '?' for one, and a level "+" for one level.
/// Case is ignored.
class TopicPattern {
public:
    explicit TopicPattern(QString topic);

    bool Matches(QStringView topic) const;

private:
    QStringList m_levels; ///< Those up to the last "+", which are matched one by one.
    std::optional<QString> m_rest;
};

/// A channel's item: key names joined by '/', in which "//" is a '/' of the name. "~sushi:" and the name of a quantity
/// may follow; the key's text is then a sensor record.
class PayloadItem {
public:
    explicit PayloadItem(const QString& item);

    /// Searches the payload as text, for one quoted key after the other, each among the members of the one before.
    /// Nothing when it has no value for the item.
    std::optional<DeviceScanValue> FindValue(QByteArrayView payload) const;

private:
    std::optional<DeviceScanValue> ReadQuoted(QByteArrayView text) const;

    QByteArrayList m_quotedKeys;
    std::optional<QByteArray> m_quantity;
    bool m_mayBeEscaped = false; ///< Other keys need no copy of the payload.
};
