#include "features/consumption/costs.h"

#include "common/files/crc_trailer.h"
#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/log/log.h"
#include "common/numbers/stored_number.h"
#include "common/strings/stored_text.h"
#include "engine/project/file/sections/section_reader.h"
#include "engine/settings/startup/program_paths.h"

namespace {

constexpr char FileKey[] = "\001#ZELK CC-FILE";

std::mutex costsLock;
ConsumptionCosts programCosts;

ConsumptionCostsTypeInfo ReadType(SectionReader& in, int tariffCount)
{
    const int valueCount = in.Number();
    ConsumptionCostsTypeInfo type{in.TextLine(), in.TextLine()};
    in.SkipLines(2);
    in.Repeat(valueCount, [&](int) {
        ConsumptionCostsValueInfo& value = type.values.emplace_back();
        in.Fields(value.validFrom);
        in.SkipLines(1);
        in.FillTable(tariffCount, value.tariffs,
                     [&](Tariff& tariff) { in.Fields(tariff.active, tariff.costs, tariff.start); });
    });
    return type;
}

} // namespace

const Tariff& ConsumptionCostsValueInfo::TariffAt(TimeValue time) const
{
    if (!tariffs[1].active)
        return tariffs[0];
    const double second = std::fmod(time - RuntimeZoneOffset, SecondsPerDay);
    const bool secondIsLater = tariffs[1].start > tariffs[0].start;
    const Tariff& earlier = tariffs[secondIsLater ? 0 : 1];
    const Tariff& later = tariffs[secondIsLater ? 1 : 0];
    return second >= earlier.start && second < later.start ? earlier : later;
}

void ConsumptionCostsTypeInfo::Insert(const ConsumptionCostsValueInfo& value)
{
    values.insert(std::ranges::find_if(values, [&](const auto& other) { return other.validFrom <= value.validFrom; }),
                  value);
}

double ConsumptionCostsTypeInfo::PriceAt(TimeValue time) const
{
    if (values.empty())
        return 0;
    const auto inEffect =
        std::find_if(values.begin(), values.end() - 1, [time](const auto& value) { return value.validFrom <= time; });
    return inEffect->TariffAt(time).costs;
}

bool ConsumptionCosts::HasAnyCostValue() const
{
    return std::ranges::any_of(types, [](const ConsumptionCostsTypeInfo& type) { return !type.values.empty(); });
}

const ConsumptionCostsTypeInfo* ConsumptionCosts::Find(const QString& name) const
{
    const auto found = std::ranges::find(types, name, &ConsumptionCostsTypeInfo::name);
    return found == types.end() || name.isEmpty() ? nullptr : &*found;
}

std::optional<ConsumptionCosts> ReadConsumptionCosts(const QString& path)
{
    QByteArray content = ReadFileToBuffer(path);
    if (!content.startsWith(FileKey) || !VerifyBufferCrc(content, CrcCheck::Full))
        return std::nullopt;
    StripCrcTrailerFromBuffer(content);

    SectionReader in(content);
    in.SkipLines(1);
    int typeCount = 0;
    int tariffCount = TariffCount;
    in.Fields(typeCount, tariffCount);
    ConsumptionCosts costs{in.TextLine()};
    in.SkipLines(1);
    in.Repeat(typeCount, [&](int) { costs.types.push_back(ReadType(in, tariffCount)); });
    return costs;
}

bool SaveConsumptionCosts(const ConsumptionCosts& costs, const QString& path)
{
    QByteArray content =
        FormatStored("%s:\n%d,%d,0,0,\n%s\n\n", FileKey, costs.types.size(), TariffCount, costs.currency);
    for (const ConsumptionCostsTypeInfo& type : costs.types) {
        content += FormatStored("%d,0,0,0,\n%s\n%s\n\n\n", type.values.size(), type.name, type.comment);
        for (const ConsumptionCostsValueInfo& value : type.values) {
            content += FormatStored("%lf,0,0,\n\n", value.validFrom);
            for (const Tariff& tariff : value.tariffs)
                content += FormatStored("%d,%s,%d,0,0,\n", tariff.active, StoredNumber(tariff.costs), tariff.start);
        }
    }
    return WriteFileWithCrc(path, content, true);
}

ConsumptionCosts GetConsumptionCosts()
{
    const std::scoped_lock lock(costsLock);
    return programCosts;
}

void SetConsumptionCosts(ConsumptionCosts costs)
{
    const std::scoped_lock lock(costsLock);
    programCosts = std::move(costs);
}

bool LoadConsumptionCosts()
{
    const QString path = GetProgramPath(ProgramPath::ResourceCosts);
    const std::optional<ConsumptionCosts> costs = ReadConsumptionCosts(path);
    if (costs)
        SetConsumptionCosts(*costs);
    else if (FileExists(path))
        WriteLogLine(Format("The cost definition %s is damaged and was not read", path));
    return costs.has_value();
}
