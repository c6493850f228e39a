#include "features/batch/tagged_text.h"

#include "common/strings/hex_text.h"
#include "common/strings/stored_text.h"

namespace {

constexpr int TimeDecimals = 6;

QByteArray FieldText(const FormatArgument& field)
{
    if (field.kind == FormatArgument::Kind::Integer)
        return QByteArray::number(static_cast<qlonglong>(field.integer));
    if (field.kind == FormatArgument::Kind::Real)
        return QByteArray::number(field.real, 'f', TimeDecimals);
    QByteArray escaped;
    for (const char byte : ToStoredText(field.string)) {
        if (byte == '%' || static_cast<unsigned char>(byte) < ' ')
            escaped += '%' + BytesToHex({&byte, 1});
        else
            escaped += byte;
    }
    return escaped;
}

} // namespace

QByteArray FormatTaggedLine(const char* tag, std::initializer_list<FormatArgument> fields)
{
    QByteArrayList texts;
    for (const FormatArgument& field : fields)
        texts += FieldText(field);
    return QByteArray(tag) + ':' + texts.join('\t') + "\r\n";
}

std::vector<TaggedLine> ParseTaggedLines(const QByteArray& text)
{
    std::vector<TaggedLine> lines;
    for (QByteArray bytes : text.split('\n')) {
        if (bytes.endsWith('\r'))
            bytes.chop(1);
        if (bytes.isEmpty())
            continue;
        const qsizetype colon = bytes.indexOf(':');
        TaggedLine& line = lines.emplace_back(TaggedLine{colon < 0 ? bytes : bytes.first(colon), {}});
        if (colon < 0)
            continue;
        for (const QByteArray& field : bytes.sliced(colon + 1).split('\t'))
            line.fields += FromStoredText(QByteArray::fromPercentEncoding(field));
    }
    return lines;
}
