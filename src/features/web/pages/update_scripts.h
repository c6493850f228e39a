#pragma once

// The scripts that keep a served page alive in the browser. Any thread. Page texts hold one byte in each character.

#include <QString>

#include <vector>

/// A live text. Its place in the page's list is the number in its element's id.
struct WSAjaxItem {
    int valueCode = 0;
    QString projectKey;
};

enum class ImageRefresh {
    EveryPoll = 0,
    OnRequest = 1, ///< when the server says so, and once a minute
};

/// A generated image that is fetched again and again.
struct WSImageInfo {
    int id = 0;
    QString name; ///< without the extension
    ImageRefresh refreshMode = ImageRefresh::EveryPoll;
};

/// For the inside of a script's string, in either kind of quotes.
QString EscapeForScript(const QString& text);

/// Behind the page's body tag, if it has one.
void InsertButtonScript(QString& page);
/// Before the end of the page's body, if that is marked.
void InsertPollingScript(QString& page, const std::vector<WSAjaxItem>& items, const std::vector<WSImageInfo>& images,
                         float periodSeconds);
