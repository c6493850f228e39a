/* What the library "diascam.so" in the program's folder offers, through which the program reaches DIAS cameras. This
 * header is plain C.
 *
 * Everything is a parameter of a camera, whose number counts from 1, or of the library itself, which is camera 0. All
 * functions are called by one thread, and may wait for a moment. They return 0 for success. A camera that is lost for
 * a while stays open, and goes on by itself. */
#ifndef ZELK_DIAS_LIBRARY_H
#define ZELK_DIAS_LIBRARY_H

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

enum {
    ZELK_DIAS_INTERFACE = 1 /* the version of this header */
};

/* Numbers are int32_t unless said otherwise. */
enum ZelkDiasParameter {
    /* To read */
    ZELK_DIAS_VERSION = 100,      /* of the library */
    ZELK_DIAS_CAMERA_COUNT = 101, /* of the library: looks for cameras */
    ZELK_DIAS_FRAME = 150,        /* uint16_t counts, row by row from the top */
    ZELK_DIAS_NAME = 203,         /* text; contains "PYROLINE" or "PYROVIEW" */
    ZELK_DIAS_WIDTH = 205,
    ZELK_DIAS_HEIGHT = 206,
    ZELK_DIAS_CT = 250,    /* float */
    ZELK_DIAS_CT_OK = 251, /* uint32_t */
    ZELK_DIAS_ST = 252,    /* float */
    ZELK_DIAS_ST_OK = 253, /* uint32_t */
    ZELK_DIAS_FRAME_READY = 255,
    ZELK_DIAS_CALIBRATION_BASE = 300,  /* float: degrees of the table's first entry */
    ZELK_DIAS_CALIBRATION_STEP = 301,  /* float: from one entry to the next */
    ZELK_DIAS_RANGE_MIN = 305,         /* float */
    ZELK_DIAS_RANGE_MAX = 306,         /* float */
    ZELK_DIAS_CALIBRATION_TABLE = 307, /* 256 counts */

    /* To write */
    ZELK_DIAS_AVERAGING = 400,
    ZELK_DIAS_FRAMES = 401, /* that make up an image */
    ZELK_DIAS_RANGE = 402,  /* 1 to 4 */
    ZELK_DIAS_SINGLE_TRIGGER = 403,
    ZELK_DIAS_SEQUENCE_TRIGGER = 404,
    ZELK_DIAS_CALIBRATION_KIND = 405,
    ZELK_DIAS_AMBIENT_TEMPERATURE = 408, /* float */
    ZELK_DIAS_ON_FRAME = 409,            /* ZelkDiasOnFrame */
    ZELK_DIAS_OPTION = 412,              /* 0 */
    ZELK_DIAS_OPEN_FILE = 501,           /* text: a recording, which becomes the camera of that number */
    /* without a value */
    ZELK_DIAS_OPEN = 500,
    ZELK_DIAS_CLOSE = 502,
    ZELK_DIAS_START = 503,
    ZELK_DIAS_STOP = 504
};

/* Tells of every new image. Any thread. */
typedef void (*ZelkDiasOnFrame)(int32_t camera);

typedef struct ZelkDiasFunctions {
    int32_t interfaceVersion;
    int32_t (*writeParameter)(int32_t camera, int32_t parameter, int32_t size, const void* value); /* ordinal 17 */
    int32_t (*readParameter)(int32_t camera, int32_t parameter, int32_t size, void* value);        /* ordinal 18 */
} ZelkDiasFunctions;

const ZelkDiasFunctions* ZelkDiasGetFunctions(void);

#ifdef __cplusplus
}
#endif

#endif
