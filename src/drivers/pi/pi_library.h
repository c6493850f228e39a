/* What the library "irimager.so" in the program's folder offers, through which the program reaches the imagers of the
 * PI family. This header is plain C.
 *
 * The functions of one camera are called by one thread; cameras have threads of their own. Functions with a result give
 * 0 for success unless said otherwise. Temperatures are in degrees Celsius. */
#ifndef ZELK_PI_LIBRARY_H
#define ZELK_PI_LIBRARY_H

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

enum {
    ZELK_PI_INTERFACE = 1, /* the version of this header */
    ZELK_PI_CAMERAS = 10
};

/* Results of `readFrame`. */
enum {
    ZELK_PI_FRAME = 1,
    ZELK_PI_NO_FRAME = 0,
    ZELK_PI_FAILURE = -1
};

typedef struct ZelkPICamera ZelkPICamera;

typedef struct ZelkPITemperatures {
    float chip;
    float housing;
    float flag;
} ZelkPITemperatures;

typedef struct ZelkPIFunctions {
    int32_t interfaceVersion;

    /* `serial` 0: any camera. Cameras that are open at the same time have different slots, from 0 to 9. `folder` holds
     * the calibration and format files, and ends with a slash. Null: there is no such camera. */
    ZelkPICamera* (*create)(uint32_t serial, int32_t slot, const char* folder);
    void (*destroy)(ZelkPICamera* camera);
    uint32_t (*getSerial)(ZelkPICamera* camera);

    /* Prepares the images and tells their size. */
    int32_t (*init)(ZelkPICamera* camera, int32_t* width, int32_t* height);
    /* Both from 0 to 1. An `ambient` of -999 leaves it to the library. */
    void (*setRadiation)(ZelkPICamera* camera, float emissivity, float transmissivity, float ambient);
    int32_t (*start)(ZelkPICamera* camera);
    void (*stop)(ZelkPICamera* camera);
    /* Waits for an image, but not longer than that. `values` has room for one, row by row from the top. A value is
     * 1000 plus ten for each degree. */
    int32_t (*readFrame)(ZelkPICamera* camera, uint16_t* values, int32_t milliseconds);
    void (*getTemperatures)(ZelkPICamera* camera, ZelkPITemperatures* temperatures);

    /* The camera adjusts itself by moving a flag before its sensor, from then on also by itself. */
    void (*forceFlag)(ZelkPICamera* camera, float milliseconds);
    /* Of the motor, from 0 to 100; below -1 for a camera without one. */
    float (*getFocus)(ZelkPICamera* camera);
    void (*setFocus)(ZelkPICamera* camera, float position);
} ZelkPIFunctions;

const ZelkPIFunctions* ZelkPIGetFunctions(void);

#ifdef __cplusplus
}
#endif

#endif
