#pragma once

#include <QString>
#include <QWidget>

#include <functional>
#include <memory>
#include <vector>

/// One window of the gallery.
struct Exhibit {
    /// "group-subject"; also the name of its picture.
    QString name;
    /// Makes the window, ready to be shown.
    std::function<std::unique_ptr<QWidget>()> make;
};

using Exhibits = std::vector<Exhibit>;
