#pragma once

/* The entries of DllDXPFileAccess.so. Each returns 0 for success. Plain C. Texts are in code page 1252 and end with a
   zero, unless they fill their field. Indexes count from 0. Times are the library's own; it takes them apart itself. */

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef uint32_t DxpHandle;
typedef int64_t DxpTime;

enum {
    DxpCorrupt = 12,
    DxpModel200 = 0x08000000
};

typedef struct {
    char serialNumber[20];
    int32_t measuredChannels;
    int32_t mathChannels;
    int32_t sampleCount;
    char fileHeader[64];
    uint32_t intervalSeconds;
    int32_t intervalEighths;
    int32_t alarmCount;
    int32_t messageCount;
} DxpBasicInfo;

typedef struct {
    int32_t year, month, day, hour, minute, second;
} DxpDateTime;

typedef struct {
    int32_t isLong; /* 1: 32-bit samples, else 16 */
    char designation[12];
    char tag[16];
    char unit[6];
    int32_t decimals;
    double spanLow;
    double spanHigh;
    int32_t colour; /* 0x00BBGGRR */
} DxpChannel;

/* A message or a batch comment. */
typedef struct {
    DxpTime time;
    char text[32];
} DxpNote;

typedef struct {
    char name[64];
    int32_t lotNumber;
    int32_t commentCount;
} DxpBatch;

typedef struct {
    int32_t status; /* 0: accepted, 1: not accepted, negative: not signed */
    char user[32];
    char comment[64];
    uint32_t time; /* a clock value */
} DxpSignature;

typedef struct {
    int32_t channel;
    int32_t levelBits;
    int32_t type; /* 0: no alarm */
    DxpTime start;
    int32_t startEighths;
    int32_t endFlag; /* negative: it has not ended */
    DxpTime end;
    int32_t endEighths;
} DxpAlarm;

int _DllDXPopenReadFile(const char* path, DxpHandle* file);
/* May return DxpCorrupt. */
int _DllDXPgetCrcStatus(DxpHandle file);
int _DllDXPgetCnctInfo(DxpHandle file, uint32_t* modelBits);
int _DllDXPgetBasicInfo(DxpHandle file, DxpBasicInfo* info);
int _DllDXPgetTimes(DxpHandle file, DxpTime* firstSample);
int _DllDXPtoDateTime(DxpTime time, DxpDateTime* fields);
int _DllDXPgetChDataInfo2(DxpHandle file, int32_t channel, DxpChannel* info);
int _DllDXPgetMessageInfo(DxpHandle file, int32_t index, DxpNote* message);
int _DllDXPgetBatchInfo(DxpHandle file, DxpBatch* batch);
int _DllDXPgetBatchComment(DxpHandle file, int32_t index, DxpNote* comment);
int _DllDXPgetSigninInf(DxpHandle file);
int _DllDXPgetSigninSts(DxpHandle file, int32_t* signatureCount);
int _DllDXPgetEachSigninInf(DxpHandle file, int32_t index);
int _DllDXPgetEachSigninSts(DxpHandle file, int32_t index, DxpSignature* signature);
/* Display data has two series for each channel. A 16-bit sample is the low half of `value`. */
int _DllDXPgetMeasData(DxpHandle file, int32_t series, int32_t sample, int32_t* value);
int _DllDXPgetAlarmInfo(DxpHandle file, int32_t index, DxpAlarm* alarm);
int _DllDXPcloseReadFile(DxpHandle file);

#ifdef __cplusplus
}
#endif
