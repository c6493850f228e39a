#include "engine/settings/program/settings.h"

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

int DeviceOptions::ErrorsBeforeMessage() const
{
    return ErrorCounts[std::clamp<int>(errorSensitivity, 0, ErrorCounts.size() - 1)];
}

QString GlobalSchedulerTypeName(GlobalSchedulerType type)
{
    return type == GlobalSchedulerType::Script ? LoadResourceText(text::Script) : "Print message window";
}
