#pragma once

/* The entries of DllDXADVFileAccess.so. Each returns 0 for success. Times are UTC. */

#include "features/import/libraries/api/recorder_file_types.h"

#ifdef __cplusplus
extern "C" {
#endif

int DllDXADVOpenReadFile(const char* path, RecorderFileHandle* file);
int DllDXADVGetCnctInfo(RecorderFileHandle file, RecorderFileConnection* connection);
int DllDXADVGetChannelNumInfo(RecorderFileHandle file);
int DllDXADVGetGroupNumInfo(RecorderFileHandle file, int32_t* groupCount);
int DllDXADVGetBatchInfo(RecorderFileHandle file, RecorderFileBatch* batch);
int DllDXADVGetSampleDataInfo(RecorderFileHandle file, RecorderFileSamples* samples);
int DllDXADVGetCommonInfo(RecorderFileHandle file, RecorderFileCommon* common);
int DllDXADVGetBatchNames(RecorderFileHandle file, RecorderFileBatchName* name);
int DllDXADVGetMessageNum(RecorderFileHandle file, int32_t* count);
int DllDXADVGetChannelInfo(RecorderFileHandle file, int32_t channel, RecorderFileChannel* info);
/* Sets only the tag. */
int DllDXADVGetTag(RecorderFileHandle file, int32_t channel, RecorderFileChannel* info);
/* `position` is 1 for the maximum of a pair, else 0. A 16-bit sample is the low half of `value`. */
int DllDXADVGetLongData(RecorderFileHandle file, int32_t channel, int32_t sample, int32_t position, int32_t* value,
                        RecorderFileTime* time);
int DllDXADVGetBatchDescription(RecorderFileHandle file, int32_t index, RecorderFileDescription* description);
int DllDXADVGetBatchComment(RecorderFileHandle file, int32_t index, RecorderFileComment* comment);
int DllDXADVGetGroupInfo(RecorderFileHandle file, int32_t group, RecorderFileGroup* info);
/* A negative channel ends the group. */
int DllDXADVGetGroupChInfo(RecorderFileHandle file, int32_t group, int32_t member, int32_t* channel);
int DllDXADVGetAlarmEventData(RecorderFileHandle file, int32_t index, RecorderFileAlarm* alarm);
int DllDXADVGetMessage(RecorderFileHandle file, int32_t index, RecorderFileMessage* message);
int DllDXADVCloseFile(RecorderFileHandle* file);

#ifdef __cplusplus
}
#endif
