#include "features/settings_sheet/ui/ecs_dialog.h"

#include "engine/settings/files/file_selection.h"
#include "engine/settings/program/base_config_info.h"
#include "workbench/dialogs/settings_controls.h"

namespace {

enum : int {
    IdActive = 2704,
    IdPort = 3866,
    IdModbus = 4355,
    IdAscii = 3851,
    IdNoEnd = 4356,
    IdEndByCharacter = 3692,
    IdEndByLength = 4358,
    IdEndCharacter = 4357,
    IdLength = 3587,
    IdRunScript = 3223,
    IdScript = 3895,
    IdBrowse = 3965
};

constexpr int LastPort = 65535;
constexpr int LastCharacter = 255;
constexpr int DialogWidth = 460;

} // namespace

DialogECS::DialogECS(EcsSettings& settings, QWidget* parent) : XDialog("External control server (ECS)", parent)
{
    SetInitialSize(DialogWidth);
    const auto active = Body().Check(IdActive, "Activate ECS", settings.active);
    Form form = Body().Column().EnabledIf(active);
    form.Number(IdPort, "Listener TCP/IP port:", settings.port).Range(1, LastPort);

    const auto modbus = form.Check(IdModbus, "Modbus TCP");
    const auto ascii = form.Check(IdAscii, "ASCII commands");
    const auto load = [=, &settings] {
        modbus->setChecked(settings.protocol != EcsProtocol::Ascii);
        ascii->setChecked(settings.protocol != EcsProtocol::Modbus);
    };
    const auto store = [=, &settings] {
        const EcsProtocol withAscii = modbus->isChecked() ? EcsProtocol::Both : EcsProtocol::Ascii;
        settings.protocol = ascii->isChecked() ? withAscii : EcsProtocol::Modbus;
    };
    AddExchange(load, store);

    Form end = form.Group("End of a command:").EnabledIf(ascii);
    const auto kinds = end.Radios(
        {}, settings.commandEnd,
        {{IdNoEnd, "None"}, {IdEndByCharacter, "EOL character:"}, {IdEndByLength, "Fixed length:"}}, Qt::Horizontal);
    const auto chosen = [kinds](EcsCommandEnd kind) { return kinds->Button(static_cast<int>(kind)); };
    end.Number(IdEndCharacter, "Character code:", settings.endCharacter)
        .Range(0, LastCharacter)
        .EnabledIf(chosen(EcsCommandEnd::Character));
    end.Number(IdLength, "Length:", settings.commandLength).EnabledIf(chosen(EcsCommandEnd::FixedLength));

    const auto runScript = form.Check(IdRunScript, "Run script file on input", settings.runScript);
    AddPathField(form, IdScript, IdBrowse, {}, settings.script, SelectScriptFile).EnabledIf(runScript);
}
