#pragma once

#include "support/data_file_decoder.h"
#include "support/peers.h"
#include "support/test_engine.h"
#include "support/test_folder.h"

/// Records a few scans of the device with the whole engine. Returns the last one from the data file: "1.5 (4)", with
/// the status in place of a value that is not valid.
inline QString RecordDevice(TestEngine& engine, int index)
{
    constexpr int Scans = 3;
    const std::shared_ptr<CProject> project = engine.MakeProject(index);
    project->settings.format = {.saveMode = SaveMode::FixedBlocks, .blockCrc = true};
    if (engine.Start(*project) != StartResult::Started)
        return "not started";
    Eventually([&] {
        // The clock stands while the device is being asked.
        engine.clock.Advance(GetDevice(index).pollStart ? 0 : 0.125);
        engine.Pass();
        return project->run.scanCount >= Scans;
    });
    const int channels = project->channels.Count();
    engine.Stop(*project);
    const DecodedFile file = DataFileDecoder({.channels = channels}).Decode(ReadTestFile(TestPath("Plant.dat")));
    if (file.blocks.empty())
        return QString::fromStdString("nothing recorded " + file.fault);
    QStringList cells;
    for (const std::optional<DecodedValue>& cell : file.blocks.back().values)
        cells += cell->status == 0 ? QString::number(cell->value) : QString("(%1)").arg(cell->status);
    return cells.join(' ');
}
