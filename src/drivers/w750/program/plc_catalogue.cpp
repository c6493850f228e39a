#include "drivers/w750/program/plc_catalogue.h"

std::span<const PLCFunction> PLCFunctionCatalogue()
{
    static constexpr PLCFunction functions[] = {
        {"SCALE", 3, 1, 1, "x;m;b", "o"},
        {">=", 4, 1, 2, "1;2;x;y", "o"},
        {"=", 4, 1, 11, "1;2;x;y", "o"},
        {"AND", 2, 1, 3, "1;2", "o"},
        {"OR", 2, 1, 4, "1;2", "o"},
        {"NOT", 1, 1, 5, "x", "o"},
        {"XOR", 2, 1, 14, "1;2", "o"},
        {"LIMITER", 3, 1, 6, "x;low;high", "o"},
        {"BLINKER", 3, 1, 7, "en;th;tl", "o"},
        {"TON", 3, 2, 8, "en;t;ar", "q;et"},
        {"RS", 2, 1, 9, "s;r", "o"},
        {"Counter", 5, 3, 10, "up;down;reset;load;pv", "cv;qu;qd"},
        {"R-TRIG", 1, 1, 12, "x", "o"},
        {"F-TRIG", 1, 1, 13, "x", "o"},
        {"ROLB", 2, 1, 15, "x;n", "o"},
        {"ROLW", 2, 1, 16, "x;n", "o"},
        {"ROLD", 2, 1, 17, "x;n", "o"},
        {"RORB", 2, 1, 18, "x;n", "o"},
        {"RORW", 2, 1, 19, "x;n", "o"},
        {"RORD", 2, 1, 20, "x;n", "o"},
        {"PID", 11, 3, 100, "x;sp;kp;tn;tv;yman;yoff;ymin;ymax;manual;reset", "o;la;err"},
        {"AVERAGE", 3, 1, 120, "x;t;n", "o"},
        {"WATCHDOG", 5, 2, 250, "en;set;t;diff;def", "o;cn"},
        {"CLOCK", 1, 1, 254, "x", "o"},
        {"REDIRECT", 1, 1, 255, "x", "o"},
        {"AND8", 8, 1, 21, "1;2;3;4;5;6;7;8", "o"},
        {"OR8", 8, 1, 22, "1;2;3;4;5;6;7;8", "o"},
        {"ADD", 2, 1, 23, "x;y", "o"},
        {"SUB", 2, 1, 24, "x;y", "o"},
        {"MUL", 2, 1, 25, "x;y", "o"},
        {"DIV", 2, 1, 26, "x;y", "o"},
        {"SCALE2", 5, 1, 27, "x;x1;y1;x2;y2", "o"},
    };
    return functions;
}

const PLCFunction* FindPLCFunction(int type)
{
    const std::span<const PLCFunction> functions = PLCFunctionCatalogue();
    return type >= 0 && type < std::ssize(functions) ? &functions[static_cast<std::size_t>(type)] : nullptr;
}
