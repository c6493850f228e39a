#pragma once

#include "toolkit/dialogs/x_dialog.h"

struct ProjectSettings;

/// The files that a project refers to. Changes `settings` on OK.
class PathDialog : public XDialog {
public:
    enum : int {
        IdFunctionFile = 2804,
        IdBrowseFunctions = 2798,
        IdEditFunctions = 2801,
        IdPolynomialFile = 2808,
        IdBrowsePolynomials = 2811,
        IdEditPolynomials = 2814,
        IdAdditionalFile = 3356,
        IdBrowseAdditional = 4302,
        IdAdditionalActive = 2704,
    };

    PathDialog(ProjectSettings& settings, bool readOnly);
};
