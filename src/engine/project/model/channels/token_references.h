#pragma once

#include "engine/project/model/channels/formula_references.h"

/// Rewrites the channel numbers in the tokens of a text, such as "$M(3)" and "$S3MAX".
QString RewriteTokenReferences(const QString& text, const ChannelRenumbering& renumber);
