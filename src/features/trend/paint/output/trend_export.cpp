#include "features/trend/paint/output/trend_export.h"

#include "common/busy.h"
#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/log/guarded.h"
#include "common/prompts.h"
#include "common/texts.h"
#include "engine/project/model/project.h"
#include "features/trend/paint/output/metafile.h"
#include "features/trend/paint/state/data_sources.h"
#include "features/trend/paint/state/graph_setup.h"
#include "features/trend/paint/texts.h"
#include "features/trend/paint/trend_picture.h"
#include "toolkit/paint/chart/curve_pixels.h"
#include "toolkit/paint/qt_geometry.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QMimeData>
#include <QPainter>

namespace {

constexpr QSize MetafileSize(1200, 800);
constexpr int ExportQuality = 98;
/// Of a picture that someone outside asks for.
constexpr int LongestSide = 16384;

QByteArray RenderMetafile(GraphState& state)
{
    Metafile metafile(MetafileSize, state.project.Name());
    {
        QPainter painter(&metafile);
        PaintTrend(state, painter, ToRect(QRect({}, MetafileSize)), GraphTarget::Image);
    }
    return metafile.Bytes();
}

bool WriteMetafile(const GraphState& state, const QByteArray& metafile, const QString& fileName)
{
    if (state.outputCancelled)
        return false;
    bool written = false;
    DoLongWork("Saving picture...", BusyFlag::NoCancel,
               [&](const WorkReport&) { written = WriteWholeFile(fileName, metafile); });
    if (written)
        return true;
    ShowMessage(text::ZelkMessage, text::CannotCreateMetafile);
    return false;
}

/// Also as an image, since few programs here take a metafile.
bool CopyToClipboard(GraphState& state, const QByteArray& metafile)
{
    const QImage image = RenderTrendImage(state, MetafileSize);
    if (image.isNull() || state.outputCancelled)
        return false;
    auto* content = new QMimeData;
    content->setImageData(image);
    content->setData("image/x-emf", metafile);
    QGuiApplication::clipboard()->setMimeData(content);
    return true;
}

bool WriteBitmap(GraphState& state, ImageFormat format, const QString& fileName, QSize size)
{
    const QImage image = RenderTrendImage(state, size);
    if (state.outputCancelled)
        return false;
    if (CaptureDCToImage(image, fileName, {.format = format, .quality = ExportQuality}))
        return true;
    ReportFileError(ErrorMode::Show, fileName);
    return false;
}

/// A screen for each list that is not empty, and the first in any case.
void SelectChannels(GraphState& state, const TrendImageTarget& target)
{
    state.screenCount = 0;
    for (const std::vector<int>& positions : target.channels) {
        if (positions.empty() && state.screenCount > 0)
            continue;
        BitBuffer& bits = state.screens[state.screenCount++].channelBits;
        bits = AllocBitBuffer(positions.empty() ? 0 : state.channelCount);
        for (const int position : positions)
            SetBit(bits, position, true, state.channelCount);
    }
}

/// What the GUI thread keeps from one piece of a picture to the next.
struct UnfinishedPicture {
    explicit UnfinishedPicture(CProject& project) : use(project), state(project) {}

    const ProjectUse use;
    GraphState state;
    std::optional<TrendPieces> pieces;
};

bool SavePicture(const char* operation, CProject& project, const TrendImageTarget& target,
                 const std::function<void(GraphState&)>& setUp)
{
    if (target.width > LongestSide || target.height > LongestSide)
        return false;
    QImage image = NewPicture({target.width, target.height});
    // Here, as the system takes long to give the memory for a large picture.
    auto pixels = std::make_shared<CurvePixels>(image.size());
    pixels->FetchMemory();
    std::unique_ptr<UnfinishedPicture> unfinished;
    bool painted = false;
    const auto paintNext = [&] {
        if (project.document.closing)
            return false;
        if (!unfinished) {
            unfinished = std::make_unique<UnfinishedPicture>(project);
            unfinished->state.curvePixels = std::move(pixels);
            SelectChannels(unfinished->state, target);
            setUp(unfinished->state);
            unfinished->pieces.emplace(unfinished->state, image);
        }
        if (unfinished->pieces->PaintNext())
            return true;
        painted = !unfinished->state.dataFileMissing;
        return false;
    };
    for (bool more = !image.isNull(); std::exchange(more, false);) {
        target.onGuiThread([&] {
            more = Guarded(operation, paintNext);
            if (!more)
                unfinished.reset();
        });
    }
    if (!painted)
        return false;
    return target.buffer ? CaptureDCToImage(image, *target.buffer, {.format = target.format})
                         : CaptureDCToImage(image, target.fileName, {.format = target.format});
}

} // namespace

