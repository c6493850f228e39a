#include "features/import/import_readers.h"

#include "common/files/files.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "engine/audit/audit_trail.h"
#include "engine/project/daf/texts.h"
#include "engine/project/import/imported_project.h"
#include "engine/project/import/texts.h"
#include "features/import/ascii_import.h"
#include "features/import/file_formats.h"
#include "features/import/formats/device_formats.h"
#include "features/import/libraries/library_formats.h"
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

ImportResult Refuse(const QString& filePath, ImportOptions options, Text reason)
{
    WriteTrace(LoadResourceText(reason), filePath);
    if (!options.Has(IMPORT_QUIET))
        ServiceMessage(reason);
    return nullptr;
}

ImportResult Import(ImportFileKind kind, const QString& file, const QString& target, ImportOptions options)
{
    using enum ImportFormat;
    switch (kind.format) {
    case GX:
        return ImportGXFile(file, target, options);
    case DL:
        return ImportDL(file, target, options);
    case DXA: {
        const ImportResult project = ImportDXAFile(file, target, options);
        return project ? project : ImportFX1000File(file, target, options);
    }
    case DXP:
        return ImportDXP(file, target, options);
    case MX:
        return ImportMXFile(file, target, options);
    case XL100:
        return ImportXL100File(file, target, options);
    case Yokogawa:
        return ImportYokogawaFile(kind.deviceType, file, target, options);
    case VR:
        return ImportVRFile(file, target, options);
    case DX:
        return ImportDX(file, target, options);
    case CX:
        return ImportCX(file, target, options);
    case WagoBinary:
        return ImportWagoFile(file, target, options, WagoForm::Binary);
    case WagoText:
        return ImportWagoFile(file, target, options, WagoForm::Text);
    case W32Com:
        return ImportW32Com(file, target, options);
    case GL:
        return ImportGL(file, target, options);
    case MeasurementProtocol:
        return CheckImportTarget(file, target, options) ? ImportMeasurementProtocol(file, target, options) : nullptr;
    case ProjectFile:
        return Refuse(file, options, text::CannotImportProjectFile);
    case Unknown:
        break;
    }
    return Refuse(file, options, text::UnknownFileFormat);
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
    return Import(*kind, filePath, projectPath, options);
}

bool ImportReaders::CompleteRequest(AsciiImportRequest& request)
{
    return CompleteAsciiImportRequest(request);
}

std::shared_ptr<CProject> ImportReaders::ReadTextFile(const AsciiImportRequest& request, bool reportErrors)
{
    return RunAsciiImport(request, reportErrors);
}
