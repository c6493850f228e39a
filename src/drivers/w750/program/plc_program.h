#pragma once

#include "common/files/file_result.h"
#include "common/geometry/color.h"
#include "common/geometry/rect.h"

#include <QString>

#include <vector>

// A function-block program for the QORN controller, as the PLC editor draws it. Plain values; one thread at a time.

/// The numbers are stored.
enum PLCItemKind : int {
    PLC_ITEM_FUNCTION = 0,
    PLC_ITEM_SOURCE = 1,      ///< feeds an operand or a constant into the blocks
    PLC_ITEM_DESTINATION = 2, ///< takes a result
    PLC_ITEM_COMMENT = 4,
};

inline constexpr Color DefaultPLCColor = Rgb(220, 230, 255);

struct PLCItem {
    PLCItemKind kind = PLC_ITEM_FUNCTION;
    int functionType = 0; ///< of a block: its place in the catalogue
    int step = 0;         ///< of a block: its place in the order of execution
    QString operand = {}; ///< what a source reads or a destination writes, such as "AI3", "2.5" or "STEP"
    QString comment = {};
    Rect rect = {};
    Color color = DefaultPLCColor;
    bool selected = false; ///< not stored

    /// The pins that its kind and type give it.
    int InputCount() const;
    int OutputCount() const;

    bool operator==(const PLCItem&) const = default;
};

/// A wire. Items are named by their index in the module.
struct PLCItemConnection {
    /// Which pins an end counts; the numbers are stored.
    enum Side : int {
        Input = 0,
        Output = 1,
    };

    int sourceItem = 0;
    int targetItem = 0;
    Side outputSide = Output; ///< of the source's end
    Side inputSide = Input;   ///< of the target's end
    int outputPin = 0;
    int inputPin = 0;
    bool selected = false; ///< not stored

    bool operator==(const PLCItemConnection&) const = default;
};

/// A sheet of the program.
struct PLCModule {
    QString name = {};
    QString steps = {}; ///< when the controller runs its blocks, as in "1,4-6"; empty: always
    std::vector<PLCItem> items = {};
    /// Of several that feed one input, the first counts.
    std::vector<PLCItemConnection> connections = {};

    bool operator==(const PLCModule&) const = default;
};

class PLCProgram {
public:
    static constexpr int DefaultGrid = 10;

    /// Back to one empty module without a path.
    void Reset();
    /// Leaves the program as it is when the file is missing, damaged or of another kind. `Show` tells the user.
    bool Load(const QString& path, ErrorMode errorMode = ErrorMode::Show);
    /// False without a path, or when the file could not be written. Tells the user nothing.
    bool Save(const QString& path);

    /// For a new item: blocks follow the last one of their module.
    int NextStepNumber(PLCItemKind kind, int moduleIndex) const;

    int editorFlag = 0; ///< the editor's own
    QString path;       ///< of the file last read or written
    std::vector<PLCModule> modules{1};
    int gridX = DefaultGrid; ///< in pixels
    int gridY = DefaultGrid;
};
