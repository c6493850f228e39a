// Measures how fast recorded data is read: 20 channels by 500,000 scans, in both save modes.

#include "engine/project/recording/reading/recorded_data_reader.h"
#include "recorded_project.h"

#include <QTemporaryDir>

#include <cstdio>

namespace {

constexpr int Seeks = 1000;

void Measure(const char* name, CProject& project)
{
    int scansRead = 0;
    double largest[Channels] = {};
    const double reading = BestMilliseconds([&] {
        scansRead = 0;
        for (RecordedDataReader reader(project); reader.Next(); ++scansRead) {
            for (int channel = 0; channel < Channels; ++channel)
                largest[channel] = std::max(largest[channel], reader.Value(channel).value);
        }
    });
    RecordedDataReader reader(project);
    const double seeking = BestMilliseconds([&] {
        for (int seek = 0; seek < Seeks; ++seek) {
            reader.SeekTime(Start + seek * 7919 % Scans * project.settings.interval.seconds);
            reader.Next();
        }
    });
    std::printf("%-15s %d scans (largest value %.0f) in %.1f ms, %.0f million values a second; a seek takes %.0f us\n",
                name, scansRead, *std::ranges::max_element(largest), reading, scansRead * Channels / reading / 1000,
                seeking * 1000 / Seeks);
}

} // namespace

int main()
{
    const QTemporaryDir folder;
    Measure("fixed blocks", *Record(folder.filePath("Fixed.pro"), SaveMode::FixedBlocks));
    Measure("changed values", *Record(folder.filePath("Changed.pro"), SaveMode::ChangedValues));
}
