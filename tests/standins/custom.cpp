// A plug-in that knows nothing of the program but its header. It notes its calls in "calls.txt" in the working folder.

#include "features/plugins/custom_library.h"

#include <cmath>
#include <cstdio>
#include <cstring>
#include <stdexcept>
#include <string>

#include <unistd.h>

namespace {

std::string logFile;
bool vetoes = false;

void Note(const std::string& line)
{
    std::FILE* file = std::fopen(logFile.c_str(), "a");
    std::fprintf(file, "%s\n", line.c_str());
    std::fclose(file);
}

} // namespace

int32_t DLLStartupInfo(const char** texts, intptr_t*, uint32_t*)
{
    logFile = std::string(texts[0]) + "calls.txt";
    return 1;
}

void Cleanup()
{
    Note("Cleanup");
}

int32_t DLLModifyChannelRawData(const char** texts, intptr_t* values, uint32_t*)
{
    *reinterpret_cast<double*>(const_cast<char*>(texts[2])) = 100 * values[1] + values[2];
    return values[2] == 2;
}

int32_t ScanComplete(const char**, intptr_t*, const ZelkScanHeader*, ZelkValue* channels, uint32_t*)
{
    channels[0] = {0, std::nanf("")};
    return 1;
}

int32_t PrepareMeasurement(const char**, intptr_t*, uint32_t*)
{
    return !vetoes;
}

int32_t ProjectStarted(const char** texts, intptr_t* values, uint32_t*)
{
    Note("Started " + std::to_string(values[1]) + std::strrchr(texts[1], '.'));
    return 1;
}

int32_t ProjectStopped(const char**, intptr_t*, uint32_t*)
{
    Note("Stopped");
    return 1;
}

int32_t AppendExtrasMenu(const char**, intptr_t*, uint32_t*, ZelkList* items)
{
    items->items[items->count++] = "Veto starts";
    return 1;
}

int32_t ExtrasMenuItem(const char**, intptr_t*, uint32_t* requests, int32_t item)
{
    vetoes = item == 0;
    *requests = 0;
    return 1;
}

int32_t DLLScriptCommand(const char** texts, intptr_t* values, uint32_t* requests)
{
    if (std::strcmp(texts[1], "throw") == 0)
        throw std::runtime_error("asked to");
    if (std::strcmp(texts[1], "\u03A9") == 0) {
        texts[0] = texts[1];
        return 1;
    }
    texts[0] = "later";
    values[0] = 7;
    *requests = ZELK_CALL_TEMPLATE;
    return 1;
}

int32_t Template(const char** texts, intptr_t* values, uint32_t* requests)
{
    Note("Template " + std::to_string(values[0]));
    vetoes = false;
    texts[0] = "DEMO";
    values[0] = 0;
    *requests = ZELK_START_PROJECT;
    return 1;
}

/// Answers over the controller's own connection, whose number it gets.
int32_t DLLECS(const char** texts, intptr_t* values, uint32_t*)
{
    if (values[0] == 0)
        Note(texts[0] + 1);
    else
        write(int(values[0]), texts[0], std::strlen(texts[0]));
    return 1;
}

extern "C" double Mixed(double first, int32_t whole, const char* text, float single, double second)
{
    char line[100];
    std::snprintf(line, sizeof line, "Mixed %d %d %s %d %d", int(first * 10), whole, text, int(single * 10),
                  int(second * 10));
    Note(line);
    return 0;
}
