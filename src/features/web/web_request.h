#pragma once

#include "engine/settings/login/login_guard.h"
#include "features/web/gui_calls.h"
#include "features/web/http/http_message.h"
#include "features/web/pages/image_names.h"
#include "features/web/scripts/web_scripts.h"
#include "features/web/web_projects.h"
#include "features/web/web_sessions.h"

/// Gives the encoded picture; nothing when the name is to be looked for among the files after all. It does as much as
/// it can on the thread of the request, which the windows need not wait for.
using PageImagePainter = std::function<std::optional<QByteArray>(const PageImage&, const WebUser&, GuiCalls&)>;

/// What all requests share.
struct WebServerParts {
    WebSessions sessions;
    LoginGuard logins;
    WebScripts scripts;
    GuiCalls gui;
    PageImagePainter paintImage;
    std::mutex imageLock; ///< one picture at a time, so that the GUI thread does its own work in between
};

/// On the thread of the request's connection.
HttpAnswer AnswerWebRequest(const HttpRequest& request, WebServerParts& server);
