#include "drivers/w750/w750_changes.h"

#include "common/format.h"
#include "drivers/w750/ui/texts.h"
#include "engine/devices/texts.h"

#include <tuple>

namespace {

QString OnOff(bool on)
{
    return LoadResourceText(on ? text::On : text::Off);
}

bool HasOtherRange(const DeviceScalingInfo& first, const DeviceScalingInfo& second)
{
    const auto range = [](const DeviceScalingInfo& scaling) {
        return std::tie(scaling.x1, scaling.y1, scaling.x2, scaling.y2);
    };
    return range(first) != range(second);
}

} // namespace

QStringList DescribeW750Changes(const W750DeviceInfo& before, const W750DeviceInfo& now)
{
    QStringList changes;
    const auto differ = [&](auto... fields) { return ((now.*fields != before.*fields) || ...); };
    using Info = W750DeviceInfo;
    if (differ(&Info::autoBackup, &Info::backupSampleRate, &Info::backupFileSize, &Info::lowDiskSpaceAction))
        changes += Format(text::QornBackupChanged, OnOff(now.autoBackup), OnOff(before.autoBackup),
                          now.backupSampleRate, before.backupSampleRate, now.backupFileSize, before.backupFileSize,
                          now.lowDiskSpaceAction, before.lowDiskSpaceAction);
    if (differ(&Info::ftpUploadEnabled, &Info::ftpUploadServer, &Info::ftpUploadPort, &Info::ftpUploadDirectory))
        changes += Format(text::QornUploadChanged, OnOff(now.ftpUploadEnabled), OnOff(before.ftpUploadEnabled),
                          now.ftpUploadServer, before.ftpUploadServer, now.ftpUploadPort, before.ftpUploadPort,
                          now.ftpUploadDirectory, before.ftpUploadDirectory);
    if (differ(&Info::ftpUploadUser, &Info::ftpUploadPassword))
        changes += LoadResourceText(text::QornUploadLoginChanged);
    // The only text with the old value first.
    if (differ(&Info::loginUser, &Info::loginPassword, &Info::ftpPort))
        changes += Format(text::W750FtpLoginChanged, before.ftpPort, now.ftpPort);
    if (differ(&Info::useSetupFunctions, &Info::mathChannels, &Info::commandFile))
        changes += Format(text::QornProgramChanged, OnOff(now.useSetupFunctions), OnOff(before.useSetupFunctions),
                          OnOff(now.mathChannels), OnOff(before.mathChannels), now.commandFile, before.commandFile);
    if (differ(&Info::qornPassword))
        changes += LoadResourceText(text::QornPasswordSettingChanged);
    if (now.userScalings.size() != before.userScalings.size())
        return changes;
    for (std::size_t i = 0; i < now.userScalings.size(); ++i) {
        const DeviceScalingInfo& scaling = now.userScalings[i];
        const DeviceScalingInfo& old = before.userScalings[i];
        if (HasOtherRange(scaling, old))
            changes += Format(text::W750ScalingChanged, i + 1, scaling.x1, old.x1, scaling.y1, old.y1, scaling.x2,
                              old.x2, scaling.y2, old.y2);
    }
    return changes;
}
