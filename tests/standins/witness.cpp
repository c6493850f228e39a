// A plug-in that changes nothing. It notes the first call of each of its entries, with the values that it gets.

#include "features/plugins/custom_library.h"

#include <cstdio>
#include <mutex>
#include <set>
#include <string>

namespace {

std::string logFile;

int32_t Note(const char* name, const intptr_t* values, int count)
{
    static std::mutex mutex;
    static std::set<std::string> known;
    const std::scoped_lock lock(mutex);
    if (!known.insert(name).second)
        return 0;
    std::string line = name;
    for (int index = 0; index < count; ++index)
        line += ' ' + std::to_string(values[index]);
    std::FILE* file = std::fopen(logFile.c_str(), "a");
    std::fprintf(file, "%s\n", line.c_str());
    std::fclose(file);
    return 0;
}

} // namespace

int32_t DLLStartupInfo(const char** texts, intptr_t*, uint32_t*)
{
    logFile = std::string(texts[0]) + "witness.txt";
    return 0;
}

#define NOTED(name, count)                                                                                             \
    int32_t name(const char**, intptr_t* values, uint32_t*)                                                            \
    {                                                                                                                  \
        return Note(#name, values, count);                                                                             \
    }

NOTED(AddEvent, 1)
NOTED(AutoFileCreated, 1)
NOTED(ChannelAlarm, 3)
NOTED(DAFCreated, 1)
NOTED(DLLAllowScan, 1)
NOTED(DLLCheckDataFile, 1)
NOTED(DLLDeviceInputData, 4)
NOTED(DLLDeviceOutputData, 6)
NOTED(DLLGetDataTime, 1)
NOTED(OnlineRecordName, 1)
NOTED(PC_ChannelAdded, 3)
NOTED(ProjectConfigurationChanged, 3)
NOTED(ProjectStarted, 7)
NOTED(ProjectStopped, 2)

int32_t DLLGetCursorButtonHandling(const char** texts, intptr_t* values, uint32_t*)
{
    Note("DLLGetCursorButtonHandling", values, 2);
    texts[0] = "Own";
    values[0] = 1;
    return 1;
}

NOTED(DLLCursorButton, 3)

int32_t PC_AddCustomButtons(const char** texts, intptr_t* values, uint32_t*, int32_t*)
{
    texts[0] = "Own";
    return values[1] == 1;
}

NOTED(PC_CustomFunction, 5)
