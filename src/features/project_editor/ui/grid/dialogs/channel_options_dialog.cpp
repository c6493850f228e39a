#include "features/project_editor/ui/grid/dialogs/channel_options_dialog.h"

#include "common/texts.h"
#include "features/project_editor/grid_cells.h"

DialogChannelOptions::DialogChannelOptions(ChannelOptions& options) : XDialog("Channel options")
{
    Form type = Body().Group("Channel type:");
    type.Radios({}, options.type, {{IdStandard, "Standard"}, {IdIntegrator, "Integrator"}});
    type.Number(IdMaximum, "Maximum value:", options.integratorMaximum);

    Body().Group("Numeric format:").Choice(IdExponent, "Exponent:", options.numberFormat, FormatNames());

    const auto name = Body().Group("SQL export:").Edit(IdColumnName, "Column name:", options.sqlColumnName);
    name.Unit("(A-Z,0-9,_)").Check([name] { return IsValidSqlColumnName(name->text()); }, text::SyntaxError);
}
