#include "drivers/kit/thermal/ir_recorder.h"

#include "common/files/files.h"
#include "engine/project/model/project.h"
#include "engine/project/saving/save_manager.h"
#include "engine/thermal/image_file.h"

#include <map>

namespace {

bool HoldsImages(const QString& path)
{
    // The save thread may be writing the last images of the measurement before.
    const SaveHold hold(path);
    return MakeWayForImages(path);
}

std::mutex recorderLock;
std::map<int, std::shared_ptr<IRRecorder>> recorders;

} // namespace

IRRecorder::IRRecorder(QString path, double interval)
    : m_path(std::move(path)), m_firstImage(!HoldsImages(m_path)), m_continues(!m_firstImage),
      m_framesPerBlock(FramesPerTenSeconds(interval))
{
}

void IRRecorder::RecordFrame(const ThermoViewSettings& settings, const QString& deviceName, const ThermalFrame& frame,
                             TimeValue time, const RecordingTarget& target)
{
    const std::scoped_lock lock(m_mutex);
    if (frame.pixels.empty() || frame.pixels.size() != settings.FrameSize())
        return;
    const qsizetype imageSize = ThermalImageHeadSize + std::ssize(frame.pixels);
    if (m_bytes.isEmpty() && !m_firstImage)
        m_bytes.reserve(imageSize * m_framesPerBlock);
    const bool isFirst = std::exchange(m_firstImage, false);
    // The camera may be calibrated otherwise by now.
    const bool beginsPart = std::exchange(m_continues, false) && settings.pixelFormat == PixelFormat::Counts;
    if (isFirst && m_replacesFile)
        m_flags.Set(SaveFlag::Rewrite);
    if (isFirst || beginsPart)
        m_flags.Set(SaveFlag::BeginsImages);
    // The file may be gone by then, with the data that the user has deleted or because the project has moved.
    if (m_bytes.isEmpty() && !isFirst && !beginsPart)
        m_fileHead = WriteThermalFileHeader(settings, deviceName, time);
    m_bytes += isFirst || beginsPart
                   ? WriteThermalFileHeader(settings, deviceName, time) + WriteThermalDataHead(settings)
                   : WriteThermalImageHeaders(settings, time);
    m_bytes.append(reinterpret_cast<const char*>(frame.pixels.data()), std::ssize(frame.pixels));
    ++m_frames;
    m_secondCopy = target.secondCopy;
    if (isFirst || m_frames >= m_framesPerBlock)
        Queue(target);
}

void IRRecorder::Flush(const RecordingTarget& target)
{
    const std::scoped_lock lock(m_mutex);
    Queue(target);
}

void IRRecorder::ChangeFile(const QString& path, bool append, CProject* project)
{
    const bool exists = append && FileExists(path);
    const std::scoped_lock lock(m_mutex);
    Queue({project, m_secondCopy});
    m_path = path;
    m_secondCopy.clear();
    m_firstImage = !exists;
    m_replacesFile = !append;
    m_continues = append;
}

void IRRecorder::Queue(const RecordingTarget& target)
{
    if (m_bytes.isEmpty())
        return;
    SaveInfo request{.kind = SaveKind::ThermalImages,
                     .path = m_path,
                     .data = std::exchange(m_bytes, {}),
                     .fileHead = std::exchange(m_fileHead, {}),
                     .flags = std::exchange(m_flags, {}),
                     .project = target.project};
    m_frames = 0;
    SaveInfo copy = request;
    TheSaveManager().SaveData(std::move(request));
    if (target.secondCopy.isEmpty())
        return;
    copy.kind = SaveKind::SecondCopy;
    copy.path = target.secondCopy;
    copy.project = nullptr;
    copy.copyOf = target.project ? target.project->settings.guid : QUuid();
    TheSaveManager().SaveData(std::move(copy));
}

int AddRecorder(std::shared_ptr<IRRecorder> recorder)
{
    const std::scoped_lock lock(recorderLock);
    const int handle = recorders.empty() ? 1 : recorders.rbegin()->first + 1;
    recorders.emplace(handle, std::move(recorder));
    return handle;
}

std::shared_ptr<IRRecorder> FindRecorder(int handle)
{
    const std::scoped_lock lock(recorderLock);
    const auto found = recorders.find(handle);
    return found == recorders.end() ? nullptr : found->second;
}

std::shared_ptr<IRRecorder> TakeRecorder(int handle)
{
    const std::scoped_lock lock(recorderLock);
    const auto node = recorders.extract(handle);
    return node ? node.mapped() : nullptr;
}
