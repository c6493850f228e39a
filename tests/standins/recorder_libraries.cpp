// Stands in for each of the five libraries that read recorders' files. A file holds words that choose what it contains.
#include "features/import/libraries/api/dxadv_file_access.h"
#include "features/import/libraries/api/dxp_file_access.h"
#include "features/import/libraries/api/fx1k_file_access.h"
#include "features/import/libraries/api/gx_file_access.h"
#include "features/import/libraries/api/mx_file_access.h"

#include <cstring>
#include <fstream>
#include <iterator>
#include <string>

namespace {

/// 1 July 2024, 10:00:00 UTC.
constexpr std::uint32_t Utc = 1719828000;
constexpr std::uint32_t ClockValue = Utc + 18000;

std::string words;

bool Has(const char* word)
{
    return words.find(word) != std::string::npos;
}

int Open(const std::string& path, const char* kind)
{
    std::getline(std::ifstream(path), words);
    return Has(kind) ? 0 : 1;
}

template <class Item, std::size_t Count>
int Give(Item* out, const Item (&items)[Count], int index)
{
    if (index < 0 || index >= int{Count})
        return 1;
    *out = items[index];
    return 0;
}

template <class Item>
int Give(Item* out, const Item& item)
{
    *out = item;
    return 0;
}

std::uint32_t Start()
{
    return Has("FX") ? ClockValue : Utc;
}

/// By channel and sample; a maximum is one more.
std::int32_t AdvancedSample(int channel, int sample, int position)
{
    const std::int32_t samples[][3] = {{15, 0x7C7D, -32382}, {2000, 0x7C7C7C7D, -1000}, {500, 0, 1000}};
    return samples[channel][sample] + position;
}

template <class Value>
int AdvancedSeries(int channel, int first, int position, int count, Value* values)
{
    for (int index = 0; index < count; ++index)
        values[index] = static_cast<Value>(AdvancedSample(channel, first + index, position));
    return Has("unreadable");
}

template <class Value>
int GxSeries(int first, int count, Value* values, Value base)
{
    const int perSample = Has("pairs") ? 2 : 1;
    for (int index = 0; index < count * perSample; ++index)
        values[index] = static_cast<Value>(base + (first * perSample + index) % 100);
    return 0;
}

} // namespace

