// A user library that is the whole connection, to an instrument that echoes.
#include "drivers/universal/user_library.h"

#include <string>

extern "C" {
int32_t openResult = ZELK_OPENED;
bool broken = false;
int opens = 0;
int closes = 0;
}

namespace {
std::string echo;
}

int32_t DLLOpen(void** pointers, int32_t* numbers, int32_t*)
{
    ++opens;
    numbers[0] = static_cast<const char*>(pointers[0]) == std::string("127.0.0.1") ? openResult : 0;
    return 0;
}

int32_t DLLClose(void**, int32_t*, int32_t*)
{
    return ++closes;
}

int32_t DLLSendData(void** pointers, int32_t* numbers, int32_t*)
{
    echo.assign(static_cast<const char*>(pointers[0]), broken ? 0 : numbers[1]);
    return 0;
}

int32_t DLLGetData(void** pointers, int32_t* numbers, int32_t*)
{
    numbers[0] = static_cast<int32_t>(echo.copy(static_cast<char*>(pointers[0]), numbers[1]));
    return 0;
}

int32_t DLLGetString(void** pointers, int32_t* numbers, int32_t* error)
{
    return DLLGetData(pointers, numbers, error);
}
