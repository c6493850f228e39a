// Both makers' watchdog libraries in one. The test chooses the card that is present and reads the calls back.
#include <cstdint>
#include <string>

namespace {
std::string calls;
int Note(const std::string& call)
{
    calls += call + ' ';
    return 0;
}
} // namespace

extern "C" {
std::uint32_t quancomType = 0;
std::uint8_t addidataKind = 0;

const char* Calls()
{
    return calls.c_str();
}

void* QAPIExtOpenCard(std::uint32_t type, std::uint32_t)
{
    return type == quancomType ? &calls : nullptr;
}
void QAPIWatchdogEnable()
{
    Note("enable");
}
void QAPIWatchdogDisable()
{
    Note("disable");
}
void QAPIWatchdogRetrigger()
{
    Note("feed");
}
void QAPIExtCloseCard(void*)
{
    Note("close");
}

int Ordinal10(int, void**)
{
    return Note("10");
}
int Ordinal11(void*)
{
    return Note("11");
}
int Ordinal300(void*, std::uint8_t* count, std::uint8_t* kind)
{
    *count = 2;
    *kind = addidataKind;
    return 0;
}
int Ordinal302(void*, int, int timeBase, int)
{
    return Note("302:" + std::to_string(timeBase));
}
int Ordinal304(void*, int)
{
    return Note("304");
}
int Ordinal306(void*, int)
{
    return Note("306");
}
int Ordinal308(void*, int)
{
    return Note("308");
}
int Ordinal310(void*, int, std::uint8_t*, std::uint8_t*, std::uint8_t*)
{
    return Note("310");
}
int Ordinal318(void*, int, int)
{
    return Note("318");
}
int Ordinal319(void*, int)
{
    return Note("319");
}
int Ordinal321(void*, int, int)
{
    return Note("321");
}
}
