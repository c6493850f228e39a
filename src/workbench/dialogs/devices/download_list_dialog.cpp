#include "workbench/dialogs/devices/download_list_dialog.h"

#include "common/connector.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/strings/stored_text.h"
#include "common/strings/string_lists.h"
#include "common/system/program_state.h"
#include "common/time/time_text.h"
#include "engine/devices/table/device_gaps.h"
#include "engine/devices/table/device_table.h"
#include "engine/hooks/remote_client.h"
#include "engine/project/change/texts.h"
#include "engine/settings/users/user_access.h"
#include "platform/code_page.h"
#include "toolkit/lists/dialogs/dialog_list.h"
#include "workbench/dialogs/texts.h"

#include <cmath>

namespace {

/// The fields of a line of `FormatDeviceGap`.
enum GapField {
    DeviceField,
    StartField,
    EndField,
    DueField,
    StateField,
    IdField,
    GapFieldCount
};

QStringList QueuedDownloads()
{
    if (IsServiceClient()) {
        const auto reply =
            Connected<RemoteClient>().ZClientSendCommand(LocalServiceConnection, ZSERV_CMD_GET_DOWNLOAD_LISTS);
        return SplitString(FromStoredText(reply.value_or(QByteArray())), '\n');
    }
    return ListDeviceGaps();
}

QString WholeSecondText(const QString& field)
{
    return FormatDateTime(std::trunc(field.toDouble()));
}

} // namespace

DialogDownloadList::DialogDownloadList(QWidget* parent)
    : XDialog("Download information", parent, DialogButtons::Ok), m_list(new DialogListCtrl)
{
    m_list->gridLines = true;
    m_list->stripedRows = true;
    m_list->AddColumn("#", 45);
    m_list->AddColumn(LoadResourceText(text::Device), 100, Qt::AlignHCenter);
    m_list->AddColumn(LoadResourceText(text::DownloadRangeColumn), 290, Qt::AlignHCenter);
    m_list->AddColumn(LoadResourceText(text::StartTime), 140, Qt::AlignHCenter);
    m_list->AddColumn(LoadResourceText(text::DownloadErrorsColumn), 70, Qt::AlignHCenter);
    Body().Add(IdList, m_list);
    AddButton(IdCancelDownloads, "Cancel checked downloads", [this] { OnCancelDownloads(); });
    OkButton()->setText("Close");
    FillList();
}

void DialogDownloadList::FillList()
{
    m_list->DeleteAllRowsAndData();
    m_entries.clear();
    for (const QString& line : QueuedDownloads()) {
        const QStringList fields = SplitString(line, u'\x01', false, GapFieldCount);
        const int device = fields[DeviceField].toInt();
        m_entries.push_back({device, fields[IdField].toInt()});
        const QString range =
            Format("%s - %s", FormatDateTime(fields[StartField].toDouble()), WholeSecondText(fields[EndField]));
        const int row = m_list->AddRow({QString::number(m_entries.size()),
                                        IsConfiguredDevice(device) ? GetDevice(device).name : QString(), range,
                                        WholeSecondText(fields[DueField]), fields[StateField]});
        m_list->SetCellCheck(row, 0, 0);
    }
}

void DialogDownloadList::OnCancelDownloads()
{
    if (!CheckUserRight(Right::StopMeasurement)) {
        ServiceMessage(text::NoRightForAction);
        return;
    }
    QByteArray request;
    for (int row = 0; row < m_list->GetItemCount(); ++row) {
        if (!m_list->IsCellChecked(row, 0))
            continue;
        const DownloadEntry& entry = m_entries[row];
        if (IsServiceClient())
            request += FormatBytes("%d,%d\n", entry.deviceIndex, entry.id);
        else
            RemoveDeviceGapById(entry.id);
    }
    if (!request.isEmpty())
        Connected<RemoteClient>().ZClientSendMessage(LocalServiceConnection, ZSERV_MSG_DOWNLOAD_DEVICE_FILES,
                                                     {.text = request});
    FillList();
}

void ShowDownloadList()
{
    DialogDownloadList().DoModal();
}
