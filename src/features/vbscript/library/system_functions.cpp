#include "features/vbscript/language/runtime.h"
#include "features/vbscript/library/library.h"
#include "features/vbscript/objects/objects.h"
#include "features/vbscript/values/conversions.h"
#include "features/vbscript/values/dates.h"
#include "features/vbscript/values/locale.h"

#include "common/preset_buttons.h"

namespace vbs {

namespace {

constexpr char DefaultCaption[] = "VBScript";

/// An object's default value, or the object itself if it has none.
Value Inspected(const Value& value)
{
    try {
        return ToPlain(value);
    } catch (const Error&) {
        return value;
    }
}

Value IsNumeric(Arguments a)
{
    const Value value = Inspected(a[0]);
    if (value.Is(Type::String))
        return ParseNumber(value.Text()).has_value();
    return value.GetType() <= Type::Byte && !value.Is(Type::Null) && !value.Is(Type::Date) && !value.Is(Type::Missing);
}

Value IsDate(Arguments a)
{
    const Value value = Inspected(a[0]);
    return value.Is(Type::Date) || (value.Is(Type::String) && ParseDate(value.Text()));
}

int SizeOfDimension(Arguments a)
{
    if (!a[0].Is(Type::Array))
        Raise(Fault::TypeMismatch);
    const int dimension = LongOr(a, 1, 1);
    if (dimension < 1 || dimension > std::ssize(a[0].AsArray().sizes))
        Raise(Fault::SubscriptOutOfRange);
    return a[0].AsArray().sizes[dimension - 1];
}

Value LBound(Arguments a)
{
    SizeOfDimension(a);
    return 0;
}

Value SetLocale(Arguments a)
{
    const QString wanted = TextOr(a, 0);
    const bool isDefault = wanted.isEmpty() || wanted == "0" || wanted == "1024" || wanted == "2048";
    const std::optional<Locale> locale = isDefault ? UserLocale() : FindLocale(wanted);
    if (!locale)
        Raise(Fault::LocaleNotSupported);
    return std::exchange(CurrentLocale(), *locale).id;
}

template <bool Global>
Value Execute(Arguments a)
{
    Runtime::Current().Execute(ToText(a[0]), Global);
    return {};
}

enum Answer {
    Ok = 1,
    Cancel,
    Abort,
    Retry,
    Ignore,
    Yes,
    No
};

struct ButtonSet {
    std::vector<Answer> buttons; ///< beside Cancel
    Answer dismissed;            ///< also when there is nobody to ask
};

Value MsgBox(Arguments a)
{
    static const ButtonSet sets[] = {{{Ok}, Ok},          {{Ok}, Cancel},  {{Abort, Retry, Ignore}, Abort},
                                     {{Yes, No}, Cancel}, {{Yes, No}, No}, {{Retry}, Cancel}};
    constexpr const char* Labels[] = {"", "OK", "Cancel", "Abort", "Retry", "Ignore", "Yes", "No"};
    constexpr PromptIcon Icons[] = {PromptIcon::None, PromptIcon::Error, PromptIcon::Question, PromptIcon::Warning,
                                    PromptIcon::Information};
    const auto style = static_cast<unsigned>(LongOr(a, 1, 0));
    const ButtonSet& set = sets[style % 16 < std::size(sets) ? style % 16 : 0];
    RequestOptions options{RequestStyle::LeftAligned, Icons[style / 16 % 8 < std::size(Icons) ? style / 16 % 8 : 0]};
    options.style.Assign(RequestStyle::NoCancel, set.dismissed != Cancel);
    options.style.Assign(SecondButtonPreset, style / 0x100 % 16 == 1);
    options.style.Assign(ThirdButtonPreset, style / 0x100 % 16 == 2);
    const QString caption = TextOr(a, 2, DefaultCaption);
    const QString text = ToText(a[0]);
    const auto label = [&](std::size_t index) { return index < set.buttons.size() ? Labels[set.buttons[index]] : ""; };
    const RequestResult result = set.buttons.size() == 3
                                     ? ShowRequestDialog3(caption, text, label(0), label(1), label(2), options)
                                     : ShowRequestDialog(caption, text, label(0), label(1), options);
    return static_cast<std::int16_t>(result == REQ_YES           ? set.buttons.front()
                                     : result == REQ_ALTERNATIVE ? set.buttons[set.buttons.size() / 2]
                                     : result == REQ_NO          ? set.buttons.back()
                                                                 : set.dismissed);
}

Value InputBox(Arguments a)
{
    const std::optional<QString> answer =
        ShowInputWindow({.caption = TextOr(a, 1, DefaultCaption), .preset = TextOr(a, 2), .hint = ToText(a[0])});
    return answer ? Value(*answer) : Value();
}

constexpr Function Functions[] = {
    {"VarType", 1, 1, [](Arguments a) -> Value { return static_cast<std::int16_t>(VarTypeOf(Inspected(a[0]))); }},
    {"TypeName", 1, 1, [](Arguments a) -> Value { return TypeNameOf(a[0]); }},
    {"IsEmpty", 1, 1, [](Arguments a) -> Value { return a[0].Is(Type::Empty); }},
    {"IsNull", 1, 1, [](Arguments a) -> Value { return a[0].Is(Type::Null); }},
    {"IsArray", 1, 1, [](Arguments a) -> Value { return a[0].Is(Type::Array); }},
    {"IsObject", 1, 1, [](Arguments a) -> Value { return a[0].Is(Type::Object); }},
    {"IsNumeric", 1, 1, IsNumeric},
    {"IsDate", 1, 1, IsDate},
    {"Array", 0, AnyNumber, [](Arguments a) -> Value { return std::vector<Value>(a.begin(), a.end()); }},
    {"LBound", 1, 2, LBound},
    {"UBound", 1, 2, [](Arguments a) -> Value { return SizeOfDimension(a) - 1; }},
    {"Eval", 1, 1, [](Arguments a) { return Runtime::Current().Eval(ToText(a[0])); }},
    {"Execute", 1, 1, Execute<false>},
    {"ExecuteGlobal", 1, 1, Execute<true>},
    {"GetRef", 1, 1, [](Arguments a) { return Runtime::Current().GetRef(ToText(a[0])); }},
    {"CreateObject", 1, 2, [](Arguments a) { return CreateObject(ToText(a[0])); }},
    {"GetObject", 0, 2, [](Arguments) -> Value { Raise(Fault::CannotCreateObject); }},
    {"LoadPicture", 1, 1, [](Arguments) -> Value { Raise(Fault::InvalidPicture); }},
    {"GetLocale", 0, 0, [](Arguments) -> Value { return CurrentLocale().id; }},
    {"GetUILanguage", 0, 0, [](Arguments) -> Value { return UserLocale().id; }},
    {"SetLocale", 0, 1, SetLocale},
    {"MsgBox", 1, 5, MsgBox},
    {"InputBox", 1, 7, InputBox},
    {"ScriptEngine", 0, 0, [](Arguments) -> Value { return "VBScript"; }},
    {"ScriptEngineMajorVersion", 0, 0, [](Arguments) -> Value { return 5; }},
    {"ScriptEngineMinorVersion", 0, 0, [](Arguments) -> Value { return 8; }},
    {"ScriptEngineBuildVersion", 0, 0, [](Arguments) -> Value { return 0; }},
};

} // namespace

std::span<const Function> SystemFunctions()
{
    return Functions;
}

} // namespace vbs
