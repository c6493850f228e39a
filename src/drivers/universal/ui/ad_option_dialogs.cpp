#include "drivers/universal/ui/ad_option_dialogs.h"

#include "drivers/universal/ui/texts.h"
#include "engine/settings/files/file_selection.h"
#include "toolkit/lists/dialogs/setting_table_dialog.h"
#include "workbench/texts.h"

namespace {

constexpr int LargestByte = 255;
constexpr int ByteFieldWidth = 6;
constexpr int PathDialogWidth = 460;
constexpr int LongestOutputCommand = 500;

} // namespace

ADSendOptionDialog::ADSendOptionDialog(ADCmdInfo& command, LibraryOption library) : XDialog("Options")
{
    const bool receives = command.type == ADLineType::Receive || command.type == ADLineType::ReadField;
    const Bound<int> endMode{[&command, receives] {
                                 const bool isOffered = receives || command.endMode != ADEndMode::FixedLength;
                                 return static_cast<int>(isOffered ? command.endMode : ADEndMode::None);
                             },
                             [&command](int chosen) { command.endMode = static_cast<ADEndMode>(chosen); }};
    Form group = Body().Group("End of line:");
    const auto modes = group.Radios({}, endMode,
                                    {{IdNoCharacter, "No character"},
                                     {IdCarriageReturn, "CR (carriage return)"},
                                     {IdLineFeed, "LF (line feed)"},
                                     {IdCrLf, "CR+LF"},
                                     {IdCharacter, "Character (1-255)"},
                                     {IdFixed, "Fixed length:"},
                                     {IdHttpGet, "HTTP Get"},
                                     {IdHttpPost, "HTTP Post"}});
    const auto addByte = [&](int id, const char* label, int& value, ADEndMode mode) {
        group.Number(id, label, value)
            .Range(1, LargestByte)
            .Width(ByteFieldWidth)
            .EnabledIf(modes->Button(static_cast<int>(mode)));
    };
    addByte(IdEndCharacter, "Character:", command.endCharacter, ADEndMode::Character);
    if (receives)
        addByte(IdFixedLength, "Length:", command.fixedLength, ADEndMode::FixedLength);
    else
        modes->Button(static_cast<int>(ADEndMode::FixedLength))->hide();

    if (library == LibraryOption::Offered)
        Body().Check(IdCallLibrary, "Call DLL function", FlagBit(command.flags, ADLineFlag::CallLibrary));
    else if (library == LibraryOption::AlwaysOn)
        Body().Check(IdCallLibrary, "Call DLL function").SetEnabled(false)->setChecked(true);
}

DialogADEvaluateOptions::DialogADEvaluateOptions(ADCmdInfo& line) : XDialog("Options")
{
    Body().Check(IdCallLibrary, "Call related DLL function", FlagBit(line.flags, ADLineFlag::CallLibrary));
}

DialogADDll::DialogADDll(ADLibrarySettings& library) : XDialog("Dll settings")
{
    SetInitialSize(PathDialogWidth);
    Body().Check(IdActive, "Active", library.active);
    const auto path = Body().Edit(IdPath, {}, library.path);
    Body().Beside(path).BrowseButton(IdBrowse, [path] {
        if (const QString chosen = SelectLibraryFile(); !chosen.isEmpty())
            path->setText(chosen);
    });
}

void ADEditOutputCommands(ADDeviceSettings& settings)
{
    SettingTable table{.caption = text::GridOutputs,
                       .first = {.values = settings.outputCommands, .heading = text::ADSendCommands},
                       .maxImportLength = LongestOutputCommand,
                       .comboEntries =
                           UiTexts{text::ADNoAnswer, text::ADAnswerWithCarriageReturn, text::ADAnswerWithLineFeed},
                       .comboSelection = static_cast<int>(settings.outputReply)};
    if (!RunSettingTable(table))
        return;
    settings.outputCommands = table.first.values;
    for (FormerRow& row : table.rows) {
        if (row.number >= 0 && row.number < std::ssize(settings.outputRows))
            row = settings.outputRows[row.number]; // edited before
    }
    settings.outputRows = table.rows;
    settings.outputReply = static_cast<ADOutputReply>(std::max(table.comboSelection, 0));
}
