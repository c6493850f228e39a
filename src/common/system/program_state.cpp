#include "common/system/program_state.h"

#include "platform/process.h"

#include <atomic>

namespace {

std::atomic<bool> serviceMode = false;
std::atomic<ProgramMode> programMode = ProgramMode::Normal;
std::atomic<ProgramLanguage> programLanguage = ProgramLanguage::English;

} // namespace

bool IsServiceMode()
{
    return serviceMode;
}

void SetServiceMode(bool on)
{
    serviceMode = on;
}

ProgramMode GetProgramMode()
{
    return programMode;
}

bool IsNormalMode()
{
    return programMode == ProgramMode::Normal;
}

bool IsServiceClient()
{
    return programMode == ProgramMode::ServiceClient;
}

void SetProgramMode(ProgramMode mode)
{
    programMode = mode;
}

ProgramLanguage GetProgramLanguage()
{
    return programLanguage;
}

void SetProgramLanguage(ProgramLanguage language)
{
    programLanguage = language;
}

bool IsUserInterfaceThread()
{
    return platform::IsMainThread();
}
