#pragma once

#include <QByteArrayView>
#include <QString>

#include <optional>
#include <vector>

struct TestoReading {
    QString unit;
    int value = 0;
    int exponent = 0; ///< Of ten.

    double Value() const;
};

/// The reply in which an instrument lists its channels.
class TestoReply {
public:
    /// So many bytes tell how long the reply is.
    static constexpr int HeadSize = 10;

    /// `head` has `HeadSize` bytes. Nothing when it does not begin a reply.
    static std::optional<int> LengthOf(QByteArrayView head);
    /// Of a complete reply. Nothing when it is too short for the channels that it announces.
    static std::optional<std::vector<TestoReading>> Read(QByteArrayView reply);
};
