#pragma once

// The language replacement file, language.mlr, with which a site translates or rewords texts and menus. It is in UTF-8
// or code page 1252. LoadResourceText (common/text.h) gives its texts.

#include <QByteArrayView>
#include <QString>

#include <optional>
#include <span>
#include <vector>

struct StringItemInfo {
    int enabled = 0;
    int reserved = 0;
    int textId = 0;
    QString text;
};

/// A top-level item of the main menu bar.
struct MainMenuItemInfo {
    bool present = true; ///< cleared by the main frame when it removes the item
    QString text;        ///< the built-in text
    QString replacement; ///< empty when the file has no line for the item
    int position = 0;    ///< in the bar; the main frame lowers it for each removed item before it
};

struct SubMenuItemInfo {
    int mainIndex = 0; ///< into MainMenuItems()
    int commandId = 0; ///< 0 when the item is named by its path
    QString path;      ///< item texts joined by '/', alternative paths by '~'
    QString replacement;
    int depth = 0; ///< levels of the first path
};

/// Reads language.mlr from the folder; once, at start-up, on the GUI thread. `mainMenuTextIds` are the texts of the
/// menu bar's top-level items. False for a malformed file; a missing one is fine.
bool LoadLanguageReplacementFile(const QString& folder, std::span<const int> mainMenuTextIds);
/// The same for the file's bytes.
bool LoadLanguageReplacements(QByteArrayView content, std::span<const int> mainMenuTextIds);

/// True once a file has been read completely. Any thread.
bool LanguageReplacementActive();
/// The replacement, else the built-in text; empty when neither exists. Any thread.
std::optional<QString> LoadLanguageText(int textId);
/// The built-in text, never its replacement. Any thread.
QString LoadResourceTextBuffer(int textId);

/// In file order. This table and the two below belong to the GUI thread.
const std::vector<StringItemInfo>& StringItems();
std::vector<MainMenuItemInfo>& MainMenuItems();
/// In the order in which to apply them: deeper paths first, entries by command last.
const std::vector<SubMenuItemInfo>& SubMenuItems();
