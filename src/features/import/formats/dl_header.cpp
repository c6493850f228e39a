#include "features/import/formats/dl_header.h"

#include "common/files/text_cursor.h"
#include "common/numbers/number_scanner.h"
#include "common/time/calendar.h"
#include "engine/project/import/text_lines.h"
#include "features/import/shared/import_job.h"
#include "features/import/shared/recorder_values.h"
#include "features/import/shared/source_file.h"

namespace {

constexpr int ColumnWidth = 15;
constexpr int LongestModel = 35;
constexpr int LongestUnit = 10;
constexpr int MostTraces = 1024;
constexpr int TraceDecimals = 4;
constexpr int BitsPerByte = 8;
constexpr int SlotTableDistance = 27;

/// Keys and codes may be written in any case. Names and units keep theirs: "mV" is not "MV".
bool IsCode(QByteArrayView value, QByteArrayView code)
{
    return QLatin1String(value).startsWith(QLatin1String(code), Qt::CaseInsensitive);
}

/// Only ever moves forward.
class HeaderCursor {
public:
    explicit HeaderCursor(QByteArrayView text) : m_rest(text) {}

    bool Find(QByteArrayView key)
    {
        const qsizetype at = QLatin1String(m_rest).indexOf(QLatin1String(key), 0, Qt::CaseInsensitive);
        if (at >= 0)
            m_rest = m_rest.sliced(at);
        return at >= 0;
    }

    HeaderCursor& Key(QByteArrayView key)
    {
        ExpectInFile(Find(key), "the header file lacks a key");
        return *this;
    }

    /// The text from the next word on.
    QByteArrayView NextWord()
    {
        TextCursor words(m_rest);
        words.SkipWord();
        return m_rest = words.Rest();
    }

    QByteArrayView Rest() const { return m_rest; }
    QByteArrayView Column(qsizetype start, qsizetype width) const
    {
        const QByteArrayView rest = m_rest.sliced(std::min(start, m_rest.size()));
        return rest.first(std::min(width, rest.size()));
    }

private:
    QByteArrayView m_rest;
};

void SetSampleType(DlTrace& trace, QByteArrayView code)
{
    using enum DlTrace::Kind;
    constexpr int KindLength = 2;
    ExpectInFile(code.size() > KindLength, "the header file lacks a sample type");
    if (IsCode(code, "B")) {
        trace.kind = LogicWord;
        trace.width = LeadingInt(code.sliced(1)) / BitsPerByte;
    } else {
        trace.kind = IsCode(code, "IU") ? Unsigned : IsCode(code, "FS") || IsCode(code, "FU") ? Float : Signed;
        trace.width = LeadingInt(code.sliced(KindLength));
    }
    ExpectInFile(trace.width >= 1 && trace.width <= int{sizeof(std::int32_t)}, "impossible sample width");
}

float ScaledLimit(const DlTrace& trace, QByteArrayView raw)
{
    return static_cast<float>(LeadingDouble(raw)) * trace.resolution + trace.offset;
}

void ReadTraces(HeaderCursor& cursor, std::span<DlTrace> traces, qsizetype firstColumn)
{
    cursor.Key("TRACENAME");
    for (qsizetype column = firstColumn; DlTrace & trace : traces) {
        const QString name = DecodeDeviceText(cursor.Column(std::exchange(column, column + ColumnWidth), ColumnWidth));
        trace.channel = {
            .channelName = name, .tagName = name, .decimals = TraceDecimals, .hasRange = true, .exactRange = true};
    }
    using Value = QByteArrayView;
    const auto row = [&](const char* key, void (*take)(DlTrace&, Value)) {
        cursor.Key(key);
        for (DlTrace& trace : traces)
            take(trace, cursor.NextWord());
    };
    row("BLOCKSIZE", [](DlTrace& trace, Value value) { trace.sampleCount = std::max(LeadingInt(value), 0); });
    row("VRESOLUTION",
        [](DlTrace& trace, Value value) { trace.resolution = static_cast<float>(LeadingDouble(value)); });
    row("VOFFSET", [](DlTrace& trace, Value value) { trace.offset = static_cast<float>(LeadingDouble(value)); });
    row("VDATATYPE", SetSampleType);
    row("VUNIT", [](DlTrace& trace, Value value) {
        trace.channel.unit = DecodeDeviceText(HeaderCursor(value).Column(0, LongestUnit));
    });
    row("VMAXDATA", [](DlTrace& trace, Value value) { trace.channel.maxValue = ScaledLimit(trace, value); });
    row("VMINDATA", [](DlTrace& trace, Value value) { trace.channel.minValue = ScaledLimit(trace, value); });
}

void ReadTimeBase(HeaderCursor& cursor, DlHeader& header)
{
    TimeFields& at = header.start;
    header.interval = LeadingDouble(cursor.Key("HRESOLUTION").NextWord());
    ScanSeparatedIntegers(cursor.Key("DATE").NextWord(), {&at.year, &at.month, &at.day});
    ScanSeparatedIntegers(cursor.Key("TIME").NextWord(), {&at.hour, &at.minute, &at.second});
    at.year = ExpandTwoDigitYear(at.year);
}

/// These follow the groups in any order.
void ReadOptionalKeys(const HeaderCursor& afterGroups, DlHeader& header)
{
    if (HeaderCursor cursor = afterGroups; cursor.Find("INPUTMODULE")) {
        for (DlTrace& trace : header.traces)
            trace.isLogic = IsCode(cursor.NextWord(), "LOGIC");
    }
    if (HeaderCursor cursor = afterGroups; cursor.Find("PHASESHIFT")) {
        for (DlTrace& trace : header.traces)
            trace.phaseShift = LeadingInt(cursor.NextWord());
    }
    if (HeaderCursor cursor = afterGroups; cursor.Find("DSPDATAOFFSET")) {
        const std::int64_t offset = LeadingInt(cursor.Column(ColumnWidth, ColumnWidth));
        const std::int64_t size = LeadingInt(cursor.Key("DSPDATASIZE").Column(ColumnWidth, ColumnWidth));
        header.slotTableOffset = offset + size + SlotTableDistance;
    }
}

} // namespace

DlHeader ParseDlHeader(const QByteArray& text)
{
    HeaderCursor cursor(text);
    DlHeader header;
    const qsizetype restAtModel = cursor.Key("$PUBLICINFO").Key("MODEL").Rest().size();
    const qsizetype firstColumn = restAtModel - cursor.NextWord().size();
    header.model = DecodeDeviceText(TextCursor(cursor.Rest()).ScanToken(' ', LongestModel));
    header.bigEndian = !IsCode(cursor.Key("ENDIAN").NextWord(), "LTL");
    const int groups = LeadingInt(cursor.Key("GROUPNUMBER").NextWord());
    const int total = std::min(LeadingInt(cursor.Key("TRACETOTAL").NextWord()), MostTraces);

    for (int group = 1; group <= groups; ++group) {
        const int count = LeadingInt(cursor.Key("$GROUP" + QByteArray::number(group)).Key("TRACENUMBER").NextWord());
        ExpectInFile(count > 0 && count + std::ssize(header.traces) <= total, "impossible number of traces");
        header.traces.resize(header.traces.size() + count);
        ReadTraces(cursor, std::span(header.traces).last(count), firstColumn);
        if (group == 1)
            ReadTimeBase(cursor, header);
    }
    ExpectInFile(!header.traces.empty(), "no traces");
    ReadOptionalKeys(cursor, header);
    return header;
}
