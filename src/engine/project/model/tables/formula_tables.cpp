#include "engine/project/model/tables/formula_tables.h"

#include "common/binary_io.h"
#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/format.h"
#include "common/numbers/polynomial.h"
#include "common/prompts.h"
#include "common/system/program_folders.h"
#include "common/texts.h"
#include "common/time/clock.h"
#include "engine/project/model/texts.h"

#include <algorithm>

namespace {

// Line feeds stand between the fields, so that a text viewer shows one field a line.
constexpr char Separator = '\n';
constexpr int SeparatorSize = 1;
constexpr int NumberFieldSize = 4;
constexpr int ReservedSize = 9;
constexpr char TimeMark = '#';
constexpr int MaxParameterCount = 40;

void PutHead(ByteWriter& writer, int number, TimeValue creationTime)
{
    writer.PutText(Format("%03d", number), NumberFieldSize);
    writer.Put(Separator);
    writer.Put(TimeMark);
    writer.Put<double>(creationTime);
    writer.PutZeros(ReservedSize);
    writer.Put(Separator);
}

TimeValue GetHead(ByteReader& reader)
{
    reader.Skip(NumberFieldSize + SeparatorSize + sizeof TimeMark);
    const auto creationTime = reader.Get<double>();
    reader.Skip(ReservedSize + SeparatorSize);
    return creationTime;
}

void PutByteLine(ByteWriter& writer, int value)
{
    writer.Put(static_cast<std::uint8_t>(value));
    writer.Put(Separator);
}

int GetByteLine(ByteReader& reader)
{
    const int value = reader.Get<std::uint8_t>();
    reader.Skip(SeparatorSize);
    return value;
}

void PutTextLine(ByteWriter& writer, const QString& text, int maxLength)
{
    writer.PutText(text, maxLength + 1);
    writer.Put(Separator);
}

QString GetTextLine(ByteReader& reader, int maxLength)
{
    const QString text = reader.GetText(maxLength + 1).left(maxLength);
    reader.Skip(SeparatorSize);
    return text;
}

void Put(ByteWriter& writer, const PolynomialRecord& record)
{
    PutByteLine(writer, record.pairCount);
    PutByteLine(writer, record.coefficientCount);
    for (const float coefficient : record.coefficients)
        writer.Put<float>(coefficient);
    writer.Put(Separator);
    for (const PolynomialPair& pair : record.pairs) {
        writer.Put<float>(pair.x);
        writer.Put<float>(pair.y);
    }
    writer.Put(Separator);
    for (const PolynomialPair& pair : record.pairs)
        writer.Put<float>(pair.weight);
    writer.Put(Separator);
    PutTextLine(writer, record.comment, PolynomialRecord::MaxCommentLength);
}

void Get(ByteReader& reader, PolynomialRecord& record)
{
    record.pairCount = std::min(GetByteLine(reader), PolynomialRecord::MaxPairs);
    record.coefficientCount = std::min(GetByteLine(reader), PolynomialRecord::MaxCoefficients);
    for (float& coefficient : record.coefficients)
        coefficient = reader.Get<float>();
    reader.Skip(SeparatorSize);
    for (PolynomialPair& pair : record.pairs) {
        pair.x = reader.Get<float>();
        pair.y = reader.Get<float>();
    }
    reader.Skip(SeparatorSize);
    for (PolynomialPair& pair : record.pairs)
        pair.weight = reader.Get<float>();
    reader.Skip(SeparatorSize);
    record.comment = GetTextLine(reader, PolynomialRecord::MaxCommentLength);
}

void Put(ByteWriter& writer, const UserFunctionRecord& record)
{
    PutTextLine(writer, record.formula, UserFunctionRecord::MaxFormulaLength);
    PutTextLine(writer, record.comment, UserFunctionRecord::MaxCommentLength);
    PutByteLine(writer, '0' + record.parameterCount);
}

void Get(ByteReader& reader, UserFunctionRecord& record)
{
    record.formula = GetTextLine(reader, UserFunctionRecord::MaxFormulaLength);
    record.comment = GetTextLine(reader, UserFunctionRecord::MaxCommentLength);
    record.parameterCount = std::clamp(GetByteLine(reader) - '0', 0, MaxParameterCount);
}

template <typename Record>
Record Decode(QByteArrayView bytes)
{
    ByteReader reader(bytes);
    Record record;
    record.creationTime = GetHead(reader);
    Get(reader, record);
    return record;
}

template <typename Record>
std::optional<Record> ReadRecord(const QString& path, int number)
{
    if (number < 1 || number > FormulaTableSize)
        return std::nullopt;
    const File file = OpenFileShared(path, OpenMode::Read);
    std::array<char, Record::Size> bytes{};
    if (!file || file.ReadAt((number - 1) * Record::Size, bytes.data(), Record::Size) != Record::Size)
        return std::nullopt;
    return Decode<Record>(QByteArrayView(bytes.data(), Record::Size));
}

template <typename Record>
std::optional<std::vector<Record>> ReadTable(const QString& path)
{
    const File file = OpenFileShared(path, OpenMode::Read);
    QByteArray bytes(FormulaTableSize * Record::Size, '\0');
    if (!file || file.ReadAt(0, bytes.data(), bytes.size()) < 0)
        return std::nullopt;
    std::vector<Record> records;
    for (int index = 0; index < FormulaTableSize; ++index)
        records.push_back(Decode<Record>(QByteArrayView(bytes).sliced(index * Record::Size, Record::Size)));
    return records;
}

template <typename Record>
bool WriteTable(const QString& path, std::vector<Record> records)
{
    records.resize(FormulaTableSize);
    ByteWriter writer;
    int number = 0;
    for (const Record& record : records) {
        PutHead(writer, ++number, record.creationTime);
        Put(writer, record);
    }
    return WriteWholeFile(path, writer.Bytes());
}

void AskAndCreate(const QString& title, Text description, const QString& extension, bool (*create)(const QString&))
{
    const QString path = ChooseFile({.kind = FilePrompt::Kind::Save,
                                     .title = title,
                                     .startFolder = GetProgramFolders().math,
                                     .description = description,
                                     .pattern = u'*' + extension,
                                     .defaultExtension = extension});
    if (!path.isEmpty() && !create(path))
        ShowMessage(text::OperationFailed);
}

} // namespace

