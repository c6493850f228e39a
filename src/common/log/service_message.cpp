#include "common/log/service_message.h"

#include "common/format.h"
#include "common/log/journal.h"
#include "common/log/log.h"
#include "common/log/message_log.h"
#include "common/prompts.h"
#include "common/system/gui_call.h"
#include "common/system/program_state.h"
#include "common/texts.h"

void ServiceMessage(const Text& message)
{
    const QString wording = LoadResourceText(message);
    if (IsUserInterfaceThread() && IsServiceMode())
        WriteTrace(wording, "ServiceMessage");
    ServiceMessageText(wording);
}

void ServiceMessageText(const QString& message)
{
    WriteJournal(message);
    if (!IsUserInterfaceThread())
        return;
    if (!IsServiceMode())
        ShowMessage(text::ZelkServiceMessage, message);
    if (IsServiceMode() || !WorkForOthers::IsOn())
        CollectMessage(message);
}

void ServiceMessageFormat(const Text& format, const QString& argument)
{
    ServiceMessageText(Format(format.wording, argument));
}

QString& CollectedMessages()
{
    static QString messages;
    return messages;
}
