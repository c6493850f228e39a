#include "engine/project/file/sections/sections.h"

#include "common/strings/identifiers.h"
#include "engine/project/file/sections/file_versions.h"

#include <algorithm>
#include <tuple>

namespace {

constexpr char GroupGuidMark = '#';
constexpr int EndOfMembers = -1;
/// Deeper than any tree that a user builds; keeps a damaged file from using up the stack.
constexpr int DeepestGroup = 100;
constexpr int OldGroupWidthStep = 120;
constexpr float FullHeightPercent = 100;

void WriteGroup(SectionWriter& out, const ChannelGroup& group, int channelCount)
{
    out.TextLine(group.name.left(MaxGroupNameLength));
    out.TextLine(QChar(GroupGuidMark) + FormatGuid(group.guid));
    for (const int number : BitsToIntList(group.members, channelCount, 1))
        out.Raw(QByteArray(QByteArray::number(number) + ','));
    out.Fields(EndOfMembers);
    for (const ChannelGroup& child : group.children)
        WriteGroup(out, child, channelCount);
    out.Line(ProjectKey::GroupEnd);
}

void ReadMembers(QByteArrayView line, BitBuffer& members, int channelCount)
{
    NumberScanner scanner(line);
    int number = 0;
    for (bool found = scanner.Read(number); found && number > 0; found = scanner.ReadNext(number)) {
        members.resize(BitBufferSize(channelCount));
        SetBit(members, number - 1, true, channelCount);
    }
}

void ReadGroup(SectionReader& in, ChannelGroup& group, int channelCount, int depth)
{
    in.TextLine(group.name, MaxGroupNameLength);
    if (in.Cursor().Peek() == GroupGuidMark)
        group.guid = ParseGuid(in.TextLine().sliced(1));
    if (group.guid.isNull())
        group.guid = QUuid::createUuid();
    ReadMembers(in.Line(), group.members, channelCount);
    while (!in.AtEnd() && !in.StartsWithNoCase(ProjectKey::GroupEnd) && depth < DeepestGroup)
        ReadGroup(in, group.children.emplace_back(), channelCount, depth + 1);
    in.SkipLines(1);
}

void ReadUserColors(QByteArrayView line, std::array<Color, UserColorCount>& colors)
{
    NumberScanner scanner(line);
    int count = 0;
    scanner.Read(count);
    for (int index = 0; index < std::min(count, UserColorCount); ++index)
        scanner.ReadNext(colors[index]);
}

void ReadGroupManager(SectionReader& in, GroupManagerSettings& manager)
{
    std::int16_t width = 0;
    if (ScanNumbers(in.Line(), width, manager.variableWidth) == 1)
        manager.variableWidth = (width + 1) * OldGroupWidthStep;
    manager.width = static_cast<GroupManagerWidth>(width);
    in.Section(ProjectKey::GroupManagerLabels, manager.labels);
}

void ReadReferenceFile(const SectionReader& place, ReferenceFile& reference)
{
    if (auto in = place.Find(ProjectKey::ReferenceFile))
        in->TextLine(reference.name);
    if (auto in = place.Find(ProjectKey::ReferenceColor))
        NumberScanner(in->Line()).ReadHex(reference.color);
    place.Section(ProjectKey::ReferenceShown, reference.shown);
}

void ReadStartLayout(const SectionReader& body, QByteArrayView key, StartLayout& layout)
{
    if (auto in = body.Find(key)) {
        in->TextLine(layout.reference);
        in->Fields(layout.enabled);
    }
}

/// Gives the columns that came later the places that the file leaves free.
void PlaceNewerColumns(ColumnLayout& columns, double fileVersion)
{
    const auto placeFrom = [&columns](ConfigColumn first, ConfigColumn last, int position) {
        for (int column = static_cast<int>(first); column <= static_cast<int>(last); ++column)
            columns[column].position = position++;
    };
    constexpr int PlaceOfUser11 = 32;
    constexpr int PlaceOfDataMode = 35;
    constexpr int PlaceOfSavingType = 37;
    placeFrom(ConfigColumn::SavingType, ConfigColumn::SavingValue, PlaceOfSavingType);
    if (fileVersion >= FileVersion::ThirtyTwoColumns)
        placeFrom(ConfigColumn::User11, ConfigColumn::User15, PlaceOfUser11);
    else
        placeFrom(ConfigColumn::DataMode, ConfigColumn::Logarithmic, PlaceOfDataMode);
}

void ReadColumnLayout(SectionReader& in, ColumnLayout& columns, double fileVersion)
{
    const bool isOld = fileVersion < FileVersion::FirstWithSavingTypes;
    int count = in.Number();
    if (isOld && fileVersion > FileVersion::ThirtyTwoColumns)
        count = static_cast<int>(ConfigColumn::SavingType);
    in.FillTable(count, columns,
                 [&](ColumnLayoutEntry& column) { in.Fields(column.visible, column.width, column.position); });
    if (isOld)
        PlaceNewerColumns(columns, fileVersion);
}

TripLineInfo ReadTripLine(QByteArrayView text)
{
    TripLineInfo line;
    NumberScanner scanner(text);
    if (scanner.ReadList(',', line.active, line.reference, line.value) == 3 && scanner.Skip(',') &&
        scanner.ReadHex(line.color))
        scanner.ReadNext(line.splitScreen);
    if (line.reference == 0)
        line.value = std::clamp(line.value, 0.0f, FullHeightPercent);
    return line;
}

} // namespace

