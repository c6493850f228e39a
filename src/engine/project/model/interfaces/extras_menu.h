#pragma once

/// The part of the main menu that changes while the program runs, with the recent files and the entries of plug-ins:
/// `Connected<ExtrasMenu>()`. Unconnected, there is none. GUI thread only.
class ExtrasMenu {
public:
    virtual ~ExtrasMenu() = default;

    virtual void UpdateExtrasMenu() {}
};
