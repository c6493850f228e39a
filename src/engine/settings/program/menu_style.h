#pragma once

/// The choice "SMARTMENU:" of the general settings.
enum class MenuStyle {
    Off = 0,     ///< The base style's menus.
    Windows = 1, ///< The program's look in the application font.
    Zelk = 2,    ///< The program's look in its own menu font.
};
