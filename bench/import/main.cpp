// Imports a DX file and a waveform file of 200 MB, or of the given number, and compares that with copying the data file
// that comes out. Like the import, the copy ends when it is on the disk.

#include "common/binary_io.h"
#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/format.h"
#include "engine/project/model/project.h"
#include "features/import/formats/device_formats.h"

#include <QElapsedTimer>
#include <QFile>
#include <QTemporaryDir>

#include <cstdio>

namespace {

constexpr int Megabyte = 1'000'000;
constexpr int DxChannels = 20;
constexpr int Traces = 4;

void WriteSource(const QString& path, const QByteArray& header, int megabytes)
{
    QByteArray samples(Megabyte, '\0');
    for (int at = 0; at < Megabyte; ++at)
        samples[at] = static_cast<char>(at % 101);
    File file = OpenFileShared(path, OpenMode::Write);
    file.Write(header);
    for (int written = 0; written < megabytes; ++written)
        file.Write(samples);
    file.Sync();
}

QByteArray DxHeader(int megabytes)
{
    constexpr int Table = 320, Entry = 64, Data = Table + DxChannels * Entry;
    QByteArray header(Data, '\0');
    char* const bytes = header.data();
    for (int at = 76; const int word : {Table, Data - Table, Data, Data, DxChannels})
        StoreLe<std::uint16_t>(bytes + std::exchange(at, at + 2), word);
    StoreLe<std::uint32_t>(bytes + 92, megabytes * (Megabyte / 2 / DxChannels));
    header.replace(106, 5, QByteArray("\x01\x00\x18\x01\x01", 5)); // every second, from 1 January 2024
    return header.replace(182, 40, QByteArray(40, '\xFF'));
}

QByteArray WaveformHeader(int megabytes)
{
    QByteArray text = FormatBytes("$PublicInfo\nModel          DL \nEndian Big \nGroupNumber 1 \nTraceTotalNumber %d \n"
                                  "$Group1\nTraceNumber %d \nTraceName      CH\n",
                                  Traces, Traces);
    const QByteArray samples = QByteArray::number(megabytes * (Megabyte / 2 / Traces));
    const std::pair<const char*, QByteArray> rows[] = {
        {"BlockSize", samples}, {"VResolution", "0.1"}, {"VOffset", "0"},  {"VDataType", "IS2"},
        {"VUnit", "V"},         {"VMaxData", "1"},      {"VMinData", "0"}, {"HResolution", "1e-6"},
        {"Date", "24/01/01"},   {"Time", "0:0:0"}};
    for (const auto& [key, value] : rows)
        text += key + QByteArray(' ' + value).repeated(Traces) + " \n";
    return text;
}

QByteArray PeakMemory()
{
    QFile status("/proc/self/status");
    status.open(QIODevice::ReadOnly);
    const QByteArray text = status.readAll();
    return text.mid(text.indexOf("VmHWM:")).split('\n').first().mid(6).trimmed();
}

bool Measure(const char* name, decltype(ImportDX)* import, const QString& source)
{
    QElapsedTimer timer;
    timer.start();
    const ImportResult project = import(source, source + ".pro", {IMPORT_NO_PROGRESS, IMPORT_HIDDEN_PROJECT});
    const double importing = timer.restart() / 1000.0;
    if (!project || CopyFileRange(project->files.dataFile, source + ".copy") != FILE_OK)
        return false;
    const double copying = timer.elapsed() / 1000.0;
    std::printf("%-9s %4lld MB of data in %.2f s, %.1f times the copy's %.2f s (at most 10); peak memory %s\n", name,
                static_cast<long long>(GetFileSize64(project->files.dataFile) / Megabyte), importing,
                importing / copying, copying, PeakMemory().constData());
    for (const QString& file : {source, QString(source + ".copy"), project->files.dataFile.Get()})
        RemoveFile(file);
    return true;
}

} // namespace

int main(int argc, char** argv)
{
    const int megabytes = argc > 1 ? std::atoi(argv[1]) : 200;
    const QTemporaryDir folder;
    WriteSource(folder.filePath("a.dds"), DxHeader(megabytes), megabytes);
    if (!Measure("DX", ImportDX, folder.filePath("a.dds")))
        return 1;
    WriteWholeFile(folder.filePath("b.hdr"), WaveformHeader(megabytes));
    WriteSource(folder.filePath("b.wvf"), {}, megabytes);
    return Measure("waveform", ImportDL, folder.filePath("b.wvf")) ? 0 : 1;
}
