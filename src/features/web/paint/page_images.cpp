#include "features/web/paint/image_kinds.h"

#include "common/numbers/number_scanner.h"
#include "common/strings/number_lists.h"
#include "engine/project/model/project.h"
#include "features/batch/file/batch_project.h"
#include "features/web/web_files.h"

namespace {

using Picture = std::optional<QByteArray>;
using ChartPainter = Picture (*)(const PageImage&, CProject&, const WebUser&);

Picture PaintBatch(const PageImage& image, const WebUser& user, ChartPainter paint)
{
    Picture picture = PaintPlaceholder(image);
    LookIntoBatchFile(ResolveWebBatchFile(image.subject), [&](CProject& project) {
        if (MaySeeProject(user, project))
            picture = paint(image, project, user);
    });
    return picture;
}

Picture PaintProject(const PageImage& image, CProject* project, const WebUser& user)
{
    CProject* delivering = project && IsDelivering(*project) ? project : nullptr;
    const auto chart = [&](CProject* shown, ChartPainter paint) {
        return shown ? paint(image, *shown, user) : PaintPlaceholder(image);
    };
    switch (image.kind) {
    case PageImageKind::Lamp:
        return PaintLamp(image, delivering, user);
    case PageImageKind::Bar:
        return PaintBar(image, delivering, user);
    case PageImageKind::Analog:
        return PaintMeter(image, delivering, user);
    case PageImageKind::Trend:
        return chart(delivering, PaintOnlineTrend);
    case PageImageKind::Profile:
        return chart(delivering, PaintProfile);
    case PageImageKind::Graphic:
        return chart(project, PaintRecordedTrend);
    case PageImageKind::Analysis:
        return chart(project, PaintAnalysis);
    case PageImageKind::BatchGraphic:
        return PaintBatch(image, user, PaintRecordedTrend);
    case PageImageKind::BatchAnalysis:
        return PaintBatch(image, user, PaintAnalysis);
    }
    return std::nullopt;
}

} // namespace

Picture PaintPageImage(const PageImage& image, WebProjects& projects, const WebUser& user)
{
    const std::shared_ptr<CProject> project = projects.FindWebProject(image.subject, ProjectScope::Started);
    if (!project || !MaySeeProject(user, *project))
        return PaintProject(image, nullptr, user);
    const ProjectUse use(*project);
    return PaintProject(image, project.get(), user);
}

std::optional<std::uint32_t> ReadHexField(const QString& field)
{
    const QByteArray text = field.toLatin1();
    std::uint32_t value = 0;
    return NumberScanner(text).ReadHex(value) ? std::optional(value) : std::nullopt;
}

std::vector<int> ParseChannelList(const QString& list, const CProject& project)
{
    std::vector<int> numbers = ParseIntList(list, 0, project.channels.Count(), 1);
    std::vector<bool> seen(project.channels.Count() + 1);
    std::erase_if(numbers, [&](int number) {
        const bool repeated = seen[number];
        seen[number] = true;
        return repeated;
    });
    return numbers;
}
