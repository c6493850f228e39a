#include "features/cloud/cloud_messages.h"

#include "common/files/paths.h"
#include "common/format.h"
#include "common/numbers/stored_number.h"
#include "common/strings/identifiers.h"
#include "engine/project/model/project.h"

namespace {

constexpr int SpareProjectLines = 6;
constexpr int SpareChannelLines = 19;

QString GetProjectCloudId(const CProject& project)
{
    return FormatGuid(project.settings.guid).remove(u'-').toUpper();
}

/// A line end within the text would shift all that follows.
QString Line(QString text)
{
    return text.replace(u'\r', u' ').replace(u'\n', u' ') + u'\n';
}

} // namespace

CloudProject DescribeForCloud(const CProject& project)
{
    CloudProject described{GetProjectCloudId(project), {}};
    for (const Channel& channel : project.channels)
        described.channelIds.push_back(channel.settings.uniqueId);
    return described;
}

QString BuildCloudSettings(const CProject& project)
{
    QString message = Format("\001PROJECTSETTINGS:\n1\n%s%s\n%d\n", Line(GetFileBaseName(project.files.path)),
                             GetProjectCloudId(project), project.channels.Count());
    // The service knows this key with the byte 0x1C in place of the usual 0x01 and the 'C'.
    message += QString(SpareProjectLines, u'\n') + "\034HANNELSETTINGS:\n";
    for (const Channel& channel : project.channels) {
        const ChannelSettings& settings = channel.settings;
        message += Format("C%d\n", settings.uniqueId) + Line(settings.inputName) + Line(settings.unit) +
                   Line(settings.tag) + Line(settings.comment);
        message += Format("#%06X\n%lf\n%lf\n%d\n", settings.color, settings.displayLow, settings.displayHigh,
                          settings.decimals) +
                   QString(SpareChannelLines, u'\n');
    }
    return message;
}

QString BuildCloudValues(const CloudProject& project, const MeanRow& row)
{
    const TimeFields at = SplitTimeValue(row.time);
    QString message = Format("\001ZELKDATA:\n1\n%s\n%d\n%d\n%d\n%d\n%d\n0\n0\n", project.id, at.year, at.month, at.day,
                             at.hour, at.minute);
    for (std::size_t position = 0; position < project.channelIds.size(); ++position) {
        const std::optional<double> mean = row.means.at(position);
        message += Format("C%d\n%s\n", project.channelIds[position],
                          mean ? StoredNumber(static_cast<float>(*mean), "%g") : QStringLiteral("null"));
    }
    return message;
}