void WriteColorsAndGroups(SectionWriter& out, const ProjectSettings& settings, int channelCount)
{
    out.SetLineEnd(CrLf);
    out.Line(ProjectKey::UserColors);
    std::apply([&](auto... colors) { out.Fields(UserColorCount, colors...); }, settings.userColors);
    out.EmptyLines(1);
    if (settings.groups) {
        out.Line(ProjectKey::Groups);
        WriteGroup(out, *settings.groups, channelCount);
        out.EmptyLines(1);
    }
    out.Section(ProjectKey::GroupManagerWidth, settings.groupManager.width, settings.groupManager.variableWidth);
    out.Section(ProjectKey::GroupManagerLabels, settings.groupManager.labels, Reserved{3});
    out.Section(ProjectKey::ReferenceFile, settings.referenceFile.name);
    out.Section(ProjectKey::ReferenceColor, Hex{settings.referenceFile.color});
    out.Section(ProjectKey::ReferenceShown, settings.referenceFile.shown);
    out.SetLineEnd(Lf);
}

void ReadColorsAndGroups(const SectionReader& body, ProjectSettings& settings, int channelCount)
{
    auto place = body.Find(ProjectKey::UserColors);
    if (!place)
        return;
    ReadUserColors(place->Line(), settings.userColors);
    if (auto in = place->Find(ProjectKey::Groups))
        ReadGroup(*in, settings.groups.emplace(), channelCount, 0);
    if (auto in = place->Find(ProjectKey::GroupManagerWidth))
        ReadGroupManager(*in, settings.groupManager);
    ReadReferenceFile(*place, settings.referenceFile);
}

void WriteLayouts(SectionWriter& out, const ProjectSettings& settings)
{
    out.Section(ProjectKey::DefaultLayouts, PrintLayoutSlotCount);
    for (const QString& name : settings.defaultPrintLayouts)
        out.TextLine(name);
    out.Section(ProjectKey::OnlineLayout, settings.onlineLayout.reference);
    out.Fields(settings.onlineLayout.enabled);
    out.EmptyLines(1);
    out.Section(ProjectKey::OfflineLayout, settings.offlineLayout.reference);
    out.Fields(settings.offlineLayout.enabled, Reserved{2});
    out.EmptyLines(1);

    const auto& [online, offline, offlineFromEnd] = settings.presetTimes;
    out.Section(ProjectKey::PresetTimes, online.enabled, online.amount, online.unit, offline.enabled, offline.amount,
                offline.unit, offline.unit, offlineFromEnd, Reserved{3});
    out.EmptyLines(1);
}

void ReadLayouts(const SectionReader& body, ProjectSettings& settings)
{
    if (auto in = body.Find(ProjectKey::DefaultLayouts))
        in->FillTable(in->Number(), settings.defaultPrintLayouts, [&](QString& name) { in->TextLine(name); });
    ReadStartLayout(body, ProjectKey::OnlineLayout, settings.onlineLayout);
    ReadStartLayout(body, ProjectKey::OfflineLayout, settings.offlineLayout);

    auto& [online, offline, offlineFromEnd] = settings.presetTimes;
    body.Section(ProjectKey::PresetTimes, online.enabled, online.amount, online.unit, offline.enabled, offline.amount,
                 offline.unit, offline.unit, offlineFromEnd);
}

void WriteColumns(SectionWriter& out, const ProjectSettings& settings)
{
    out.Section(ProjectKey::Columns, ConfigColumnCount, Reserved{3});
    for (const ColumnLayoutEntry& column : settings.columns)
        out.Fields(column.visible, column.width, column.position, Reserved{2});
    out.Section(ProjectKey::UserColumns, UserColumnCount, Reserved{4});
    for (const UserColumnDef& column : settings.userColumns) {
        out.Fields(column.type, column.maximumLength, column.choices.size(), Reserved{5});
        out.TextLine(column.name);
        out.EmptyLines(3);
        for (const QString& choice : column.choices)
            out.TextLine(choice);
    }
}

void ReadColumns(const SectionReader& body, ProjectSettings& settings)
{
    if (auto in = body.Find(ProjectKey::Columns))
        ReadColumnLayout(*in, settings.columns, settings.fileVersion);
    if (auto in = body.Find(ProjectKey::UserColumns)) {
        in->FillTable(in->Number(), settings.userColumns, [&](UserColumnDef& column) {
            int choiceCount = 0;
            in->Fields(column.type, column.maximumLength, choiceCount);
            in->TextLine(column.name);
            in->SkipLines(3);
            column.choices = in->TextLines(choiceCount);
        });
    }
}

void WriteTrendLines(SectionWriter& out, const ProjectSettings& settings)
{
    out.Section(ProjectKey::TripLines, settings.tripLines.size(), Reserved{4});
    for (const TripLineInfo& line : settings.tripLines) {
        out.Fields(line.active, line.reference, Fixed{line.value}, Hex{.value = line.color, .upperCase = true},
                   line.splitScreen, Reserved{3});
    }
    const QByteArray curves = WriteUserCurvesText(settings.userCurves);
    const qsizetype keyLength = curves.indexOf('\n') + 1;
    out.Raw(curves.first(keyLength));
    out.Lines(curves.sliced(keyLength));
}

void ReadTrendLines(const SectionReader& body, ProjectSettings& settings)
{
    if (auto in = body.Find(ProjectKey::TripLines))
        in->Repeat(in->Number(), [&](int) { settings.tripLines.push_back(ReadTripLine(in->Line())); });
    if (const qsizetype position = FindKeyLine(body.Rest(), ProjectKey::UserCurves); position >= 0)
        ReadUserCurvesText(body.Rest().sliced(position), settings.userCurves);
}
