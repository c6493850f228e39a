/* What a user's library for the universal command driver ("ALLDRV") may export. This header is plain C.
 *
 * Every function is optional and takes over or transforms one step. It gets a block of pointers, a block of numbers
 * and an error word that is 0 at the call; "a / b" is a word that holds a at the call and b afterwards. `device` is the
 * index of the device in the device manager. Results count only where they are described.
 *
 * The calls for one device never overlap, but they come from several threads. Those of a poll must not wait. */
#ifndef ZELK_USER_LIBRARY_H
#define ZELK_USER_LIBRARY_H

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

enum ZelkOpenResult {
    ZELK_OPENED = 1,   /* the library is the connection */
    ZELK_OPEN_PORT = 2 /* the program is to open the device's port; any other result is a failure */
};

/* Bytes of room behind a command, for a library that extends it in place. */
enum {
    ZELK_COMMAND_ROOM = 500
};
/* In the error word of DLLOutputCmd: send nothing yet, and call again with the next output, if there is one. */
enum {
    ZELK_COLLECT_OUTPUTS = 1
};

typedef int32_t ZelkUserFunction(void** pointers, int32_t* numbers, int32_t* error);
typedef float ZelkValueFunction(void** pointers, int32_t* numbers, int32_t* error);

/* The connection.
 *                                     pointers[0]        numbers */
ZelkUserFunction DLLOpen;           /* network address    device / ZelkOpenResult, interface type, address,
                                                          station address, device type, specifier */
ZelkUserFunction DLLClose;          /*                    device */
ZelkUserFunction DLLSendData;       /* bytes              device, count */
ZelkUserFunction DLLPrepareGetData; /* receive buffer     device, capacity */
ZelkUserFunction DLLGetData;        /* receive buffer     device / bytes it now holds or negative, capacity */
ZelkUserFunction DLLGetString;      /* line buffer        device / not 0 for success, capacity, milliseconds */

/* Commands. pointers[0] and numbers[0] are the bytes and their count, and may be replaced. The program copies the new
 * bytes at once; their memory stays the library's.
 *                                 further numbers */
ZelkUserFunction DLLPrepareCmd; /* the start command */
ZelkUserFunction DLLCleanupCmd; /* the stop command: device */
ZelkUserFunction DLLTestCmd;    /* the test command */
ZelkUserFunction DLLSendCmd;    /* lines with "Call DLL function", once for a measurement: device */
ZelkUserFunction DLLOutputCmd;  /* device, specifier, number of output commands */

/* Replies. pointers[0] and numbers[0] are the bytes and their count. */
ZelkValueFunction DLLEvaluate;   /* lines with "Call DLL function": P1, P2, device. Returns the value. */
ZelkUserFunction DLLReceive;     /* lines with "Call DLL function": device. Returns the reply's length; 0: not yet. */
ZelkUserFunction DLLTestReceive; /* after each byte of the test's answer. Returns not 0 when it is complete. */

#ifdef __cplusplus
}
#endif

#endif
