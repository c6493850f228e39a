#include "features/project_editor/ui/math/polynom_import_dialog.h"

#include "common/format.h"
#include "toolkit/forms/form_table.h"

DialogPolynomImport::DialogPolynomImport(PolynomialImportSettings& settings) : XDialog("Import polynomial file")
{
    constexpr int MaxLines = 10000;
    constexpr int MaxCharacters = 1000;
    constexpr int MaxCode = 255;
    constexpr int ColumnsPerRow = 6;

    Form form = Body();
    form.Number(IdLinesToSkip, "Number of lines to skip (header):", settings.linesToSkip).Range(0, MaxLines);
    form.Number(IdCharactersToSkip, "Number of characters to skip at start of line:", settings.charactersToSkip)
        .Range(0, MaxCharacters);
    form.Number(IdEndOfLine, "End of line character:", settings.endOfLine).Range(1, MaxCode);
    form.Choice(IdDecimal, "Decimal character:", settings.decimalComma, {".", ","}).Width(5);
    form.Number(IdDelimiter, "Delimiter:", settings.delimiter).Range(1, MaxCode).Unit("(,=44) (;=59) (Tab=9)");
    const auto from =
        form.Number(IdFrom, "Replace polynomials from:", settings.firstPolynomial).Range(1, FormulaTableSize);
    form.Beside(from).Number(IdTo, "To:", settings.lastPolynomial).Range(1, FormulaTableSize);

    QStringList contents{"None"};
    for (int power = 0; power < PolynomialRecord::MaxCoefficients; ++power)
        contents += Format("a%d", power);
    contents += "Comment";
    FormTable table(*this, form.Group("Line format:"));
    for (int column = 0; column < PolynomialImportSettings::ColumnCount; ++column) {
        table.Cell(column / ColumnsPerRow, column % ColumnsPerRow)
            .Choice(IdFirstColumn + column, {}, settings.columns[column], contents);
    }
}
