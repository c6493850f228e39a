#include "workbench/dialogs/font_choice.h"

#include "toolkit/paint/fonts.h"
#include "workbench/dialogs/small_dialogs.h"

#include <QFontDialog>

bool ChooseFontAndColor(LogicalFont& font, Color& color)
{
    constexpr int IdColor = 1139;
    XDialog dialog("Font");
    auto* chooser = new QFontDialog;
    chooser->setOptions(QFontDialog::NoButtons | QFontDialog::DontUseNativeDialog);
    chooser->setWindowFlags(Qt::Widget);
    chooser->setSizeGripEnabled(false);
    QFont initial = MakeFont(font);
    initial.setPointSize(qRound(QFontInfo(initial).pointSizeF()));
    // The list would take its first style for a weight that the face lacks.
    initial.setStyleName(QFontInfo(initial).styleName());
    chooser->setCurrentFont(initial);
    // The embedded dialog takes Return and Escape for itself.
    QObject::connect(chooser, &QDialog::accepted, &dialog, &XDialog::accept);
    QObject::connect(chooser, &QDialog::rejected, &dialog, &XDialog::reject);
    dialog.Body().Add(NoId, chooser);
    dialog.Body().Colour(IdColor, "&Color:", color);
    if (dialog.DoModal() != IdOk)
        return false;
    font = ToLogicalFont(chooser->currentFont(), dialog.logicalDpiY());
    return true;
}

int TenthsOfPoints(const LogicalFont& font, int dotsPerInch)
{
    constexpr int TenthsOfPointPerInch = 720;
    return std::abs(font.height) * TenthsOfPointPerInch / dotsPerInch;
}
