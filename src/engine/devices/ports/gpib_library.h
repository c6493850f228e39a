#pragma once

#include "platform/library.h"

#include <QByteArray>

#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <thread>

/// One read that the read thread carries out. The data belong to the requester again once it is finished.
struct GpibRead {
    int device = 0;
    QByteArray data; ///< As long as may be read; afterwards as long as what came.
    std::atomic<bool> finished = false;
};

/// The entry points of the NI-488.2 compatible library, and the thread that reads in the background. For `XGpib` only.
class GpibLibrary {
public:
    /// The loaded library; loads it when needed. Null when it is absent, which the user is told, or incomplete.
    static std::shared_ptr<GpibLibrary> Load();
    /// Clears the bus and ends the read thread. The library is unloaded when the last port has let go of it.
    static void Shutdown();

    /// Whether the status that a call returned shows neither an error nor a time-out.
    static bool Succeeded(int status);

    /// Reads one message and returns its length; 0 on failure.
    std::size_t Read(int device, void* buffer, std::size_t size) const;
    /// Waits up to five seconds for the read before, which is dropped if it has not even begun by then.
    void ReadInBackground(std::shared_ptr<GpibRead> read);
    /// The error variable, in which a call that changes a setting leaves the value before.
    int PreviousSetting() const { return *m_error; }

    int (*ibonl)(int device, int online) = nullptr;
    int (*ibsic)(int board) = nullptr;
    int (*ibwrt)(int device, const void* data, long size) = nullptr;
    int (*ibwait)(int device, int mask) = nullptr;
    int (*ibeos)(int device, int mode) = nullptr;
    int (*ibeot)(int device, int sendEoi) = nullptr;
    int (*ibtrg)(int device) = nullptr;
    int (*ibstop)(int device) = nullptr;
    int (*ibtmo)(int device, int code) = nullptr;
    int (*ibsre)(int board, int remoteEnable) = nullptr;
    // A library may lack these.
    int (*ibfindA)(const char* name) = nullptr;
    int (*ibdev)(int board, int primary, int secondary, int timeoutCode, int sendEoi, int eosMode) = nullptr;
    int (*ibrsp)(int device, char* statusByte) = nullptr;
    int (*ibclr)(int device) = nullptr;

private:
    bool FindEntries();
    const volatile int* FindVariable(const char* name) const;
    void ServeReads(const std::stop_token& stop);
    void CarryOut(GpibRead& read) const;

    platform::Library m_library;
    int (*m_ibrd)(int device, void* buffer, long size) = nullptr;
    const volatile int* m_error = nullptr;
    const volatile int* m_count = nullptr;

    std::mutex m_mutex;
    std::condition_variable_any m_changed;
    std::shared_ptr<GpibRead> m_waiting;
    bool m_reading = false;
    std::jthread m_thread;
};