QImage RenderTrendImage(GraphState& state, QSize size)
{
    QImage image = NewPicture(size);
    if (!image.isNull()) {
        QPainter painter(&image);
        PaintTrend(state, painter, ToRect(image.rect()), GraphTarget::Image);
    }
    return image;
}

bool ExportGraphic(GraphState& state, GraphicExportKind kind, const QString& fileName, QSize windowSize)
{
    return Guarded("GraphView::ExportGraphic", [&] {
        switch (kind) {
        case GraphicExportKind::Clipboard:
            return CopyToClipboard(state, RenderMetafile(state));
        case GraphicExportKind::Metafile: {
            const QByteArray metafile = RenderMetafile(state);
            return WriteMetafile(state, metafile, fileName) && CopyToClipboard(state, metafile);
        }
        case GraphicExportKind::Bitmap:
            return WriteBitmap(state, ImageFormat::Bmp, fileName, windowSize);
        case GraphicExportKind::Jpeg:
            break;
        }
        return WriteBitmap(state, ImageFormat::Jpeg, fileName, windowSize);
    });
}

bool SaveTrend(CProject& project, const TrendImageRequest& request)
{
    return SavePicture("SaveTrend", project, request, [&](GraphState& state) {
        state.xAutoScale = request.xAutoScale;
        state.timeRangeMode = 1;
        state.startTime = request.start;
        state.endTime = request.end;
        state.currentFile = project.files.dataFile;
        LoadAlarmHistory(state);
    });
}

bool SaveOnlineTrend(CProject& project, const TrendImageRequest& request)
{
    return SavePicture("SaveOnlineTrend", project, request, [&](GraphState& state) {
        state.online = true;
        state.displayFlags.Set(request.displayFlags | GraphDisplayFlag::NoShift);
        state.xAutoScale = request.xAutoScale;
        state.sectionStart = request.start;
        state.sectionEnd = request.end;
        state.screens.front().grid = request.grid;
        int screen = 0;
        for (int index = 0; index < MaxGraphScreens; ++index) {
            if (index > 0 && request.channels[index].empty())
                continue;
            state.screens[screen].axisCount = std::clamp(request.axisCounts[index], 1, MaxValueAxes);
            state.screens[screen++].wishedAxes = request.axisChannels[index];
        }
    });
}

bool SaveProfileTrend(CProject& project, const SaveProfileTrendRequest& request)
{
    return SavePicture("SaveProfileTrend", project, request, [&](GraphState& state) {
        state.online = true;
        state.displayType = DisplayType::Profile;
        state.displayFlags.Set({GraphDisplayFlag::HideAxisDevice, GraphDisplayFlag::HideAxisChannel});
        state.displayFlags.Assign(GraphDisplayFlag::ProfileBars, request.bars);
        state.displayFlags.Assign(GraphDisplayFlag::ProfileBaseline, request.baseline);
        state.displayFlags.Assign(GraphDisplayFlag::ProfileLimits, request.limits);
        state.profileOwnColors = request.ownBarColors;
        state.profileReference = request.reference;
        state.profileReferenceChannel = request.referenceChannel;
        if (request.minimum)
            state.minimumOverrides.assign(state.channelCount, *request.minimum);
        if (request.maximum)
            state.maximumOverrides.assign(state.channelCount, *request.maximum);
    });
}
