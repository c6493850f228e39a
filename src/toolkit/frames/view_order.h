#pragma once

class XView;

/// Makes it the last one of `AllViews`, in whose order layouts keep their windows. GUI thread.
void PutViewLast(XView& view);
