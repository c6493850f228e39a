#pragma once

// Include this last in a source file whose code runs while a formula is evaluated. Evaluation learns of faults from
// the floating-point flags, so the compiler must not compute ahead a division that a condition guards.
#pragma clang fp exceptions(maytrap)
