#pragma once

/* The entries of DLLMXFILEACCESS.so. Each returns 0 for success. Plain C. Texts are in code page 1252 and end with a
   zero, unless they fill their field. Indexes count from 0. */

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/* One open file. */
typedef struct CDllMxFileAccess CDllMxFileAccess;

enum {
    MxModelMW100 = 6
};

/* A sample is a status word, then a 16-bit or a 32-bit value; little-endian, without padding. */
enum {
    MxShortSamples = 2,
    MxLongSamples = 4
};

typedef struct {
    uint64_t name; /* nine characters of seven bits, the first in the highest */
    int32_t fifoCount;
} MXFileUnitHeaderR0100;

typedef struct {
    int32_t intervalFactors[2]; /* their product is in milliseconds */
    uint64_t firstSample;
    uint64_t lastSample;
    uint32_t startSeconds; /* UTC */
    int32_t startMilliseconds;
    int32_t channelCount;
} MXFileFifoHeaderR0102;

typedef struct {
    uint8_t sampleType;
    int32_t code;
    char tag[16];
    char comment[32];
    char unit[12];
    int32_t fifo;
    int32_t indexInFifo;
    int32_t decimals;
    double spanLow;
    double spanHigh;
} MXFileChannelR0102;

int openReadFileInfo(const char* path, CDllMxFileAccess** file);
int GetMxFileUnitDataHeader(CDllMxFileAccess* file, MXFileUnitHeaderR0100* unit);
int GetMxFileHeader(CDllMxFileAccess* file, int32_t* model, int32_t* channelCount);
int GetMxFileFifoHeader(CDllMxFileAccess* file, int32_t fifo, MXFileFifoHeaderR0102* header);
int GetMXFileMaxFifoDataNum(CDllMxFileAccess* file);
int GetMxFileChannelInfo(CDllMxFileAccess* file, int32_t channel, MXFileChannelR0102* info);
int GetMxFileFifoDataByIndex(CDllMxFileAccess* file, int32_t fifo, int32_t indexInFifo, void* samples, int32_t count,
                             int32_t sampleSize, int64_t first);
/* Frees the object, too. */
int closeMxFile(CDllMxFileAccess* file);

#ifdef __cplusplus
}
#endif
