#include "workbench/project/gap_filling_command.h"

#include "common/log/service_message.h"
#include "common/texts.h"
#include "common/time/clock.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/table/device_table.h"
#include "engine/project/dataops/gaps/manual_gap_filling.h"
#include "engine/project/dataops/texts.h"
#include "engine/project/file/recording_lock.h"
#include "engine/project/model/project.h"
#include "engine/project/scan/time_base.h"
#include "engine/settings/files/file_selection.h"
#include "engine/texts.h"
#include "toolkit/dialogs/time_dialog.h"
#include "workbench/dialogs/small_dialogs.h"
#include "workbench/dialogs/texts.h"
#include "workbench/project/texts.h"

namespace {

std::vector<int> ChooseDevices(const std::vector<int>& devices)
{
    RowsPrompt prompt{.columns = {"#", LoadResourceText(text::Device), LoadResourceText(text::Comment)},
                      .checkBoxes = true};
    for (const int index : devices)
        prompt.rows.append({QString::number(prompt.rows.size() + 1), GetDevice(index).name, GetDevice(index).comment});
    std::vector<int> chosen;
    for (const int row : SelectRows(prompt).value_or(QList<int>()))
        chosen.push_back(devices.at(row));
    return chosen;
}

void Download(CProject& project, const std::vector<int>& devices)
{
    if (!IsGapFillingAfterReconnectOn()) {
        ServiceMessageText("\"TCP/IP gap filling after reconnect\" is switched off in the program settings.");
        return;
    }
    TimeValue end = GetLocalTimeSeconds();
    TimeValue start = end - SecondsPerDay;
    if (!RunTimeDialog(start, end, {.type = static_cast<TimeDialogType>(GetTimeResolution(project))}))
        return;
    end = std::min(end, GetLocalTimeSeconds());
    if (end - start < project.settings.interval.seconds)
        return;
    if (const std::vector<int> chosen = ChooseDevices(devices); !chosen.empty())
        ServiceMessage(RequestGapDownload(project, chosen, {start, end}) ? text::GapDownloadInProgress
                                                                         : text::OperationFailed);
}

void FillFromFiles(CProject& project, bool fromProjects)
{
    DialogGapFillingSettings settings(fromProjects);
    if (settings.DoModal() != IdOk)
        return;
    Flags<GapImportOption> options;
    options.Assign(GapImportOption::Overwrite, settings.replaceAll);
    options.Assign(GapImportOption::OpenPauses, settings.fillTimeStamps);
    if (fromProjects)
        FillGapsFromProjects(project, SelectProjectFiles(), options);
    else if (settings.multi)
        MultiGapFilling(options);
    else
        FillGapsFromDeviceFiles(project, SelectImportFiles(), options);
}

} // namespace

void RunGapFillingCommand(CProject& project)
{
    const std::vector<int> devices = GapCapableDevices(project);
    if (IsRecordedElsewhere(project))
        return Download(project, devices);
    const RequestResult source =
        devices.empty() ? ShowRequestDialog(text::ZelkMessage, text::GapSourceQuestion, text::GapSourceDeviceFile,
                                            text::GapSourceProject)
                        : ShowRequestDialog3(text::ZelkMessage, text::GapSourceQuestion, text::GapSourceDeviceFile,
                                             text::GapSourceDownload, text::GapSourceProject);
    if (source == REQ_ALTERNATIVE)
        Download(project, devices);
    else if (source != REQ_CANCEL)
        FillFromFiles(project, source == REQ_NO);
}
