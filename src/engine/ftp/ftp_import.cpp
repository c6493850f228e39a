#include "common/busy.h"
#include "common/connector.h"
#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/files/path_substitutions.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "common/system/program_folders.h"
#include "common/texts.h"
#include "engine/ftp/ftp_file_chooser.h"
#include "engine/ftp/texts.h"
#include "engine/project/import/fetched_files.h"

#include <QScopeGuard>

QString FTPConnection::DownloadAndImport(const QString& folder, const QString& pattern, const QString& localFolder)
{
    FTPFolder tree;
    const bool listed = [&] {
        const WaitCursor waitCursor;
        const MessageWindow window(text::ZelkMessage, text::ReceivingServerInformation);
        return ListFiles(folder, pattern, &tree);
    }();
    if (!listed) {
        ServiceMessage(text::CheckFtpLogin);
        return {};
    }
    const FTPFileChoice choice = Connected<FTPFileChooser>().Choose(tree);
    if (choice.files.empty())
        return {};

    QStringList fetched;
    if (!choice.import) {
        const QString target = localFolder.isEmpty() ? GetProgramFolders().imports : localFolder;
        FetchChosen(choice.files, ApplyPathSubstitutions(target), fetched);
        return {};
    }
    const auto removeFetched = qScopeGuard([&fetched] {
        for (const QString& file : fetched)
            RemoveFile(file);
    });
    return FetchChosen(choice.files, GetTempDirectory(), fetched) ? ImportFetchedFiles(fetched) : QString();
}

bool FTPConnection::FetchChosen(const std::vector<FTPFileInfo>& chosen, const QString& localFolder,
                                QStringList& fetched)
{
    double total = 0;
    for (const FTPFileInfo& file : chosen)
        total += static_cast<double>(file.size);
    std::optional<BusyWindow> window(std::in_place, text::Downloading, total);
    double done = 0;
    const auto restore = qScopeGuard([this, before = onProgress] { onProgress = before; });
    onProgress = [&](std::int64_t bytes) { return window->Update(done + static_cast<double>(bytes)); };

    for (const FTPFileInfo& file : chosen) {
        const QString status = Format("%s (%d/%d)", file.name, fetched.size() + 1, chosen.size());
        WriteTrace(status);
        if (!window->Update(done, status))
            return false;
        const QString localPath = StoreFetchedFile(file.name, localFolder, fetched,
                                                   [&](const QString& path) { return Fetch(file.name, path, false); });
        if (localPath.isEmpty()) {
            window.reset();
            if (!m_cancelled)
                ServiceMessage(text::CheckFtpLogin);
            return false;
        }
        fetched += localPath;
        done += static_cast<double>(file.size);
    }
    return true;
}
