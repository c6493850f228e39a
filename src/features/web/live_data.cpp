#include "features/web/live_data.h"

#include "common/numbers/number_scanner.h"
#include "common/strings/number_lists.h"
#include "common/time/time_text.h"
#include "engine/settings/program/settings.h"
#include "features/batch/database/batch_db_manager.h"
#include "features/web/http/http_message.h"

namespace {

/// No range is spelt out beyond what there is room for.
std::vector<int> ParseValueCodes(const QString& list, int room)
{
    std::vector<int> codes;
    for (const QString& item : list.split(u',', Qt::SkipEmptyParts)) {
        const std::int64_t last = std::int64_t{LeadingInt(item)} + room - std::ssize(codes) - 1;
        if (std::ssize(codes) >= room)
            break;
        const std::vector<int> range =
            ParseIntList(item, 0, static_cast<int>(std::min<std::int64_t>(last, INT_MAX)), LeadingInt(item));
        codes.insert(codes.end(), range.begin(), range.end());
    }
    return codes;
}

} // namespace

QByteArray FormatLiveData(const QByteArray& request, WebProjects& projects, const WebUser& user)
{
    const QString notAvailable = Settings()->web.notAvailableText;
    QString answer;
    int room = MostValueCodes;
    for (const QString& line : FromBrowserText(request).split(u'\n', Qt::SkipEmptyParts)) {
        const QStringList parts = line.split(u'\t');
        const bool hasKey = parts.size() > 1;
        const std::shared_ptr<CProject> project = projects.FindWebProject(hasKey ? parts[0] : "", ProjectScope::Open);
        for (const int code : ParseValueCodes(parts[hasKey ? 1 : 0], room)) {
            answer += FormatLiveValue(project.get(), code, user).value_or(notAvailable) + u'\n';
            --room;
        }
    }
    return answer.toUtf8();
}

QByteArray FormatBatchTimes(const QString& batchName)
{
    constexpr char Line[] = "$D.$M.$Y $H:$I:$S\n";
    const std::shared_ptr<BatchDBManager> database = CurrentBatchDatabase();
    const std::optional<BatchFileInfo> batch = database ? database->FindBatchByName(batchName) : std::nullopt;
    if (!batch)
        return {};
    return (ExpandTimePlaceholders(batch->startTime, Line) + ExpandTimePlaceholders(batch->endTime, Line)).toUtf8();
}