// clang-format off
extern "C" {

using File = RecorderFileHandle;
int DllDXADVOpenReadFile(const char* path, File*) { return Open(path, "DXA"); }
int DllDXADVGetCnctInfo(File, RecorderFileConnection* out) { return Give(out, {"S5A1", {Start(), 500}, {Start() + 4, 500}, Has("pairs") ? 0x0B000002u : 1u}); }
int DllDXADVGetChannelNumInfo(File) { return 0; }
int DllDXADVGetGroupNumInfo(File, int32_t* out) { return Give(out, 2); }
int DllDXADVGetBatchInfo(File, RecorderFileBatch* out) { return Give(out, {1, "anna", "ben"}); }
int DllDXADVGetSampleDataInfo(File, RecorderFileSamples* out) { return Give(out, {2000, Has("empty") ? 0 : 3, Has("wild") ? INT32_MAX : 3, 4}); }
int DllDXADVGetCommonInfo(File, RecorderFileCommon* out) { return Give(out, {1, "Kiln"}); }
int DllDXADVGetBatchNames(File, RecorderFileBatchName* out) { return Give(out, {"B7", 12}); }
int DllDXADVGetMessageNum(File, int32_t* out) { return Give(out, 1); }
int DllDXADVGetChannelInfo(File, int32_t index, RecorderFileChannel* out)
{
    return Give(out, {{0, "CH010", "Oven", "K", 1, -10, 50, 0x123456}, {1, "ch2", "", "V", 2, 0, 30, 0, 4}, {0, "CH003", "", "Pa", 0, 0, 1000, 0, 0, -2, 3}}, index);
}
int DllDXADVGetTag(File, int32_t, RecorderFileChannel*) { return 0; }
int DllDXADVGetLongData(File, int32_t channel, int32_t sample, int32_t position, int32_t* value, RecorderFileTime* time)
{
    if (Has("unreadable") && channel == 0 && sample == 2)
        return 1;
    *time = {Utc + 2 * sample, 500};
    return Give(value, AdvancedSample(channel, sample, position));
}
int DllDXADVGetBatchDescription(File, int32_t index, RecorderFileDescription* out) { return Give(out, {{"", "unused"}, {"Steel", "S235"}}, index); }
int DllDXADVGetBatchComment(File, int32_t index, RecorderFileComment* out) { return Give(out, {{Start(), "carl", "Fine"}, {}}, index); }
int DllDXADVGetGroupInfo(File, int32_t index, RecorderFileGroup* out) { return Give(out, {{"Hall  ", 3, 1}, {"Hidden", 3, 0}}, index); }
int DllDXADVGetGroupChInfo(File, int32_t, int32_t member, int32_t* out) { return Give(out, {1, -1, 2}, member); }
int DllDXADVGetAlarmEventData(File, int32_t index, RecorderFileAlarm* out)
{
    return Give(out, {{0, {Start() + 1, 0}, 2, 1, 1}, {1, {Start() + 2, 0}, 2, 2, 1}, {0, {Start() + 3, 0}, 2, 1, 2}, {2, {Start() + 4, 0}, 8, 9, 2}}, index);
}
int DllDXADVGetMessage(File, int32_t, RecorderFileMessage* out) { return Give(out, {"anna", "Door open", {Start() + 1, 500}}); }
int DllDXADVCloseFile(File*) { return 0; }

int DllFX1KOpenReadFile(const char* path, File*) { return Open(path, "FX"); }
int DllFX1KGetCnctInfo(File file, RecorderFileConnection* out) { return DllDXADVGetCnctInfo(file, out); }
int DllFX1KGetCommonInfo(File file, RecorderFileCommon* out) { return DllDXADVGetCommonInfo(file, out); }
int DllFX1KGetSampleDataInfo(File file, RecorderFileSamples* out) { return DllDXADVGetSampleDataInfo(file, out); }
int DllFX1KGetChannelNumInfo(File, int32_t* out) { return Give(out, 3); }
int DllFX1KGetChannelInfo(File file, int32_t index, RecorderFileChannel* out) { return DllDXADVGetChannelInfo(file, index, out); }
int DllFX1KGetShortData(File, int32_t channel, int32_t first, int32_t position, int32_t count, int16_t* out) { return AdvancedSeries(channel, first, position, count, out); }
int DllFX1KGetLongData(File, int32_t channel, int32_t first, int32_t position, int32_t count, int32_t* out) { return AdvancedSeries(channel, first, position, count, out); }
int DllFX1KGetBatchInfo(File file, RecorderFileBatch* out) { return DllDXADVGetBatchInfo(file, out); }
int DllFX1KGetBatchNames(File file, RecorderFileBatchName* out) { return DllDXADVGetBatchNames(file, out); }
int DllFX1KGetBatchDescriptionNum(File) { return 2; }
int DllFX1KGetBatchDescription(File file, int32_t index, RecorderFileDescription* out) { return DllDXADVGetBatchDescription(file, index, out); }
int DllFX1KGetBatchComment(File file, int32_t index, RecorderFileComment* out) { return DllDXADVGetBatchComment(file, index, out); }
int DllFX1KGetGroupNumInfo(File, int32_t* groups, int32_t* places) { return Give(groups, 2) + Give(places, 3); }
int DllFX1KGetGroupInfo(File file, int32_t index, RecorderFileGroup* out) { return DllDXADVGetGroupInfo(file, index, out); }
int DllFX1KGetGroupChInfo(File file, int32_t group, int32_t place, int32_t* out) { return DllDXADVGetGroupChInfo(file, group, place, out); }
int DllFX1KGetAlarmEventData(File file, int32_t index, RecorderFileAlarm* out) { return DllDXADVGetAlarmEventData(file, index, out); }
int DllFX1KGetMessageNum(File, int32_t* out) { return Give(out, 1); }
int DllFX1KGetMessage(File file, int32_t index, RecorderFileMessage* out) { return DllDXADVGetMessage(file, index, out); }
int DllFX1KCloseFile(File*) { return 0; }

// Its times are seconds after 10:00 on that day.
int _DllDXPopenReadFile(const char* path, DxpHandle*) { return Open(path, "DXP"); }
int _DllDXPgetCrcStatus(DxpHandle) { return Has("corrupt") ? DxpCorrupt : 0; }
int _DllDXPgetCnctInfo(DxpHandle, uint32_t* out) { return Give<uint32_t>(out, DxpModel200); }
int _DllDXPgetBasicInfo(DxpHandle, DxpBasicInfo* out) { return Give(out, {"P9  ", 1, 1, 2, "Kiln", 1, 4, 3, 1}); }
int _DllDXPgetTimes(DxpHandle, DxpTime* out) { return Give<DxpTime>(out, 0); }
int _DllDXPtoDateTime(DxpTime time, DxpDateTime* out) { return Give(out, {2024, 7, 1, 10, 0, static_cast<int32_t>(time)}); }
int _DllDXPgetChDataInfo2(DxpHandle, int32_t index, DxpChannel* out) { return Give(out, {{0, "CH005", "", "^C", 1, 80.5, -20.5, 0xFF}, {1, "TEMP", "Sum", "l", 0, 0, 9}}, index); }
int _DllDXPgetMessageInfo(DxpHandle, int32_t, DxpNote* out) { return Give(out, {1, "Hello  "}); }
int _DllDXPgetBatchInfo(DxpHandle, DxpBatch* out) { return Give(out, {"B7", 12, 2}); }
int _DllDXPgetBatchComment(DxpHandle, int32_t index, DxpNote* out) { return Give(out, {{0, "Fine"}, {}}, index); }
int _DllDXPgetSigninInf(DxpHandle) { return 0; }
int _DllDXPgetSigninSts(DxpHandle, int32_t* out) { return Give(out, 2); }
int _DllDXPgetEachSigninInf(DxpHandle, int32_t) { return 0; }
int _DllDXPgetEachSigninSts(DxpHandle, int32_t index, DxpSignature* out) { return Give(out, {{1, "anna", "Too hot", ClockValue}, {-1, "ben", "", 5}}, index); }
int _DllDXPgetMeasData(DxpHandle, int32_t series, int32_t sample, int32_t* out) { return Give(out, series == 0 && sample == 1 ? 0x7FFF : 70000 + series); }
int _DllDXPgetAlarmInfo(DxpHandle, int32_t index, DxpAlarm* out) { return Give(out, {{0, 1, 7, -5, 0, 0, 1, 4}, {0, 2, 1, -5, 0, -1}, {1, 4, 8, 1, 0, -1}}, index); }
int _DllDXPcloseReadFile(DxpHandle) { return 0; }

int DllGXFAOpenFile(const char16_t* path, GxHandle*) { const std::u16string wide(path); return Open({wide.begin(), wide.end()}, "GX"); }
int DllGXFAGetConnectInfo(GxHandle, GxConnection* out) { return Give(out, {4711, Has("pairs") ? GxMinMaxData : 2, u"S5T", {Utc, 250}, {Utc + 2, 250}}); }
int DllGXFAGetChannelNumInfo(GxHandle, int32_t* inputs, int32_t* math, int32_t* others) { return Give(inputs, 2) + Give(math, 1) + Give(others, 1); }
int DllGXFAGetGroupNum(GxHandle, int32_t* out) { return Give(out, 2); }
int DllGXFAGetBatchInfo(GxHandle, GxBatch* out) { return Give(out, {u"B7", 12}); }
int DllGXFAGetCommonInfo(GxHandle, GxCommon* out) { return Give(out, {u"GP10", u"", Has("long") ? 270000 : 3, 1000, 0, -60}); }
int DllGXFAGetMessageNum(GxHandle, int32_t* out) { return Give(out, 1); }
int DllGXFAGetAlarmNum(GxHandle, int32_t* out) { return Give(out, 2); }
int DllGXFAGetBatchTextNum(GxHandle, int32_t* out) { return Give(out, 1); }
int DllGXFAGetBatchCommentNum(GxHandle, int32_t* out) { return Give(out, 1); }
int DllGXFAGetLogNum(GxHandle, int32_t* out) { return Give(out, 2); }
int DllGXFAGetChannelInfo(GxHandle, int32_t index, GxChannel* out)
{
    return Give(out, {{GxShortSamples, 1, 0, 50, 0, 0, 0, u"CH0001", u"Печь", u"", u"K"}, {GxBoolSamples, 3, 0, 2, 0, 0, 0, u"D1", u"", u"Door"},
                      {GxLongSamples, 2, 0, 0, 0, 0, 0, u"A1"}, {GxFloatSamples, 2, 0, 5, 0, 0, 0, u"C1"}}, index);
}
int DllGXFAGetBoolData(GxHandle, int32_t, int32_t first, int32_t count, uint8_t* out) { return GxSeries<uint8_t>(first, count, out, 0); }
int DllGXFAGetShortData(GxHandle, int32_t, int32_t first, int32_t count, int16_t* out) { return GxSeries<int16_t>(first, count, out, 100); }
int DllGXFAGetLongData(GxHandle, int32_t, int32_t first, int32_t count, int32_t* out) { return GxSeries(first, count, out, 70000); }
int DllGXFAGetFloatData(GxHandle, int32_t, int32_t first, int32_t count, float* out) { return GxSeries(first, count, out, 0.5f); }
int DllGXFAGetStatus(GxHandle, int32_t channel, int32_t first, int32_t count, uint16_t* out)
{
    const uint16_t ofThirdValue[] = {1, 2, 10, 0xFFFF};
    for (int index = 0; index < count * (Has("pairs") ? 2 : 1); ++index)
        out[index] = first + index == 2 ? ofThirdValue[channel] : 0;
    return 0;
}
int DllGXFAGetBatchText(GxHandle, int32_t, GxBatchText* out) { return Give(out, {u"Steel", u"S235"}); }
int DllGXFAGetBatchComment(GxHandle, int32_t, GxNote* out) { return Give(out, {{Utc}, u"carl", u"Fine"}); }
int DllGXFAGetGroupInfo(GxHandle, int32_t index, GxGroup* out) { return Give(out, {{1, 1, 3, u"Hall"}, {1, 0, 3, u"Hidden"}}, index); }
int DllGXFAGetGroupChInfo(GxHandle, int32_t, int32_t member, int32_t* out) { return Give(out, {1, -1, 2}, member); }
int DllGXFAGetLogInfo(GxHandle, int32_t index, GxLogEntry* out) { return Give(out, {{Utc - 60, 19, u"anna", 0}, {Utc + 1, 66, u"ben", 2}}, index); }
int DllGXFAGetSubLogInfo(GxHandle, int32_t, int32_t index, GxLogDetail* out) { return Give(out, {{u"a\tb"}, {u"c"}}, index); }
int DllGXFAGetAlarmInfo(GxHandle, int32_t index, GxAlarm* out) { return Give(out, {{0, 0, 1, 1, {Utc + 1}}, {1, 1, 1, 2, {Utc + 2}}}, index); }
int DllGXFAGetMessageInfo(GxHandle, int32_t, GxNote* out) { return Give(out, {{Utc + 1, 500}, u"anna", u"Door open"}); }
int DllGXFACloseFile(GxHandle*) { return 0; }

using MxFile = CDllMxFileAccess*;
int openReadFileInfo(const char* path, MxFile*) { return Open(path, "unit"); }
int GetMxFileUnitDataHeader(MxFile, MXFileUnitHeaderR0100* out) { return Give(out, {uint64_t{'M'} << 56 | uint64_t{'7'} << 49, Has("two") ? 2 : 1}); }
int GetMxFileHeader(MxFile, int32_t* model, int32_t* channels) { return Give(model, Has("MW") ? 6 : 1) + Give(channels, Has("two") ? 3 : 2); }
int GetMxFileFifoHeader(MxFile, int32_t fifo, MXFileFifoHeaderR0102* out) { return Give(out, {{{10, 10}, 7, 256, Utc, 0, 2}, {{500, 2}, 0, 1, Has("unstarted") ? 0 : Utc, 0, 1}}, fifo); }
int GetMXFileMaxFifoDataNum(MxFile) { return 0; }
int GetMxFileChannelInfo(MxFile, int32_t index, MXFileChannelR0102* out) { return Give(out, {{4, 1100, "Sum", "", "l", 0, 1, 0, 0, 9}, {2, 59, "Oven", "Top", "K", 0, 0, 1, -5, 40}, {2, 0, "", "", "V", 1, 0, 0, 0, 1}}, index); }
int GetMxFileFifoDataByIndex(MxFile, int32_t fifo, int32_t channel, void* samples, int32_t count, int32_t size, int64_t first)
{
    for (int index = 0; index < count; ++index) {
        const int32_t value = static_cast<int32_t>(first) + index;
        // Levels 1 and 2 are on in samples 9 and 10, an overflow follows, and level 4 is on at the end.
        const uint16_t status = fifo || channel ? 0 : value == 9 || value == 10 ? 3 : value == 11 ? 0x104 : value == 249 ? 8 : 0;
        std::memcpy(static_cast<char*>(samples) + index * size, &status, 2);
        std::memcpy(static_cast<char*>(samples) + index * size + 2, &value, size - 2);
    }
    return count > 100 || (channel == 1 && first == 200);
}
int closeMxFile(MxFile) { return 0; }
}
// clang-format on
