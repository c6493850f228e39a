#pragma once

// The blocks of imported scans. On the thread that builds the project. Importers use them through `ImportedProject`.

#include "common/time/time_value.h"
#include "engine/project/import/import_options.h"
#include "engine/project/model/channels/channel_value.h"

#include <QByteArray>

#include <span>

class CProject;
struct DataFormat;

using ImportCells = std::span<const ScanChannelInfo>;

/// Appends one fixed block, in the project's format, to the bytes of a data file.
void WriteImportScanBlock(const CProject& project, TimeValue time, QByteArray& file, bool first, ImportCells cells);
void AppendFixedBlock(const DataFormat& format, TimeValue time, QByteArray& file, bool first, ImportCells cells);

/// Gives a project that has no channels yet the layout for changed-value blocks of that many.
void PrepareImportBlockBuffer(CProject& project, int channels);
/// A full buffer goes to the save manager. The importer hands over the rest with `FlushChangedValueBlocks`.
void AddImportScanToBlockBuffer(CProject& project, TimeValue time, ImportCells cells, bool first,
                                ImportOptions options);
