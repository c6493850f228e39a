#pragma once

#include "drivers/modbus/modbus_settings.h"
#include "platform/library.h"

#include <atomic>
#include <thread>

/// Fills the gap after a lost connection from the device's own memory, through a library of the user's
/// (history_library.h). Without one it does nothing. Measurement thread.
class ModbusHistory {
public:
    ModbusHistory(int deviceIndex, const ModbusSettings& settings);

    void MarkDue()
    {
        m_due = m_read != nullptr;
        m_partialReads = 0;
    }
    void Cancel() { m_due = false; }
    bool IsPending() const { return m_due || m_thread.joinable(); }
    /// Starts a read that is due, or looks whether it has ended. True while the connection belongs to the library.
    bool IsReading();

private:
    enum class Outcome {
        Running,
        Complete,
        Partial
    };

    Outcome Read(int socket);
    Outcome Import(const QByteArray& result) const;

    int m_device;
    std::vector<std::int32_t> m_addresses;
    platform::Library m_library;
    std::int32_t (*m_read)(void**, std::int32_t*, std::int32_t*) = nullptr;
    bool m_due = false;
    int m_partialReads = 0;
    std::atomic<Outcome> m_outcome = Outcome::Complete;
    std::jthread m_thread;
};
