/* What a library "MODBUS-<device number>.so" in the program's folder exports, so that gaps can be filled from the
 * device's own memory. This header is plain C. */
#ifndef ZELK_MODBUS_HISTORY_LIBRARY_H
#define ZELK_MODBUS_HISTORY_LIBRARY_H

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

enum ZelkHistoryPointer {
    ZELK_HISTORY_RESULT,    /* the buffer to fill */
    ZELK_HISTORY_ADDRESSES, /* int32_t[]: the references of the read list, such as 40001 */
    ZELK_HISTORY_LOG_PATH,  /* char[]: a log file to write, or empty */
    ZELK_HISTORY_POINTERS
};

enum ZelkHistoryNumber {
    ZELK_HISTORY_BUFFER_SIZE,
    ZELK_HISTORY_SOCKET,  /* the descriptor of the open connection, which does not block */
    ZELK_HISTORY_TIMEOUT, /* seconds, as the bits of a float */
    ZELK_HISTORY_ADDRESS_COUNT,
    ZELK_HISTORY_NUMBERS
};

/* Where the fields of the result lie in the buffer. */
enum ZelkHistoryOffset {
    ZELK_HISTORY_CHANNEL_COUNT = 4,  /* int32_t, at most 1000 */
    ZELK_HISTORY_TIME = 8,           /* double */
    ZELK_HISTORY_CHANNELS = 16,      /* uint16_t[] */
    ZELK_HISTORY_DELIVERED = 2016,   /* int32_t: records */
    ZELK_HISTORY_DUE = 2020,         /* int32_t: records; more than delivered asks for another call */
    ZELK_HISTORY_DATA_LENGTH = 2024, /* int32_t: bytes */
    ZELK_HISTORY_ABORTED = 2028,     /* int32_t */
    ZELK_HISTORY_DATA = 2132         /* blocks of a data file, whose times are local seconds since 1970 plus 18000 */
};

/* Called on a thread of its own, while nobody else uses the connection. */
int32_t DLLReadHistory(void** pointers, int32_t* numbers, int32_t* reserved);

#ifdef __cplusplus
}
#endif

#endif
