#include "features/settings_sheet/setting_texts.h"

#include "drivers/kit/interface_checks.h"
#include "engine/acquisition/messages/texts.h"
#include "features/alarms/sms/gsm_modem.h"

QStringList MessageGroupNames()
{
    return {LoadResourceText(text::MessageDeviceOk),          "Device error",
            LoadResourceText(text::MessageAutostart),         "File error",
            LoadResourceText(text::MessageSystemInformation), LoadResourceText(text::MessageScriptError)};
}

QStringList AlarmLoggingNames()
{
    return {"None", "Project", "Global", "Project + Global"};
}

QStringList MenuStyleNames()
{
    return {"Off", "Windows", "ZELK"};
}

QStringList DockSideNames()
{
    return {"Top", "Bottom", "Left", "Right"};
}

QStringList BatchClickActionNames()
{
    return {"Load batch", "Open saved window layout", "Open common window layout", "Select window layout"};
}

QStringList DllParameterTypeNames()
{
    return {"double", "float", "long", "string"};
}

QStringList DllReturnTypeNames()
{
    return QStringList{"-----"} + DllParameterTypeNames();
}

std::span<const DefaultFolder> DefaultFolders()
{
    static constexpr DefaultFolder Folders[] = {
        {"Projects:", "Project", false, &ProgramFolders::projects, nullptr},
        {"Templates:", "Template", false, nullptr, &FolderSettings::templates},
        {"Export:", "Export", false, &ProgramFolders::exports, nullptr},
        {"Layouts:", "Layout", false, &ProgramFolders::layouts, nullptr},
        {"Setups:", "Setup", false, &ProgramFolders::setups, nullptr},
        {"Math files:", "Math", false, &ProgramFolders::math, nullptr},
        {"Import:", "Import", false, &ProgramFolders::imports, nullptr},
        {"Scripts:", "Script", false, &ProgramFolders::scripts, nullptr},
        {"Batch sessions:", "Batch session", true, &ProgramFolders::batchSessions, nullptr},
        {"Batch database:", "Batch database", true, &ProgramFolders::batchDatabase, nullptr},
        {"External storage:", "Batch external storage", true, nullptr, &FolderSettings::batchExternalStorage},
    };
    return Folders;
}

std::span<const RecordOption> RecordOptions()
{
    using enum AuditTrailFlag;
    static constexpr RecordOption Options[] = {
        {CommentAfterDeviceSetup, "Force comment for auditrail after sending device setup", "Audittrail setup comment"},
        {CommentAfterProjectChange, "Force comment for auditrail after changing project configuration",
         "Audittrail project configuration comment"},
        {SignOnlyOneLevel, "User can sign only one level", "User can sign only one level"},
        {ImportOnlySameSerialNumber, "Default import only with same serial number",
         "Default import only with same device serial number"},
        {OnlyEncipheredScripts, "Run only encrypted scripts", "Run only encoded scripts"},
        {SignSeveralBatches, "Allow signing of multiple batches in one step", "Multi signing"},
        {CommentToSignBatch, "Force comment to sign batch", "Force comment to sign batch"},
        {ModernFileRequester, "Use modern, but non secure file requester (files can be deleted)",
         "Non secure file requester"},
    };
    return Options;
}

QString SmsInterfaceText(const SmsSettings& sms)
{
    DeviceSettings modem;
    SetModemInterface(modem, sms);
    return FormatDeviceInterface(modem);
}
