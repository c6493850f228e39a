#include "drivers/w750/qorn/program_upload.h"

#include "common/busy.h"
#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/texts.h"
#include "engine/devices/table/device_table.h"
#include "engine/ftp/ftp_connection.h"
#include "engine/ftp/texts.h"
#include "engine/project/dataops/texts.h"
#include "engine/settings/files/file_selection.h"

namespace {

struct ProgramFile {
    QString local;
    QString remote;
};

/// All files of the program, in the order in which they are sent.
std::vector<ProgramFile> CollectFiles(const QString& program, const QString& checkFile, bool isApplication, bool isPfc)
{
    if (!isApplication) {
        const QString folder = isPfc ? "/home/codesys/" : "A:\\PLC\\";
        return {{program, folder + "DEFAULT.PRG"}, {checkFile, folder + "DEFAULT.CHK"}};
    }
    const QString folder = isPfc ? "/home/codesys_root/PlcLogic/QORN/" : "A:\\PLC\\";
    const QString pageFolder = isPfc ? "/home/codesys_root/PlcLogic/visu/" : "\\";
    std::vector<ProgramFile> files = {{program, folder + "QORN.app"}, {checkFile, folder + "QORN.crc"}};
    QStringList pages;
    GetSpecificFiles(pages, JoinPath(GetFileDirectory(program), "PlcLogic\\visu"), "*.*", {.sort = FileSort::ByName});
    for (const QString& page : pages)
        files.push_back({page, pageFolder + GetFileNameOfPath(page)});
    return files;
}

} // namespace

void UploadQornPlcProgram(int index, const W750DeviceInfo& settings)
{
    const QString program = SelectFile({}, "QORN-PLC-Files", "*.prg;*.app");
    if (program.isEmpty())
        return;
    const bool isApplication = program.endsWith(".APP", Qt::CaseInsensitive);
    const QString checkFile = ReplaceFileExtension(program, isApplication ? "crc" : "chk");
    if (!FileExists(checkFile))
        return ServiceMessageText(Format("%s: %s", text::NotFound, checkFile));

    const WaitCursor waitCursor;
    FTPConnection ftp;
    if (!ftp.Open(GetDevice(index).netAddress, settings.ftpPort, settings.loginUser, settings.loginPassword))
        return ServiceMessage(text::CheckFtpLogin);
    const bool isPfc = W750IsPfc(settings.controllerCode);
    if (isApplication && isPfc) {
        // They may be there already.
        ftp.CreateDirectory("/home/codesys_root/PlcLogic/QORN");
        ftp.CreateDirectory("/home/codesys_root/PlcLogic/visu");
    }
    const std::vector<ProgramFile> files = CollectFiles(program, checkFile, isApplication, isPfc);
    const bool isSent =
        std::ranges::all_of(files, [&ftp](const ProgramFile& file) { return ftp.UploadFile(file.local, file.remote); });
    ftp.Close();
    ServiceMessage(isSent ? text::OperationFinished : text::OperationFailed);
}
