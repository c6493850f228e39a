#include "features/printing/paint/layout.h"

#include "common/files/file_content.h"
#include "common/files/path_substitutions.h"
#include "toolkit/paint/di_bitmap.h"

#include <QFileInfo>

#include <algorithm>
#include <atomic>

namespace {

constexpr qint64 LargestPictureFile = 256 << 20;

const LayoutItem* FindItem(const Layout& layout, auto matches)
{
    const auto found = std::ranges::find_if(layout.items, matches);
    return found != layout.items.end() ? &*found : nullptr;
}

int FindFramePageFrom(const Layout& layout, int first)
{
    for (int page = first; page <= std::max(layout.PageCount(), 1); ++page) {
        if (layout.CountFrames(page) > 0)
            return page;
    }
    return 0;
}

} // namespace

LogicalFont DefaultLayoutFont(int height)
{
    return {.height = height,
            .weight = LogicalFont::NormalWeight,
            .outPrecision = 3,
            .clipPrecision = 2,
            .quality = 1,
            .pitchAndFamily = 0x22,
            .faceName = QStringLiteral("Tahoma")};
}

void LayoutItem::MoveBy(double dx, double dy)
{
    left += dx;
    right += dx;
    top += dy;
    bottom += dy;
}

bool LayoutItem::EmbedPicture(const QString& path)
{
    // A layout from elsewhere can name anything, a device too.
    if (const QFileInfo file(ToNativePath(path)); !file.isFile() || file.size() > LargestPictureFile)
        return false;
    const std::optional<QByteArray> content = ReadWholeFile(path);
    auto picture = std::make_shared<CDIBitmap>();
    if (!content || !picture->LoadFromBytes(*content))
        return false;
    fileName = path;
    embedded = *content;
    image = std::move(picture);
    return true;
}

int NextFrameId()
{
    static std::atomic<int> counter = 0;
    return ++counter;
}

int Layout::InputFieldCount() const
{
    return static_cast<int>(std::ranges::count(items, LayoutItemType::InputField, &LayoutItem::type));
}

int Layout::CountFrames(int page) const
{
    return static_cast<int>(std::ranges::count_if(items, [&](const LayoutItem& item) {
        return item.IsFrame() && (page == WholeLayout || IsOnPage(item, page));
    }));
}

int Layout::CountMasterFrames() const
{
    return static_cast<int>(std::ranges::count_if(items, &LayoutItem::IsMasterFrame));
}

int Layout::CountLeadingEmptyPages() const
{
    const int first = FindFirstFramePage();
    return first > 0 ? first - 1 : PageCount();
}

int Layout::CountTrailingEmptyPages() const
{
    return std::max(PageCount() - std::max(FindLastFramePage(), 1), 0);
}

int Layout::FindFirstFramePage() const
{
    return FindFramePageFrom(*this, 1);
}

int Layout::FindLastFramePage() const
{
    int page = std::max(PageCount(), 1);
    while (page > 0 && CountFrames(page) == 0)
        --page;
    return page;
}

int Layout::FindContinuationPage() const
{
    const int first = FindFirstFramePage();
    return std::max(FindFramePageFrom(*this, first + 1), first);
}

int Layout::GetFramePage(int frameId) const
{
    const LayoutItem* frame = FindItem(*this, [frameId](const LayoutItem& item) {
        return item.IsFrame() && (frameId == 0 || item.frameId == frameId);
    });
    return frame ? frame->page : 1;
}

int Layout::GetFirstFramePage() const
{
    const LayoutItem* frame = GetMasterFrame();
    return frame ? frame->page : 1;
}

const LayoutItem* Layout::GetMasterFrame() const
{
    return FindItem(*this, &LayoutItem::IsMasterFrame);
}

const LayoutItem* Layout::FindFrame(int page, int frameId) const
{
    return FindItem(*this, [&](const LayoutItem& item) {
        return frameId != 0 ? item.IsFrame() && item.frameId == frameId
                            : item.IsMasterFrame() && IsOnPage(item, std::min(page, PageCount()));
    });
}

int Layout::MapPageNumber(int page, int total) const
{
    if (PageCount() <= 1 || page == 1)
        return 1;
    if (page <= CountLeadingEmptyPages())
        return page;
    if (page > total - CountTrailingEmptyPages())
        return PageCount() - (total - page);
    return page > FindFirstFramePage() ? FindContinuationPage() : FindFirstFramePage();
}
