#include "features/web/live_data.h"

#include "common/strings/number_lists.h"
#include "common/time/time_text.h"
#include "engine/settings/program/settings.h"
#include "features/batch/database/batch_db_manager.h"
#include "features/web/http/http_message.h"

#include <ranges>

QByteArray FormatLiveData(const QByteArray& request, const WebUser& user)
{
    const QString notAvailable = Settings()->web.notAvailableText;
    QString answer;
    int room = MostValueCodes;
    for (const QString& line : FromBrowserText(request).split(u'\n', Qt::SkipEmptyParts)) {
        if (room == 0)
            break;
        const QStringList parts = line.split(u'\t');
        const bool hasKey = parts.size() > 1;
        const std::shared_ptr<CProject> project = FindWebProject(hasKey ? parts[0] : "", ProjectScope::Open, user);
        const std::vector<int> codes = ParseIntList(parts[hasKey ? 1 : 0], 0, INT_MAX, INT_MIN);
        for (const int code : codes | std::views::take(room)) {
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
