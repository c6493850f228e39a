#include "engine/project/file/sections/sections.h"

#include "common/strings/hex_text.h"
#include "common/strings/identifiers.h"
#include "common/strings/stored_text.h"
#include "engine/project/file/project_text.h"

namespace {

constexpr int FirstCommentBlock = 25;
constexpr int OldCommentCount = 7;
constexpr int MaxFileNameLength = 260;

QByteArray Complemented(QByteArray bytes)
{
    for (char& byte : bytes)
        byte = static_cast<char>(~byte);
    return bytes;
}

QString DecodePassword(QByteArrayView digits)
{
    return FromStoredText(Complemented(HexToBytes(digits.chopped(digits.size() % 2)))).left(MaxProjectPasswordLength);
}

void ReadOrigin(const SectionReader& start, ProjectSettings& settings, bool ignoreOrigin)
{
    if (ignoreOrigin || !start.Section(ProjectKey::Origin, settings.storedOrigin))
        settings.origin = settings.storedOrigin = ProjectOrigin::Local;
    else if (settings.origin != ProjectOrigin::RemoteView)
        settings.origin = settings.storedOrigin;
}

void ReadDescriptionText(const SectionReader& body, QByteArrayView key, QString& text)
{
    if (auto in = body.Find(key)) {
        text = in->TextLine();
        while (text.endsWith(u' '))
            text.chop(1);
    }
}

QString ReadFileName(const SectionReader& body, QByteArrayView key)
{
    auto in = body.Find(key);
    return in ? in->TextLine().left(MaxFileNameLength) : QString();
}

} // namespace

void WriteIdentity(SectionWriter& out, const ProjectSettings& settings, const QUuid& guid, const QString& secondCopyOf)
{
    out.Raw(ProjectFileBanner);
    out.Section(ProjectKey::Version, Shortest{ProjectFileVersion});
    out.Section(ProjectKey::RemoteFile, settings.remoteFileName);
    out.Section(ProjectKey::Origin, settings.origin);
    out.Section(ProjectKey::ServerGuid, FormatGuid(settings.serverGuid));
    out.Section(ProjectKey::Guid, FormatGuid(guid));
    if (!secondCopyOf.isEmpty())
        out.Section(ProjectKey::SecondCopyOf, secondCopyOf);
    out.Section(ProjectKey::CustomMode, settings.customMode, Reserved{3});
    out.Line(ProjectKey::Password);
    out.Line(Complemented(ToStoredText(settings.password.left(MaxProjectPasswordLength))).toHex());
}

void ReadIdentity(const SectionReader& start, ProjectSettings& settings, bool ignoreOrigin)
{
    ReadOrigin(start, settings, ignoreOrigin);
    start.Section(ProjectKey::CustomMode, settings.customMode);
    if (auto in = start.Find(ProjectKey::ServerGuid))
        settings.serverGuid = ParseGuid(in->TextLine());
    settings.guid = QUuid();
    if (auto in = start.Find(ProjectKey::Guid))
        settings.guid = ParseGuid(in->TextLine());
    else
        start.Section(ProjectKey::OldProjectId, settings.guid.data1);
    if (auto in = start.Find(ProjectKey::Password))
        settings.password = DecodePassword(in->Line());
}

void WriteOwners(SectionWriter& out, const ProjectOwners& owners)
{
    out.Line(ProjectKey::User);
    out.Line(ScrambleToHex(owners.creatorName.isEmpty() ? QStringLiteral("Administrator") : owners.creatorName));
    out.Line(ScrambleToHex(owners.creatorId));
    out.EmptyLines(1);
    constexpr bool HasKindLines = true;
    out.Section(ProjectKey::AdditionalUsers, owners.additionalOwners.size(), HasKindLines, Reserved{2});
    for (const UserFriendInfo& owner : owners.additionalOwners) {
        out.Fields(owner.kind, Reserved{2});
        out.Line(ScrambleToHex(owner.name));
        out.Line(ScrambleToHex(owner.userId));
    }
    out.EmptyLines(1);
}

void WriteComments(SectionWriter& out, const ProjectDescription& description)
{
    out.Section(ProjectKey::Comments, FirstCommentBlock, ProjectCommentCount - FirstCommentBlock);
    out.SetLineEnd(CrLf);
    for (const QString& comment : description.comments)
        out.TextLine(comment);
    out.SetLineEnd(Lf);
    out.Section(ProjectKey::CommentTitles, ProjectCommentCount);
    for (const QString& title : description.commentTitles)
        out.TextLine(title);
}

SectionReader ReadComments(const SectionReader& start, ProjectDescription& description)
{
    SectionReader place = start;
    const auto readLines = [&place](std::int64_t count, std::array<QString, ProjectCommentCount>& lines) {
        place.FillTable(static_cast<int>(std::clamp<std::int64_t>(count, 0, ProjectCommentCount)), lines,
                        [&](QString& line) { place.TextLine(line); });
    };
    if (const auto comments = start.Find(ProjectKey::Comments)) {
        place = *comments;
        int firstBlock = 0;
        int secondBlock = 0;
        place.Fields(firstBlock, secondBlock);
        readLines(std::int64_t{firstBlock} + secondBlock, description.comments);
    } else if (const auto oldComments = start.Find(ProjectKey::OldComments)) {
        place = *oldComments;
        readLines(OldCommentCount, description.comments);
    }
    if (const auto titles = place.Find(ProjectKey::CommentTitles)) {
        place = *titles;
        readLines(place.Number(), description.commentTitles);
    }
    return place;
}

void WriteGeneralSettings(SectionWriter& out, const ProjectSettings& settings)
{
    out.Section(ProjectKey::Enterprise, settings.description.enterprise);
    out.PaddedKey(ProjectKey::Group);
    out.TextLine(settings.description.group);
    out.PaddedKey(ProjectKey::Operator);
    out.TextLine(settings.description.operatorName);

    out.SetLineEnd(CrLf);
    out.Line(ProjectKey::AutoTime);
    for (const AutoTime& autoTime : {settings.autoStart, settings.autoStop})
        out.Fields(autoTime.enabled, Fixed{autoTime.time, 0});
    out.SetLineEnd(Lf);

    out.Section(ProjectKey::DisplayType, settings.displayType);
    out.Section(ProjectKey::FunctionFile, settings.functionFile);
    out.Section(ProjectKey::PolynomialFile, settings.polynomialFile);
    out.Section(ProjectKey::FileFlags, settings.fileFlags);
    out.Section(ProjectKey::SecondsSampleRate, Fixed{settings.secondsSampleRate, 0});
}

void ReadGeneralSettings(const SectionReader& body, ProjectSettings& settings)
{
    ReadDescriptionText(body, ProjectKey::Enterprise, settings.description.enterprise);
    ReadDescriptionText(body, ProjectKey::Group, settings.description.group);
    ReadDescriptionText(body, ProjectKey::Operator, settings.description.operatorName);
    if (auto in = body.Find(ProjectKey::AutoTime)) {
        for (AutoTime* autoTime : {&settings.autoStart, &settings.autoStop})
            in->Fields(autoTime->enabled, autoTime->time);
    }
    body.Section(ProjectKey::DisplayType, settings.displayType);
    settings.functionFile = ReadFileName(body, ProjectKey::FunctionFile);
    settings.polynomialFile = ReadFileName(body, ProjectKey::PolynomialFile);
    body.Section(ProjectKey::FileFlags, settings.fileFlags);
    // Nothing depends on it; it is read only so that saving again does not change it.
    body.Section(ProjectKey::SecondsSampleRate, settings.secondsSampleRate);
}
