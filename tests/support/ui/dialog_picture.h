#pragma once

#include <QWidget>

/// With the environment variable, a picture of the dialog is left in that folder.
inline void Grab(QWidget& dialog, const char* name)
{
    if (const QString folder = qEnvironmentVariable("ZELK_TEST_PICTURES"); !folder.isEmpty())
        dialog.grab().save(folder + '/' + name + ".png");
}
