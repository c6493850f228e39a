#include "drivers/darwin/darwin_set_file.h"

#include "common/binary_io.h"
#include "common/strings/characters.h"

#include <algorithm>
#include <initializer_list>

namespace {

constexpr char MakerMark[] = "KS";
constexpr char ProgramMark[] = "DW";
constexpr char Completed = 'C';
constexpr std::uint16_t Version = 0x0100;

// Offsets in the head.
constexpr int StateOffset = 2;
constexpr int ProgramOffset = 4;
constexpr int FirstReservedOffset = 6;
constexpr int VersionOffset = 8;
constexpr int SecondReservedOffset = 10;
constexpr int SystemBlockOffset = 128;
constexpr int HeadSize = SystemBlockOffset + DarwinSetFile::SystemBlockSize;

/// Ends early at the first character that is no hexadecimal digit.
int HexField(const QByteArray& text, qsizetype at, int digits)
{
    int value = 0;
    for (; digits-- > 0 && at < text.size() && HexDigitValue(static_cast<unsigned char>(text[at])) >= 0; ++at)
        value = value * 16 + HexDigitValue(static_cast<unsigned char>(text[at]));
    return value;
}

constexpr int WordDigits = 4;

int HexWord(const QByteArray& text, qsizetype start, int index)
{
    return HexField(text, start + qsizetype{index} * WordDigits, WordDigits);
}

void AppendWord(QByteArray& bytes, int value)
{
    bytes.append(static_cast<char>(value >> 8)).append(static_cast<char>(value));
}

std::uint16_t WordAt(const QByteArray& file, int offset)
{
    return LoadLe<std::uint16_t>(file.constData() + offset);
}

} // namespace

QByteArray DarwinSetFile::Write() const
{
    constexpr int BlanksAfterCounts = 40;
    constexpr int TitleSize = 16;
    constexpr int Gap = 8;
    constexpr int CommentSize = 40;
    QByteArray file = MakerMark + QByteArray(1, Completed) + ' ' + ProgramMark;
    for (const std::uint16_t word :
         {std::uint16_t{0}, Version, std::uint16_t{0}, static_cast<std::uint16_t>(lines.size()), std::uint16_t{0}})
        file.append(static_cast<char>(word)).append(static_cast<char>(word >> 8));
    file += QByteArray(BlanksAfterCounts, ' ') + QByteArray(Gap, '\0') +
            QByteArray("DARWIN Set File").leftJustified(TitleSize, '\0') + QByteArray(Gap, '\0') +
            QByteArray(CommentSize, ' ') + systemBlock;
    for (const QByteArray& line : lines)
        file += line + "\r\n";
    return file;
}

std::optional<DarwinSetFile> DarwinSetFile::Read(const QByteArray& file)
{
    if (file.size() < HeadSize || !file.startsWith(MakerMark) || file[StateOffset] != Completed ||
        !QByteArrayView(file).sliced(ProgramOffset).startsWith(QByteArrayView(ProgramMark)) ||
        WordAt(file, VersionOffset) != Version || WordAt(file, FirstReservedOffset) != 0 ||
        WordAt(file, SecondReservedOffset) != 0)
        return std::nullopt;
    DarwinSetFile set;
    set.systemBlock = file.sliced(SystemBlockOffset, SystemBlockSize);
    set.lines = file.sliced(HeadSize).replace('\r', "").split('\n');
    set.lines.removeAll({});
    return set;
}

qsizetype DarwinSetFile::StandardPart() const
{
    const auto start = std::ranges::find_if(
        lines, [](const QByteArray& line) { return QByteArrayView("SPMA").contains(line.front()); });
    return start - lines.begin();
}

int DarwinEquipment::ModelCode() const
{
    constexpr int Digits = 2;
    return HexField(hardware, 0, Digits);
}

bool DarwinEquipment::HasMathChannels() const
{
    constexpr int FirstOption = 2;
    constexpr int MathOption = 6;
    constexpr int MathDetail = 3;
    return HexWord(options, FirstOption, MathOption) == 1 || HexWord(details, 0, MathDetail) == 1;
}

QByteArray DarwinEquipment::SystemBlock() const
{
    constexpr int Units = 6;
    constexpr int Slots = 6;
    constexpr int FirstWord = 2;
    QByteArray block{1, static_cast<char>(ModelCode())};
    block.append('\0');
    int word = 0;
    for (; word < Slots; ++word)
        AppendWord(block, HexWord(hardware, FirstWord, word));
    block.append(2, '\0');
    const int heads = word;
    word += Units;
    for (int unit = 0; unit < Units; ++unit) {
        AppendWord(block, HexWord(hardware, FirstWord, heads + unit));
        for (int slot = 0; slot < Slots; ++slot)
            AppendWord(block, HexWord(hardware, FirstWord, word++));
        block.append(2, '\0');
    }
    return block;
}

QByteArrayList DarwinEquipment::SetupQueries() const
{
    const auto isModel = [code = ModelCode()](std::initializer_list<int> codes) {
        return std::ranges::find(codes, code) != codes.end();
    };
    const bool hasSubunits = isModel({0, 2, 6, 10});
    const QByteArray last = HasMathChannels() ? (hasSubunits ? "A60" : "A30") : (hasSubunits ? "560" : "060");
    QByteArrayList queries{"_T5,001," + last};
    if (isModel({0, 1, 2, 3, 5, 10, 11}))
        queries += "_T6,001," + last;
    queries += {"_T7", "_T0,001," + last, "_T1,001," + last};
    if (isModel({0, 1, 2, 3, 5}))
        queries += "_T2,001," + last;
    return queries += {"_T3", "_T4"};
}
