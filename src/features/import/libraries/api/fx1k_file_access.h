#pragma once

/* The entries of DllFX1KFileAccess.so. Each returns 0 for success. Times are clock values in standard time. */

#include "features/import/libraries/api/recorder_file_types.h"

#ifdef __cplusplus
extern "C" {
#endif

int DllFX1KOpenReadFile(const char* path, RecorderFileHandle* file);
int DllFX1KGetCnctInfo(RecorderFileHandle file, RecorderFileConnection* connection);
int DllFX1KGetCommonInfo(RecorderFileHandle file, RecorderFileCommon* common);
int DllFX1KGetSampleDataInfo(RecorderFileHandle file, RecorderFileSamples* samples);
int DllFX1KGetChannelNumInfo(RecorderFileHandle file, int32_t* channelCount);
int DllFX1KGetChannelInfo(RecorderFileHandle file, int32_t channel, RecorderFileChannel* info);
/* `position` is 1 for the maximums of pairs, else 0. */
int DllFX1KGetShortData(RecorderFileHandle file, int32_t channel, int32_t first, int32_t position, int32_t count,
                        int16_t* values);
int DllFX1KGetLongData(RecorderFileHandle file, int32_t channel, int32_t first, int32_t position, int32_t count,
                       int32_t* values);
int DllFX1KGetBatchInfo(RecorderFileHandle file, RecorderFileBatch* batch);
int DllFX1KGetBatchNames(RecorderFileHandle file, RecorderFileBatchName* name);
/* Returns the number itself. */
int DllFX1KGetBatchDescriptionNum(RecorderFileHandle file);
int DllFX1KGetBatchDescription(RecorderFileHandle file, int32_t index, RecorderFileDescription* description);
int DllFX1KGetBatchComment(RecorderFileHandle file, int32_t index, RecorderFileComment* comment);
int DllFX1KGetGroupNumInfo(RecorderFileHandle file, int32_t* groupCount, int32_t* placesPerGroup);
int DllFX1KGetGroupInfo(RecorderFileHandle file, int32_t group, RecorderFileGroup* info);
/* The channel is -1 for an empty place. */
int DllFX1KGetGroupChInfo(RecorderFileHandle file, int32_t group, int32_t place, int32_t* channel);
int DllFX1KGetAlarmEventData(RecorderFileHandle file, int32_t index, RecorderFileAlarm* alarm);
int DllFX1KGetMessageNum(RecorderFileHandle file, int32_t* count);
int DllFX1KGetMessage(RecorderFileHandle file, int32_t index, RecorderFileMessage* message);
int DllFX1KCloseFile(RecorderFileHandle* file);

#ifdef __cplusplus
}
#endif
