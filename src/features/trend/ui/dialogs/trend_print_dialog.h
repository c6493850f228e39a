#pragma once

struct TrendPrintOptions;

/// Asks over how many pages a trend is to be printed. False, with the options unchanged, when cancelled. GUI thread.
bool AskTrendPrintOptions(TrendPrintOptions& options);
