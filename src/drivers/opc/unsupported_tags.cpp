#include "drivers/opc/unsupported_tags.h"

#include "common/connector.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/system/program_state.h"
#include "drivers/kit/management/setup_transfer.h"
#include "engine/acquisition/messages/texts.h"
#include "engine/settings/messages/messages.h"

void ReportUnsupportedTags(int deviceIndex, const QStringList& tags)
{
    if (!IsServiceMode() && IsUserInterfaceThread())
        return Connected<SetupReports>().ShowUnsupportedTags(tags);
    for (const QString& tag : tags)
        AddDeviceMessage(MessageKind::TagNotSupported, Format("(%s) %s", GetDevice(deviceIndex).name, tag),
                         deviceIndex);
    ServiceMessage(text::MessageTagNotSupported);
}
