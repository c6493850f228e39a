#include "engine/devices/ports/gpib_library.h"

#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/log.h"
#include "common/painted_waits.h"
#include "common/prompts.h"
#include "common/time/clock.h"
#include "engine/devices/ports/texts.h"
#include "platform/clock.h"
#include "platform/process.h"
#include "platform/wait_turns.h"

#include <algorithm>
#include <utility>

using namespace std::chrono_literals;

namespace {

constexpr int ErrorOrTimeoutStatus = 0xC000;
constexpr int SettleMilliseconds = 1000;
constexpr auto PendingReadLimit = 5s;

/// Not called, but a library without them is not one that the drivers were made for.
constexpr const char* OtherRequiredEntries[] = {"DevClear", "FindLstn", "ReadStatusByte", "Receive", "Send",
                                                "SendIFC",  "WaitSRQ",  "ibrda",          "ibloc",   "ibgts"};

std::mutex loadMutex;
std::shared_ptr<GpibLibrary> loaded;

} // namespace

std::shared_ptr<GpibLibrary> GpibLibrary::Load()
{
    const PaintedWaits waits;
    std::unique_lock lock(loadMutex);
    if (loaded)
        return loaded;
    auto library = std::make_shared<GpibLibrary>();
    if (!library->m_library.Load(qEnvironmentVariable("ZELK_GPIB_LIBRARY", "libgpib.so.0"))) {
        lock.unlock();
        ShowMessage(text::PortMessageCaption,
                    LoadResourceText(text::CannotLoadGpibLibrary) + library->m_library.ErrorText());
        return nullptr;
    }
    if (!library->FindEntries()) {
        WriteTrace("The library lacks an entry point", "GPIB");
        return nullptr;
    }
    SleepMilliseconds(SettleMilliseconds);
    // The thread shares the library, so that its code stays loaded under a read that never returns.
    library->m_thread = std::jthread([library](const std::stop_token& stop) { library->ServeReads(stop); });
    return loaded = library;
}

void GpibLibrary::Shutdown()
{
    const std::scoped_lock loadLock(loadMutex);
    const auto library = std::exchange(loaded, nullptr);
    if (!library)
        return;
    Guarded("ShutdownPorts", [&] { library->ibsic(0); });
    library->m_thread.request_stop();
    std::unique_lock lock(library->m_mutex);
    const bool idle = library->m_changed.wait_for(lock, PendingReadLimit, [&] { return !library->m_reading; });
    lock.unlock();
    if (idle)
        library->m_thread.join();
    else
        library->m_thread.detach();
}

bool GpibLibrary::FindEntries()
{
    m_library.Resolve("ibfindA", ibfindA);
    m_library.Resolve("ibdev", ibdev);
    m_library.Resolve("ibrsp", ibrsp);
    m_library.Resolve("ibclr", ibclr);
    m_error = FindVariable("iberr");
    m_count = FindVariable("ibcnt");
    return FindVariable("ibsta") && m_error && m_count && m_library.Resolve("ibonl", ibonl) &&
           m_library.Resolve("ibsic", ibsic) && m_library.Resolve("ibrd", m_ibrd) &&
           m_library.Resolve("ibwrt", ibwrt) && m_library.Resolve("ibwait", ibwait) &&
           m_library.Resolve("ibeos", ibeos) && m_library.Resolve("ibeot", ibeot) &&
           m_library.Resolve("ibtrg", ibtrg) && m_library.Resolve("ibstop", ibstop) &&
           m_library.Resolve("ibtmo", ibtmo) && m_library.Resolve("ibsre", ibsre) &&
           std::ranges::all_of(OtherRequiredEntries, [&](auto name) { return m_library.FindEntry(name); });
}

/// Some libraries export their variables with the prefix "user_", others without.
const volatile int* GpibLibrary::FindVariable(const char* name) const
{
    const void* prefixed = m_library.FindEntry((QByteArray("user_") + name).constData());
    return static_cast<const volatile int*>(prefixed ? prefixed : m_library.FindEntry(name));
}

bool GpibLibrary::Succeeded(int status)
{
    return (status & ErrorOrTimeoutStatus) == 0;
}

std::size_t GpibLibrary::Read(int device, void* buffer, std::size_t size) const
{
    std::size_t length = 0;
    platform::TakeWaitTurnsDuring([&] {
        length = Guarded("XGpib::Read", [&]() -> std::size_t {
            if (!Succeeded(m_ibrd(device, buffer, static_cast<long>(size))))
                return 0;
            const int count = *m_count;
            return std::min(static_cast<std::size_t>(std::max(count, 0)), size);
        });
    });
    return length;
}

void GpibLibrary::ReadInBackground(std::shared_ptr<GpibRead> read)
{
    std::unique_lock lock(m_mutex);
    m_changed.wait_for(lock, PendingReadLimit, [this] { return !m_waiting && !m_reading; });
    WriteTrace("GPIBAsyncStart");
    m_waiting = std::move(read);
    m_changed.notify_all();
}

void GpibLibrary::ServeReads(const std::stop_token& stop)
{
    platform::SetThreadName("GpibRead");
    std::unique_lock lock(m_mutex);
    while (m_changed.wait(lock, stop, [this] { return m_waiting != nullptr; }) && !stop.stop_requested()) {
        const auto read = std::exchange(m_waiting, nullptr);
        m_reading = true;
        lock.unlock();
        CarryOut(*read);
        lock.lock();
        m_reading = false;
        m_changed.notify_all();
    }
}

/// What came before a time-out counts here: the drivers judge a message by its length.
void GpibLibrary::CarryOut(GpibRead& read) const
{
    WriteTrace("GPIBStart");
    const double start = platform::Clock().MonotonicSeconds();
    const int count = Guarded("GpibReadThread", [&]() -> int {
        m_ibrd(read.device, read.data.data(), read.data.size());
        return *m_count;
    });
    read.data.resize(count > 0 && count <= read.data.size() ? count : 0);
    WriteTrace(Format("%f", platform::Clock().MonotonicSeconds() - start), "GPIBEnd");
    read.finished = true;
}
