#pragma once

// The files in a recorder's memory and on its card. It waits for the open device. GUI thread.

#include "common/busy.h"
#include "drivers/dx/dx_models.h"
#include "drivers/kit/recorder/memory_files.h"

#include <QByteArrayList>

#include <optional>

class DXMemory {
public:
    explicit DXMemory(int index);

    /// Whether the recorder sends its files over the interface at hand. Tells the user when not.
    bool CheckOutput() const;
    /// The internal memory and the card, each with a folder for each kind of file. Nothing when the recorder fails,
    /// after a message if it says why.
    std::optional<std::vector<MemoryFolder>> List(BusyWindow& window);

    /// Copies one file.
    FileTransfer DXReceiveFile(const MemoryFile& file, const QString& localPath);

private:
    enum class InternalKind {
        Display,
        Event,
        TLog
    };

    /// The lines of a directory. Nothing for any other answer, which `m_refusal` holds.
    std::optional<QByteArrayList> ReadDirectory(const QByteArray& command);
    bool DXReceiveDir(const QByteArray& command, InternalKind kind, MemoryFolder& folder);
    std::optional<MemoryFolder> ListInternal();
    std::optional<MemoryFolder> ListCard();

    const int m_index;
    const DeviceType m_type;
    const bool m_large;
    BusyWindow* m_window = nullptr;
    int m_internalFiles = 0;
    int m_cardFiles = 0;
    QByteArray m_refusal;
    bool m_displayListed = false;
};
