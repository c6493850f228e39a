#include "app/core/device_download.h"

#include "app/core/documents.h"
#include "engine/audit/audit_trail.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/table/device_table.h"

std::shared_ptr<CProject> RunDeviceDownload(DeviceCommandBlock& block)
{
    const QString request = block.text;
    ProcessDeviceCommand(nullptr, block);
    if (block.text.isEmpty() || block.text == request)
        return nullptr;
    const std::shared_ptr<CProject> project = OpenDocumentFile(block.text);
    if (project)
        TheAuditTrail().LogProjectAction(AuditAction::DataImported, project.get(), {GetDevice(block.deviceIndex).name});
    return project;
}
