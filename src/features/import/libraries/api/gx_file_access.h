#pragma once

/* The entries of DllGXFileAccess.so. Each returns 0 for success. Plain C. Texts are UTF-16 and end with a zero, unless
   they fill their field. Indexes count from 0. Times are UTC. */

#include <stdint.h>
#include <uchar.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef uint32_t GxHandle;

enum {
    GxNoData = 0,
    GxMinMaxData = 1
};

enum {
    GxBoolSamples = 1,
    GxShortSamples = 2,
    GxLongSamples = 3,
    GxFloatSamples = 4
};

/* Any other status is an error. */
enum {
    GxValid = 0,
    GxOverflow = 1,
    GxUnderflow = 2,
    GxSkipped = 3,
    GxNotMeasured = 10
};

typedef struct {
    int64_t seconds;
    int32_t milliseconds;
} GxTime;

typedef struct {
    int32_t serialNumber;
    int32_t dataKind;
    char16_t serialText[32];
    GxTime first;
    GxTime last;
} GxConnection;

typedef struct {
    char16_t name[64];
    int32_t lotNumber;
} GxBatch;

typedef struct {
    char16_t model[16];
    char16_t fileHeader[128];
    int32_t sampleCount;
    int32_t intervalMilliseconds;
    int32_t followsSummerTime;
    int32_t minutesWestOfUtc;
} GxCommon;

typedef struct {
    int32_t sampleType;
    int32_t decimals;
    double spanLow;
    double spanHigh;
    int32_t lowDecade;
    int32_t highDecade;
    int32_t colour; /* 0x00BBGGRR */
    char16_t designation[32];
    char16_t tag[64];
    char16_t comment[64];
    char16_t unit[16];
} GxChannel;

typedef struct {
    char16_t title[64];
    char16_t text[128];
} GxBatchText;

/* A message or a batch comment. */
typedef struct {
    GxTime time;
    char16_t user[32];
    char16_t text[128];
} GxNote;

typedef struct {
    int32_t isUsed;
    int32_t isShown;
    int32_t memberCount;
    char16_t name[64];
} GxGroup;

typedef struct {
    int64_t seconds;
    int32_t event;
    char16_t user[32];
    int32_t detailCount;
} GxLogEntry;

typedef struct {
    char16_t text[256];
} GxLogDetail;

typedef struct {
    int32_t channel;
    int32_t change; /* 0: comes, 1: goes */
    int32_t levelBits;
    int32_t type;
    GxTime time;
} GxAlarm;

int DllGXFAOpenFile(const char16_t* path, GxHandle* file);
int DllGXFAGetConnectInfo(GxHandle file, GxConnection* connection);
int DllGXFAGetChannelNumInfo(GxHandle file, int32_t* inputs, int32_t* math, int32_t* communication);
int DllGXFAGetGroupNum(GxHandle file, int32_t* count);
int DllGXFAGetBatchInfo(GxHandle file, GxBatch* batch);
int DllGXFAGetCommonInfo(GxHandle file, GxCommon* common);
int DllGXFAGetMessageNum(GxHandle file, int32_t* count);
int DllGXFAGetAlarmNum(GxHandle file, int32_t* count);
int DllGXFAGetBatchTextNum(GxHandle file, int32_t* count);
int DllGXFAGetBatchCommentNum(GxHandle file, int32_t* count);
int DllGXFAGetLogNum(GxHandle file, int32_t* count);
int DllGXFAGetChannelInfo(GxHandle file, int32_t channel, GxChannel* info);
/* Min/max data gives two numbers for each of the `count` samples. */
int DllGXFAGetBoolData(GxHandle file, int32_t channel, int32_t first, int32_t count, uint8_t* values);
int DllGXFAGetShortData(GxHandle file, int32_t channel, int32_t first, int32_t count, int16_t* values);
int DllGXFAGetLongData(GxHandle file, int32_t channel, int32_t first, int32_t count, int32_t* values);
int DllGXFAGetFloatData(GxHandle file, int32_t channel, int32_t first, int32_t count, float* values);
int DllGXFAGetStatus(GxHandle file, int32_t channel, int32_t first, int32_t count, uint16_t* statuses);
int DllGXFAGetBatchText(GxHandle file, int32_t index, GxBatchText* text);
int DllGXFAGetBatchComment(GxHandle file, int32_t index, GxNote* comment);
int DllGXFAGetGroupInfo(GxHandle file, int32_t group, GxGroup* info);
/* A negative channel ends the group. */
int DllGXFAGetGroupChInfo(GxHandle file, int32_t group, int32_t member, int32_t* channel);
int DllGXFAGetLogInfo(GxHandle file, int32_t index, GxLogEntry* entry);
int DllGXFAGetSubLogInfo(GxHandle file, int32_t index, int32_t detailIndex, GxLogDetail* detail);
int DllGXFAGetAlarmInfo(GxHandle file, int32_t index, GxAlarm* alarm);
int DllGXFAGetMessageInfo(GxHandle file, int32_t index, GxNote* message);
int DllGXFACloseFile(GxHandle* file);

#ifdef __cplusplus
}
#endif
