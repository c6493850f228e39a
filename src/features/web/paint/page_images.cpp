#include "features/web/paint/image_kinds.h"

#include "common/numbers/number_scanner.h"
#include "common/strings/number_lists.h"
#include "engine/project/model/project.h"
#include "features/batch/file/batch_project.h"
#include "features/web/web_files.h"

namespace {

constexpr int MostAttempts = 5;

using ChartPainter = PicturePainting (*)(const PageImage&, CProject&, const WebUser&);

PicturePainting PaintBatch(const PageImage& image, const WebUser& user, ChartPainter paint)
{
    const std::shared_ptr<CProject> project = LookIntoBatchFile(ResolveWebBatchFile(image.subject));
    if (!project || !MaySeeProject(user, *project))
        return PaintPlaceholder(image);
    const PicturePainting painting = paint(image, *project, user);
    return painting ? [project, painting](GuiCalls& gui) { return painting(gui); } : PicturePainting();
}

PicturePainting PaintProject(const PageImage& image, CProject* project, const WebUser& user)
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
    return nullptr;
}

} // namespace

std::optional<QByteArray> PaintPageImage(const PageImage& image, const WebUser& user, GuiCalls& gui)
{
    const auto find = [&] {
        const std::shared_ptr<CProject> project = FindWebProject(image.subject, ProjectScope::Started, user);
        return PaintProject(image, project && MaySeeProject(user, *project) ? project.get() : nullptr, user);
    };
    // Other browsers wait for it, however long somebody keeps changing the channels.
    for (int attempt = 0; attempt < MostAttempts; ++attempt) {
        const PicturePainting painting = gui.Ask(find);
        if (!painting)
            return std::nullopt;
        if (std::optional<QByteArray> picture = painting(gui))
            return picture;
    }
    return gui.Ask([&] { return PaintPlaceholder(image); })(gui);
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
