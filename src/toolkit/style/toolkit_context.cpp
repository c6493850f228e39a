#include "toolkit/style/toolkit_context.h"

#include "toolkit/paint/shared_fonts.h"
#include "toolkit/style/toolkit_style.h"

#include <QApplication>

ToolkitContext& TheToolkitContext()
{
    static ToolkitContext context;
    return context;
}

void InstallToolkitStyle()
{
    QApplication::setStyle(new ToolkitStyle);
    QApplication::setFont(DialogFont());
    QApplication::setFont(BoldFont(), "QPushButton");
    QApplication::setFont(BoldFont(), "QTabBar");
}

void InitToolkit(QWidget& mainFrame)
{
    TheToolkitContext().mainFrame = &mainFrame;
}

void ShutdownToolkit()
{
    TheToolkitContext().mainFrame = nullptr;
}

QWidget* DialogOwner(QWidget* parent)
{
    if (parent)
        return parent;
    if (QWidget* modal = QApplication::activeModalWidget())
        return modal;
    return TheToolkitContext().mainFrame;
}
