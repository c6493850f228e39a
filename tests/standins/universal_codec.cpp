// A user library that leaves the connection to the port and speaks a protocol of its own: commands go out in
// brackets, and a reply is a count and that many bytes.
#include "drivers/universal/user_library.h"

#include <string>

namespace {

int32_t Bracket(void** pointers, int32_t* numbers, const std::string& mark)
{
    static std::string command;
    command = mark + "<" + std::string(static_cast<const char*>(pointers[0]), numbers[0]) + ">";
    pointers[0] = command.data();
    numbers[0] = static_cast<int32_t>(command.size());
    return 0;
}

} // namespace

int32_t DLLPrepareCmd(void** pointers, int32_t* numbers, int32_t*)
{
    return Bracket(pointers, numbers, "P");
}

int32_t DLLCleanupCmd(void** pointers, int32_t* numbers, int32_t*)
{
    return Bracket(pointers, numbers, "C");
}

int32_t DLLTestCmd(void** pointers, int32_t* numbers, int32_t*)
{
    return Bracket(pointers, numbers, "T");
}

int32_t DLLSendCmd(void** pointers, int32_t* numbers, int32_t*)
{
    return Bracket(pointers, numbers, "S");
}

/// Collects all outputs into one command, which is longer than the room that it is given.
int32_t DLLOutputCmd(void** pointers, int32_t* numbers, int32_t* error)
{
    static std::string collected;
    collected.append(static_cast<const char*>(pointers[0]), numbers[0]);
    *error = ZELK_COLLECT_OUTPUTS;
    pointers[0] = collected.data();
    numbers[0] = static_cast<int32_t>(collected.size());
    return Bracket(pointers, numbers, std::string(2 * ZELK_COMMAND_ROOM, 'O'));
}

int32_t DLLReceive(void** pointers, int32_t*, int32_t*)
{
    return 1 + *static_cast<const uint8_t*>(pointers[0]);
}

int32_t DLLTestReceive(void** pointers, int32_t* numbers, int32_t* error)
{
    return numbers[0] == DLLReceive(pointers, numbers, error);
}

/// The byte at P1 divided by P2.
float DLLEvaluate(void** pointers, int32_t* numbers, int32_t*)
{
    return static_cast<float>(static_cast<const uint8_t*>(pointers[0])[numbers[1]]) / static_cast<float>(numbers[2]);
}
