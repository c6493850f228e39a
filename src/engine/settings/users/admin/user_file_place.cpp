#include "engine/settings/users/admin/user_file_place.h"

#include "common/busy.h"
#include "common/connector.h"
#include "common/files/files.h"
#include "common/format.h"
#include "common/prompts.h"
#include "engine/hooks/krs_client.h"
#include "engine/project/runtime/texts.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/log_folders.h"
#include "engine/settings/users/admin/user_file_change.h"
#include "engine/settings/users/user_file.h"

#include "common/texts.h"

namespace {

void Publish(const UserFileSettings& place)
{
    ChangeSettings([&](BaseConfigInfo& settings) { settings.userFile = place; });
}

QString DescribePlace(const UserFileSettings& place)
{
    if (place.useKrs)
        return Format("%s--> %s", "Use KRS on computer", place.krsComputerName);
    if (place.useSharedFolder)
        return Format("%s--> %s", "Use network directory", place.sharedFolder);
    return LoadResourceText(text::Local);
}

bool ConfirmOtherAdministration()
{
    return AskQuestion("The complete user administration, logins and passwords will now be loaded from the specified "
                       "location.") == REQ_CONFIRMED;
}

/// From the records in force, at the place that the settings name.
bool OfferNewUserFile()
{
    if (ShowRequestDialog(text::ZelkMessage, "No userfile found. Should ZELK create a new one?", text::Yes, text::No) !=
        REQ_YES)
        return false;
    if (WriteUserFile() && WriteUserHistoryFile())
        return true;
    ShowMessage(CannotWriteUserFile);
    return false;
}

bool MoveToFolder(const UserFileSettings& wanted, const UserFileSettings& old)
{
    Connected<KRSClient>().ClearError();
    if (!old.useSharedFolder && !ConfirmOtherAdministration())
        return false;
    if (wanted.sharedFolder != UserFileFolder())
        SetUseBackupUserFile(false);
    Publish(wanted);
    return FileExists(UserFilePath()) || OfferNewUserFile();
}

bool Reconnect()
{
    const WaitCursor wait;
    Connected<KRSClient>().Disconnect();
    return Connected<KRSClient>().Connect();
}

bool FindUserFileAtServer(UserFileMove& move, bool otherComputer)
{
    const std::optional<bool> present = Connected<KRSClient>().QueryUserFile();
    if (!present) {
        ShowMessage("Cannot get user file");
        return true;
    }
    move.userFileMoved = otherComputer;
    if (*present)
        return true;
    SetUseBackupUserFile(false);
    return OfferNewUserFile();
}

bool MoveToServer(const UserFileSettings& wanted, const UserFileSettings& old, UserFileMove& move)
{
    const bool otherComputer = wanted.krsComputerName != old.krsComputerName;
    if (old.useKrs && !otherComputer && wanted.krsPort == old.krsPort)
        return true;
    if (!ConfirmOtherAdministration())
        return false;
    Publish(wanted);
    move.connectionFailed = !Reconnect();
    if (move.connectionFailed)
        ShowMessage(Format("Connection to KRS on computer <%s> failed!", wanted.krsComputerName));
    else if (FindUserFileAtServer(move, otherComputer))
        return true;

    Publish(old);
    if (old.useKrs)
        Reconnect();
    else
        Connected<KRSClient>().Disconnect();
    return false;
}

} // namespace

UserFileMove MoveUserFile(const UserFileSettings& wanted)
{
    const UserFileSettings old = Settings()->userFile;
    const QString oldPath = UserFilePath();
    const bool wasOnBackup = IsUsingBackupUserFile();

    UserFileMove move;
    move.accepted =
        wanted.useKrs ? MoveToServer(wanted, old, move) : !wanted.useSharedFolder || MoveToFolder(wanted, old);
    if (!move.accepted) {
        Publish(old);
        SetUseBackupUserFile(wasOnBackup);
        return {.connectionFailed = move.connectionFailed};
    }
    Publish(wanted);
    if (old.useKrs && !wanted.useKrs)
        Connected<KRSClient>().Disconnect();
    move.settingsChanged = wanted.useSharedFolder != old.useSharedFolder || wanted.useKrs != old.useKrs;
    move.userFileMoved = move.userFileMoved || UserFilePath() != oldPath;
    InitLogFolders();
    if (DescribePlace(wanted) != DescribePlace(old))
        AuditAdministration(
            Format("User administration file changed: %s (%s)", DescribePlace(wanted), DescribePlace(old)));
    return move;
}
