#include "engine/project/dataops/copying/image_copy.h"

#include "common/busy.h"
#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/texts.h"
#include "engine/project/dataops/output_file.h"
#include "engine/project/model/project.h"
#include "engine/project/thermal/image_file_names.h"
#include "engine/thermal/image_file.h"

namespace {

struct ImageFile {
    QString path;
    QString camera; ///< as in its name, behind that of the data file; empty where only one camera has recorded
};

std::vector<ImageFile> FindImageFiles(const QStringList& dataFiles)
{
    std::map<QString, IRImageFolder> folders;
    std::vector<ImageFile> images;
    for (const QString& file : dataFiles) {
        const QString folder = GetFileDirectory(file);
        for (const QString& image : folders.try_emplace(folder, folder).first->second.FilesOf(file))
            images.push_back({image, GetFileBaseName(image).sliced(GetFileBaseName(file).size())});
    }
    return images;
}

/// An image between others has no calibration in its own header.
const TIFileImageInfo& FindCalibration(const std::vector<TIFileImageInfo>& images, const TIFileImageInfo& image)
{
    const auto found = std::ranges::find_if(images, [&image](const TIFileImageInfo& earlier) {
        return earlier.headerBlockPos < image.calibrationPos && image.calibrationPos < earlier.dataBlockPos;
    });
    return found != images.end() ? *found : image;
}

bool AppendImages(const QString& target, const QString& source, TimeRange range, const WorkReport& report)
{
    ThermoViewSettings file;
    file.sourcePath = source;
    file.LoadImageIndex(false, false);
    const platform::File from = OpenFileShared(source, OpenMode::Read);
    const std::vector<TIFileImageInfo>& images = file.imageFiles;
    if (images.empty())
        return from && (FileExists(target) || AppendWholeFile(target, source)); // as damaged as it is
    const auto isWanted = [&range](const TIFileImageInfo& image) {
        return range.first <= image.time && image.time <= range.last;
    };
    if (std::ranges::none_of(images, isWanted))
        return true;

    const bool isNew = !MakeWayForImages(target);
    OutputFile output(target, OutputFile::Mode::Append);
    const auto add = [&](std::int64_t start, std::int64_t end) { output.AddRange(from, start, end - start); };
    if (isNew)
        add(0, images.front().headerBlockPos);
    std::int64_t calibration = 0;
    for (std::size_t index = 0; output && index < images.size(); ++index) {
        const TIFileImageInfo& image = images[index];
        if (!isWanted(image))
            continue;
        const bool isCalibrated = std::exchange(calibration, image.calibrationPos) == image.calibrationPos;
        const TIFileImageInfo& header = isCalibrated ? image : FindCalibration(images, image);
        std::int64_t start = header.headerBlockPos;
        if (&header != &image) {
            const QByteArray time = EncodeTimeStamp(image.time);
            add(start, header.timeStampPos);
            output.Add({reinterpret_cast<const std::uint8_t*>(time.data()), static_cast<std::size_t>(time.size())});
            add(header.timeStampPos + time.size(), header.dataBlockPos);
            start = image.dataBlockPos;
        }
        // With what the program cannot show, such as images of another size.
        add(start, index + 1 < images.size() ? images[index + 1].headerBlockPos : from.Size());
        report(static_cast<double>(index) / static_cast<double>(images.size()));
    }
    return output.Commit();
}

} // namespace

QStringList ListImagesOf(const QStringList& dataFiles)
{
    QStringList paths;
    for (const ImageFile& image : FindImageFiles(dataFiles))
        paths += image.path;
    return paths;
}

CopyResult CopyImages(const CProject& copy, const QStringList& dataFiles, TimeRange range, Flags<CopyFlag> flags)
{
    const std::vector<ImageFile> images = FindImageFiles(dataFiles);
    if (images.empty())
        return CopyResult::Copied;
    // Beside the files of several cameras, one without a name would hide them.
    const bool isNamed = std::ranges::any_of(images, [](const ImageFile& image) { return !image.camera.isEmpty(); });
    const auto targetOf = [&](const ImageFile& image) {
        const QString camera =
            isNamed && image.camera.isEmpty() ? u'§' + ReadImageDeviceName(image.path) : image.camera;
        return RemoveFileExtension(copy.files.path) + camera + ThermalFileExtension;
    };

    constexpr double MillisecondsPerSecond = 1000; // as image files store times
    range.first = std::floor(range.first * MillisecondsPerSecond) / MillisecondsPerSecond;
    const auto noCancel = flags.Has(CopyFlag::NoCancel) ? BusyFlag::NoCancel : Flags<BusyFlag>();
    bool copied = true;
    try {
        DoLongWork(text::Copy, noCancel, [&](const WorkReport& report) {
            const auto count = static_cast<double>(images.size());
            for (double done = 0; copied && done < count; ++done) {
                const ImageFile& image = images[static_cast<std::size_t>(done)];
                copied = AppendImages(targetOf(image), image.path, range,
                                      [&](double share) { report((done + share) / count); });
            }
        });
    } catch (const WorkCancelled&) {
        return CopyResult::Cancelled;
    }
    return copied ? CopyResult::Copied : CopyResult::Failed;
}
