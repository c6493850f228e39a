/* What the library "irbgrab.so" offers, through which the program reaches InfraTec cameras. It lies in the program's
 * folder. This header is plain C.
 *
 * All functions are called by one thread, and may wait. A source is a camera that the library knows, by its place in
 * the list of their names. */
#ifndef ZELK_INFRATEC_LIBRARY_H
#define ZELK_INFRATEC_LIBRARY_H

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

enum {
    ZELK_INFRATEC_INTERFACE = 1 /* the version of this header */
};

typedef struct ZelkInfraTecFunctions {
    int32_t interfaceVersion;
    /* Returns the length of the names, which are in the Windows code page with a line feed between them. They are
     * filled in unless `names` is null; it then has room for that length. */
    int32_t (*getSources)(char* names, int32_t size);
    /* Below 0: a failure. */
    int32_t (*initSource)(int32_t source);
    int32_t (*closeSource)(int32_t source);
    /* Tells the size of the images and, unless `kelvin` is null, fills in the newest one, row by row from the top.
     * `size` is its room in bytes. Returns 1 for success. A source whose camera is lost for a while needs no new start:
     * this fails until the camera is back. */
    int32_t (*grab)(int32_t source, float* kelvin, int32_t size, int32_t* width, int32_t* height);
} ZelkInfraTecFunctions;

const ZelkInfraTecFunctions* ZelkInfraTecGetFunctions(void);

#ifdef __cplusplus
}
#endif

#endif
