#pragma once

#include "features/screens/button_actions.h"
#include "toolkit/dialogs/x_dialog.h"

// The small dialogs of the screen editor and of a button's actions. GUI thread only.

class DialogSWPageConfig : public XDialog {
public:
    enum {
        IdTitle = 3726,
        IdJumpPage = 4397
    };

    explicit DialogSWPageConfig(const SWPageInfo& preset);

    SWPageInfo page;
};

class DialogSWScriptOptions : public XDialog {
public:
    enum {
        IdInformation = 2957,
        IdLocal = 3036,
        IdServer = 4322
    };

    /// OK writes into `action`.
    explicit DialogSWScriptOptions(SWActionInfo& action);
};

/// Which resource analysis a button opens, and for which time.
class DialogSWBARA : public XDialog {
public:
    enum {
        IdAsk = 2672,
        IdFixed = 2675,
        IdAnalysis = 3134,
        IdTime = 3687,
        IdSetTime = 3691
    };

    DialogSWBARA(const CProject& project, const QString& presetName, AnalysisTimeChoice preset);

    QString name;
    AnalysisTimeChoice choice;
};