PolynomialRecord DefaultPolynomial(TimeValue creationTime)
{
    PolynomialRecord record;
    record.creationTime = creationTime;
    record.pairCount = 2;
    record.coefficientCount = 2;
    record.coefficients[1] = 1;
    record.pairs.fill({.weight = 1});
    record.pairs[1] = {.x = 1, .y = 1, .weight = 1};
    return record;
}

std::optional<double> FitPolynomialRecord(PolynomialRecord& record)
{
    if (record.coefficientCount > PolynomialRecord::MaxCoefficients)
        return std::nullopt;
    std::vector<FitPoint> points;
    for (int index = 0; index < std::min(record.pairCount, PolynomialRecord::MaxPairs); ++index)
        points.push_back({record.pairs[index].x, record.pairs[index].y, record.pairs[index].weight});

    const std::optional<PolynomialFit> fit = PolyFit(points, record.coefficientCount - 1);
    if (!fit)
        return std::nullopt;
    for (int power = 0; power < record.coefficientCount; ++power)
        record.coefficients[power] = static_cast<float>(fit->coefficients[power]);
    return fit->standardDeviation;
}

double EvaluatePolynomialRecord(const PolynomialRecord& record, double x)
{
    const int count = std::clamp(record.coefficientCount, 0, PolynomialRecord::MaxCoefficients);
    return EvalPolynomialF(std::span(record.coefficients).first(count), x);
}

std::optional<PolynomialRecord> ReadPolynomialRecord(const QString& path, int number)
{
    return ReadRecord<PolynomialRecord>(path, number);
}

std::optional<UserFunctionRecord> ReadUserFunctionRecord(const QString& path, int number)
{
    return ReadRecord<UserFunctionRecord>(path, number);
}

std::optional<std::vector<PolynomialRecord>> ReadPolynomialFile(const QString& path)
{
    return ReadTable<PolynomialRecord>(path);
}

std::optional<std::vector<UserFunctionRecord>> ReadUserFunctionFile(const QString& path)
{
    return ReadTable<UserFunctionRecord>(path);
}

bool WritePolynomialFile(const QString& path, const std::vector<PolynomialRecord>& records)
{
    return WriteTable(path, records);
}

bool WriteUserFunctionFile(const QString& path, const std::vector<UserFunctionRecord>& records)
{
    return WriteTable(path, records);
}

bool CreatePolynomialFile(const QString& path)
{
    return WriteTable(path, std::vector(FormulaTableSize, DefaultPolynomial(GetLocalTimeSeconds())));
}

bool CreateUserFunctionFile(const QString& path)
{
    UserFunctionRecord undefined;
    undefined.creationTime = GetLocalTimeSeconds();
    return WriteTable(path, std::vector(FormulaTableSize, undefined));
}

void CreatePolynomialFile()
{
    AskAndCreate("Save polynomial file", text::PolynomialsFilter, ".pol", CreatePolynomialFile);
}

void CreateUserFunctionFile()
{
    AskAndCreate("Save user functions", text::UserFunctionsFilter, ".mat", CreateUserFunctionFile);
}
