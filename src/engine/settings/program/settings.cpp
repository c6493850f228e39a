#include "engine/settings/program/settings.h"

#include "common/system/program_folders.h"
#include "engine/project/model/texts.h"
#include "engine/settings/published.h"

#include <algorithm>

namespace {

Published<BaseConfigInfo>& PublishedSettings()
{
    static Published<BaseConfigInfo> settings;
    return settings;
}

} // namespace

std::shared_ptr<const BaseConfigInfo> Settings()
{
    return PublishedSettings().Snapshot();
}

void ChangeSettings(const std::function<void(BaseConfigInfo&)>& change)
{
    PublishedSettings().Change(change);
}

bool IsDataAcquisitionServer()
{
    return Settings()->general.operationMode == OperationMode::DataAcquisitionServer;
}

QString ReplaceNetDrive(QString path)
{
    const ProgramFolders folders = GetProgramFolders();
    if (!folders.useReplacements)
        return path;
    for (const W_FileReplacementInfo& pair : folders.replacements) {
        if (!pair.from.isEmpty() && path.startsWith(pair.from, Qt::CaseInsensitive))
            path.replace(0, pair.from.size(), pair.to);
    }
    return path;
}

int DeviceOptions::ErrorsBeforeMessage() const
{
    return ErrorCounts[std::clamp<int>(errorSensitivity, 0, ErrorCounts.size() - 1)];
}

QString GlobalSchedulerTypeName(GlobalSchedulerType type)
{
    return type == GlobalSchedulerType::Script ? LoadResourceText(text::Script) : "Print message window";
}
