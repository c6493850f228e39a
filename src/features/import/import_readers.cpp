#include "features/import/import_readers.h"

#include "common/files/files.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "engine/audit/audit_trail.h"
#include "engine/project/daf/texts.h"
#include "engine/project/import/imported_project.h"
#include "engine/project/import/texts.h"
#include "features/import/ascii_import.h"
#include "features/import/file_formats.h"
#include "features/import/measurement_protocol.h"

namespace {

constexpr int ImportTraceCategory = 1200;
constexpr int OpenPauseMilliseconds = 2000;
constexpr int OpenRetries = 30;

void Trace(const char* step)
{
    TraceCategory(ImportTraceCategory, step);
}

/// Nothing when the file cannot be opened.
std::optional<ImportFileKind> Recognise(const QString& filePath)
{
    Trace("Import2");
    if (const std::optional<ImportFormat> format = RecogniseImportPath(filePath))
        return ImportFileKind{*format};
    File file = OpenFileSharedRetry(filePath, OpenMode::Read, Share::DenyWrite, ErrorMode::Silent,
                                    OpenPauseMilliseconds, OpenRetries);
    if (!file) {
        WriteTrace(QString::number(platform::LastErrorCode()), "Import open error");
        return std::nullopt;
    }
    Trace("Import3");
    return RecogniseImportHeader(file.Read(ImportHeaderSize), TheAuditTrail().IsActive());
}

QString RefusalOf(ImportFileKind kind)
{
    if (kind.format == ImportFormat::ProjectFile)
        return LoadResourceText(text::CannotImportProjectFile);
    if (kind.format == ImportFormat::Unknown)
        return LoadResourceText(text::UnknownFileFormat);
    return Format("This version of ZELK cannot import %s files.", NameOfImportKind(kind));
}

} // namespace

std::shared_ptr<CProject> ImportReaders::ReadDataFile(const QString& filePath, const QString& projectPath,
                                                      ImportOptions options)
{
    Trace("Import1");
    const std::optional<ImportFileKind> kind = Recognise(filePath);
    if (!kind)
        return nullptr;
    Trace("Import4");
    if (kind->format == ImportFormat::MeasurementProtocol) {
        return CheckImportTarget(filePath, projectPath, options)
                   ? ImportMeasurementProtocol(filePath, projectPath, options)
                   : nullptr;
    }
    WriteTrace(RefusalOf(*kind), filePath);
    if (!options.Has(IMPORT_QUIET))
        ServiceMessageText(RefusalOf(*kind));
    return nullptr;
}

bool ImportReaders::CompleteRequest(AsciiImportRequest& request)
{
    return CompleteAsciiImportRequest(request);
}

std::shared_ptr<CProject> ImportReaders::ReadTextFile(const AsciiImportRequest& request, bool reportErrors)
{
    return RunAsciiImport(request, reportErrors);
}
