#include "toolkit/paint/shared_fonts.h"

#include "toolkit/paint/fonts.h"

namespace {

struct SharedFonts {
    SharedFonts(const char* face, int largeBoldHeight, int largeHeight)
        : bold(MakeFont(face, NormalHeight, LogicalFont::BoldWeight)), dialog(MakeFont(face, NormalHeight)),
          largeBold(MakeFont(face, largeBoldHeight, LogicalFont::BoldWeight)), large(MakeFont(face, largeHeight))
    {
    }

    static SharedFonts Narrow() { return {"Tahoma", 16, 20}; }
    static SharedFonts Wide() { return {"Verdana", 14, 17}; }

    static constexpr int NormalHeight = 13;

    QFont bold;
    QFont dialog;
    QFont largeBold;
    QFont large;
};

SharedFonts& Fonts()
{
    static SharedFonts fonts = SharedFonts::Narrow();
    return fonts;
}

struct Gradient {
    QColor top;
    QColor bottom;
};

constexpr Gradient GreyGradient{{0xC3, 0xC3, 0xC3}, {0xEB, 0xEB, 0xEB}};
constexpr Gradient BlueGradient{{0xBE, 0xD3, 0xE6}, {0xEC, 0xF2, 0xF9}};

constinit Gradient gradient = GreyGradient;

} // namespace

void ApplyStartUpLook(bool newFont)
{
    gradient = BlueGradient;
    Fonts() = newFont ? SharedFonts::Wide() : SharedFonts::Narrow();
}

const QFont& BoldFont()
{
    return Fonts().bold;
}

const QFont& DialogFont()
{
    return Fonts().dialog;
}

const QFont& LargeBoldFont()
{
    return Fonts().largeBold;
}

const QFont& LargeFont()
{
    return Fonts().large;
}

QColor DialogGradientTop()
{
    return gradient.top;
}

QColor DialogGradientBottom()
{
    return gradient.bottom;
}
