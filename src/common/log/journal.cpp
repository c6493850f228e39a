#include "common/log/journal.h"

#include "common/system/program_state.h"

#include <cstdio>

void WriteStandardError(const QString& text)
{
    if (const QString line = text.simplified(); !line.isEmpty())
        std::fprintf(stderr, "zelk: %s\n", line.toUtf8().constData());
}

void WriteJournal(const QString& text)
{
    if (IsServiceMode())
        WriteStandardError(text);
}
