#include "features/plc_editor/plc_geometry.h"
#include "features/plc_editor/plc_router.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {

constexpr int RowHeight = 13;

PLCItem At(int x, int y, PLCItem item)
{
    item.rect = ComputeItemRect(item, x, y);
    return item;
}

/// A source with its pin at (130, 110), and a NOT with its input there.
PLCModule MakeModule(int inputX, int inputY, std::vector<Rect> obstacles = {})
{
    PLCModule module{
        .items = {At(50, 100, {.kind = PLC_ITEM_SOURCE}), At(inputX + 10, inputY - 10, {.functionType = 5})},
        .connections = {{.sourceItem = 0, .targetItem = 1}}};
    for (const Rect& obstacle : obstacles)
        module.items.push_back({.functionType = 5, .rect = obstacle});
    return module;
}

std::vector<Rect> RouteOf(const PLCModule& module)
{
    return RouteConnections(module, RowHeight).at(0).segments;
}

} // namespace

TEST(PlcRouter, GoesStraightOverOneColumnOrRoundAbout)
{
    EXPECT_THAT(RouteOf(MakeModule(290, 110)), ElementsAre(Rect{130, 110, 290, 110}));
    EXPECT_THAT(RouteOf(MakeModule(290, 170)),
                ElementsAre(Rect{130, 110, 200, 110}, Rect{200, 110, 200, 170}, Rect{200, 170, 290, 170}));
    EXPECT_EQ(RouteOf(MakeModule(290, 170, {{195, 130, 201, 140}})).at(1), (Rect{220, 110, 220, 170}));

    const std::vector<Rect> backward = RouteOf(MakeModule(60, 300));
    ASSERT_EQ(backward.size(), 5U);
    EXPECT_EQ(backward[0], (Rect{130, 110, 160, 110}));
    EXPECT_EQ(backward[4].right, 60);

    EXPECT_THAT(RouteOf(MakeModule(290, 170, {{270, 150, 289, 180}})), ElementsAre(Rect{130, 110, 290, 170}))
        << "the input cannot be reached";

    PLCModule wrongPin = MakeModule(290, 110);
    wrongPin.connections.insert(wrongPin.connections.begin(), {.sourceItem = 1, .targetItem = 1, .outputPin = 3});
    const std::vector<PLCELineInfo> routes = RouteConnections(wrongPin, RowHeight);
    ASSERT_EQ(routes.size(), 1U);
    EXPECT_EQ(routes[0].connection, 1);
}

TEST(PlcRouter, WiresRunAlongNoItemAndNoOtherWire)
{
    PLCModule module;
    for (int index = 0; index < 40; ++index)
        module.items.push_back(At(60 + index % 8 * 220, 40 + index / 8 * 200, {.functionType = index % 4}));
    for (int index = 0; index < 32; ++index)
        module.connections.push_back({.sourceItem = index, .targetItem = (index * 7 + 9) % 40, .inputPin = index % 2});

    const std::vector<PLCELineInfo> routes = RouteConnections(module, RowHeight);
    ASSERT_EQ(routes.size(), 32U);
    int found = 0;
    for (const PLCELineInfo& line : routes) {
        if (line.segments.size() == 1 && line.start.y != line.end.y)
            continue;
        ++found;
        EXPECT_EQ((Point{line.segments.front().left, line.segments.front().top}), line.start);
        EXPECT_EQ((Point{line.segments.back().right, line.segments.back().bottom}), line.end);
        for (const Rect& piece : line.segments) {
            const Rect drawn = NormalizedRect(piece);
            const bool isRow = piece.top == piece.bottom;
            EXPECT_TRUE(isRow || piece.left == piece.right);
            for (const PLCItem& item : module.items)
                EXPECT_FALSE(Intersect({drawn.left, drawn.top, drawn.right + 1, drawn.bottom + 1}, item.rect));
            for (const PLCELineInfo& other : routes) {
                for (const Rect& there : other.segments) {
                    const bool isSameWay = isRow ? there.top == there.bottom : there.left == there.right;
                    EXPECT_FALSE(
                        other.start != line.start && isSameWay &&
                        Intersect(isRow ? drawn.Inflated(0, 1) : drawn.Inflated(1, 0),
                                  isRow ? NormalizedRect(there).Inflated(0, 1) : NormalizedRect(there).Inflated(1, 0)));
                }
            }
        }
    }
    EXPECT_GT(found, 20);
}
