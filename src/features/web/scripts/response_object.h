#pragma once

#include "features/vbscript/values/value.h"
#include "features/web/scripts/cookies.h"

#include <functional>
#include <memory>

/// What one run of a script has to say to a browser. The GUI thread's until the run has ended.
struct ScriptResponse {
    CCookieCollection cookies;
    bool buffer = true; ///< output is collected whole, whatever this says
    QString output;
    QString redirectUrl;
    bool outputEnabled = true;
};

/// What scripts know as "Response". It works on whichever response `current` gives. GUI thread.
vbs::Value MakeResponseObject(std::function<std::shared_ptr<ScriptResponse>()> current);
