// Stands in for an NI-488.2 library with one board. Every address holds an instrument that sends back what it was
// sent, or what the responder of StandInServe answers to that. A test reads the calls with StandInTakeCalls and holds
// reads up with StandInHoldReads.

#include <algorithm>
#include <atomic>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <utility>

namespace {

constexpr int Complete = 0x100;
constexpr int TimedOut = 0xC000;
constexpr int EndAtCharacter = 0x400;
constexpr int DescriptorBase = 100;

struct Instrument {
    std::string output;
    int eosMode = 0;
};

std::mutex mutex;
std::map<int, Instrument> instruments;
std::string calls;
std::atomic<bool> readsHeld = false;
const std::function<std::string(const std::string&)>* responder = nullptr;

int Note(const char* name, int argument)
{
    const std::scoped_lock lock(mutex);
    calls += std::string(name) + '(' + std::to_string(argument) + ") ";
    return Complete;
}

} // namespace

extern "C" {

int user_ibsta = 0;
int user_iberr = 0;
int user_ibcnt = 0;

const char* StandInTakeCalls()
{
    static std::string taken;
    const std::scoped_lock lock(mutex);
    taken = std::exchange(calls, {});
    return taken.c_str();
}

void StandInHoldReads(bool hold)
{
    readsHeld = hold;
}

/// Null ends it.
void StandInServe(const std::function<std::string(const std::string&)>* answer)
{
    const std::scoped_lock lock(mutex);
    responder = answer;
}

int ibdev(int board, int primary, int, int, int, int eosMode)
{
    Note("ibdev", primary);
    if (board != 0)
        return -1;
    const std::scoped_lock lock(mutex);
    instruments[DescriptorBase + primary] = {"", eosMode};
    return DescriptorBase + primary;
}

int ibeos(int device, int mode)
{
    const std::scoped_lock lock(mutex);
    user_iberr = std::exchange(instruments[device].eosMode, mode);
    return Complete;
}

int ibwrt(int device, const void* data, long size)
{
    const std::scoped_lock lock(mutex);
    const std::string text(static_cast<const char*>(data), size);
    std::string& output = instruments[device].output;
    // A new command cancels an answer that was not fetched.
    output = responder ? (*responder)(text) : output + text;
    return Complete;
}

int ibrd(int device, void* buffer, long size)
{
    while (readsHeld)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    const std::scoped_lock lock(mutex);
    Instrument& instrument = instruments[device];
    std::size_t count = std::min<std::size_t>(size, instrument.output.size());
    const std::size_t end = instrument.output.find(static_cast<char>(instrument.eosMode));
    if ((instrument.eosMode & EndAtCharacter) && end < count)
        count = end + 1;
    user_ibcnt = static_cast<int>(instrument.output.copy(static_cast<char*>(buffer), count));
    instrument.output.erase(0, count);
    return user_ibsta = count > 0 ? Complete : TimedOut;
}

/// A responder gets it as the text of a trigger.
int ibtrg(int device)
{
    Note("ibtrg", device);
    const std::scoped_lock lock(mutex);
    if (responder)
        instruments[device].output = (*responder)("\033T\r\n");
    return Complete;
}

int ibrsp(int device, char* statusByte)
{
    *statusByte = static_cast<char>(device - DescriptorBase);
    return Complete;
}

#define NOTES_SECOND_ARGUMENT(name)                                                                                    \
    int name(int, int value)                                                                                           \
    {                                                                                                                  \
        return Note(#name, value);                                                                                     \
    }
#define NOTES_FIRST_ARGUMENT(name)                                                                                     \
    int name(int value)                                                                                                \
    {                                                                                                                  \
        return Note(#name, value);                                                                                     \
    }

NOTES_SECOND_ARGUMENT(ibonl)
NOTES_SECOND_ARGUMENT(ibeot)
NOTES_SECOND_ARGUMENT(ibtmo)
NOTES_SECOND_ARGUMENT(ibsre)
NOTES_SECOND_ARGUMENT(ibwait)
NOTES_FIRST_ARGUMENT(ibsic)
NOTES_FIRST_ARGUMENT(ibclr)
NOTES_FIRST_ARGUMENT(ibstop)
NOTES_FIRST_ARGUMENT(ibloc)
NOTES_FIRST_ARGUMENT(ibgts)
NOTES_FIRST_ARGUMENT(ibrda)
NOTES_FIRST_ARGUMENT(DevClear)
NOTES_FIRST_ARGUMENT(FindLstn)
NOTES_FIRST_ARGUMENT(ReadStatusByte)
NOTES_FIRST_ARGUMENT(Receive)
NOTES_FIRST_ARGUMENT(Send)
NOTES_FIRST_ARGUMENT(SendIFC)
NOTES_FIRST_ARGUMENT(WaitSRQ)

} // extern "C"
