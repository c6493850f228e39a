#pragma once

#include <QByteArray>
#include <QString>

#include <optional>

namespace platform {

/// A text in named shared memory. One process owns the block; others find it only while that process lives, so a
/// block left behind by a kill counts as absent. One thread at a time.
class SharedTextBlock {
public:
    static constexpr int Capacity = 100000;

    SharedTextBlock() = default;
    SharedTextBlock(const SharedTextBlock&) = delete;
    SharedTextBlock& operator=(const SharedTextBlock&) = delete;
    ~SharedTextBlock() { Close(); }

    /// Starts empty. False when a living process owns the name.
    bool Create(const QString& name);
    /// Makes an own block again that was deleted, as the system does when its user's last session ends.
    void Restore();
    bool Open(const QString& name);
    void Close();

    bool Write(const QByteArray& text) const;
    QByteArray Read() const;
    /// Whether its owner is this user's, and accepts connections at the port.
    bool IsOwnerListeningAt(int port) const;

private:
    int m_descriptor = -1;
    QByteArray m_ownedName;
};

} // namespace platform
