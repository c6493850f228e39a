#pragma once

/* What the libraries for the files of the DX Advanced and the FX1000 recorders have in common. Plain C.
   Texts are in code page 1252 and end with a zero, unless they fill their field. Indexes count from 0. */

#include <stdint.h>

typedef uint32_t RecorderFileHandle;

typedef struct {
    uint32_t seconds;
    int32_t milliseconds;
} RecorderFileTime;

typedef struct {
    char serialNumber[20];
    RecorderFileTime first;
    RecorderFileTime last;
    uint32_t kindBits; /* DX Advanced: the model in bits 24 to 27. FX1000: bit 0 single values, bit 1 pairs. */
} RecorderFileConnection;

typedef struct {
    int32_t followsSummerTime;
    char fileHeader[264];
} RecorderFileCommon;

typedef struct {
    int32_t intervalMilliseconds;
    int32_t sampleCount;
    int32_t channelCount;
    int32_t alarmCount;
} RecorderFileSamples;

typedef struct {
    int32_t dataType; /* 0: 16 bits, 1: 32 bits */
    char designation[200];
    char tag[36];
    char unit[8];
    int32_t decimals;
    double spanLow;
    double spanHigh;
    int32_t colour;    /* 0x00BBGGRR */
    int32_t inputType; /* FX1000 only: 4 and 5 give a thousand times the exponent */
    int32_t lowDecade;
    int32_t highDecade;
} RecorderFileChannel;

typedef struct {
    int32_t isBatch; /* FX1000 only */
    char startUser[24];
    char stopUser[24];
} RecorderFileBatch;

typedef struct {
    char name[200];
    int32_t lotNumber;
} RecorderFileBatchName;

typedef struct {
    char title[200];
    char text[200];
} RecorderFileDescription;

typedef struct {
    uint32_t seconds;
    char user[24];
    char text[52];
} RecorderFileComment;

typedef struct {
    char name[200];
    int32_t memberCount; /* DX Advanced only */
    int32_t isShown;
} RecorderFileGroup;

typedef struct {
    int32_t channel;
    RecorderFileTime time;
    int32_t levelBits;
    int32_t type;
    int32_t change; /* 1: comes, 2: goes */
} RecorderFileAlarm;

typedef struct {
    char user[24];
    char text[32];
    RecorderFileTime time;
} RecorderFileMessage;
