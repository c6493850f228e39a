/* What the library "flircontrol.so" in the program's folder offers, through which the program controls FLIR cameras
 * of the models A20, A40, A320 and SC640. This header is plain C.
 *
 * All functions for one camera are called by one thread, and may wait. Functions with a result give 0 for success.
 * Texts are in the Windows code page, paths as the system has them, and end with a zero. */
#ifndef ZELK_FLIR_LIBRARY_H
#define ZELK_FLIR_LIBRARY_H

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

enum {
    ZELK_FLIR_INTERFACE = 1 /* the version of this header */
};

/* Events. The others are only written to the trace. */
enum {
    ZELK_FLIR_INIT_COMPLETED = 13,
    ZELK_FLIR_RANGES_AVAILABLE = 16,
    ZELK_FLIR_RANGE_CHANGED = 17
};

/* Properties. Temperatures are in Kelvin unless said otherwise. */
enum {
    ZELK_FLIR_AMBIENT_TEMPERATURE = 1, /* degrees Celsius */
    ZELK_FLIR_DISTANCE = 2,            /* metres */
    ZELK_FLIR_EMISSIVITY = 3,
    ZELK_FLIR_RANGE_MIN = 8,
    ZELK_FLIR_RANGE_MAX = 9,
    ZELK_FLIR_VALUES_IN_UNIT = 10, /* not 0: the images are in the user's unit already */
    ZELK_FLIR_RANGE = 12,          /* counted from 0 */
    ZELK_FLIR_FOCUS = 14,          /* 0 to 2500 */
    ZELK_FLIR_FRAME_INTERVAL = 43,
    ZELK_FLIR_FILE = 53,        /* text: the file to be replayed */
    ZELK_FLIR_QUERY = 63,       /* text: a register's name */
    ZELK_FLIR_QUERY_REPLY = 64, /* text */
    ZELK_FLIR_WIDTH = 66,
    ZELK_FLIR_HEIGHT = 67,
    ZELK_FLIR_LIVE_WINDOW = 77, /* 2 for images that a window shows */
    ZELK_FLIR_REPLAY = 78,      /* 1 starts the file */
    ZELK_FLIR_SERIAL = 80       /* text */
};

enum {
    ZELK_FLIR_AUTO_FOCUS = 12
};

typedef struct ZelkFlirCamera ZelkFlirCamera;
/* Any thread. */
typedef void (*ZelkFlirOnEvent)(void* owner, int32_t event);

typedef struct ZelkFlirFunctions {
    int32_t interfaceVersion;
    ZelkFlirCamera* (*create)(ZelkFlirOnEvent onEvent, void* owner);
    void (*destroy)(ZelkFlirCamera* camera);
    /* `address`: IP address, serial number or path. Models: 5 A20 and A40, 10 SC640, 11 A320, 12 A325. Interfaces and
     * modes: 4 and 2 Ethernet, 3 and 3 FireWire, 2 and 0 file; the A320 and A325 always have interface 6. */
    int32_t (*connect)(ZelkFlirCamera* camera, int32_t model, int32_t interfaceCode, int32_t mode, const char* address);
    void (*disconnect)(ZelkFlirCamera* camera);
    int32_t (*readNumber)(ZelkFlirCamera* camera, int32_t property, double* value);
    int32_t (*writeNumber)(ZelkFlirCamera* camera, int32_t property, double value);
    int32_t (*readText)(ZelkFlirCamera* camera, int32_t property, char* text, int32_t size);
    int32_t (*writeText)(ZelkFlirCamera* camera, int32_t property, const char* text);
    /* Fills in the temperatures of the present image, row by row from the top, and returns how many it has. More than
     * `size`: nothing is filled in. 0: there is no image yet. */
    int32_t (*readImage)(ZelkFlirCamera* camera, float* temperatures, int32_t size);
    int32_t (*act)(ZelkFlirCamera* camera, int32_t action);
    const char* (*resultText)(int32_t result);
} ZelkFlirFunctions;

const ZelkFlirFunctions* ZelkFlirGetFunctions(void);

#ifdef __cplusplus
}
#endif

#endif
