#include "features/vbscript/library/library.h"

#include <QHash>

namespace vbs {

namespace {

struct NumberConstant {
    const char* name;
    int value;
};

constexpr NumberConstant Numbers[] = {{"vbempty", 0},
                                      {"vbnull", 1},
                                      {"vbinteger", 2},
                                      {"vblong", 3},
                                      {"vbsingle", 4},
                                      {"vbdouble", 5},
                                      {"vbcurrency", 6},
                                      {"vbdate", 7},
                                      {"vbstring", 8},
                                      {"vbobject", 9},
                                      {"vberror", 10},
                                      {"vbboolean", 11},
                                      {"vbvariant", 12},
                                      {"vbdataobject", 13},
                                      {"vbdecimal", 14},
                                      {"vbbyte", 17},
                                      {"vbarray", 8192},
                                      {"vbtrue", -1},
                                      {"vbfalse", 0},
                                      {"vbusedefault", -2},
                                      {"vbbinarycompare", 0},
                                      {"vbtextcompare", 1},
                                      {"vbdatabasecompare", 2},
                                      {"vbsunday", 1},
                                      {"vbmonday", 2},
                                      {"vbtuesday", 3},
                                      {"vbwednesday", 4},
                                      {"vbthursday", 5},
                                      {"vbfriday", 6},
                                      {"vbsaturday", 7},
                                      {"vbusesystem", 0},
                                      {"vbusesystemdayofweek", 0},
                                      {"vbfirstjan1", 1},
                                      {"vbfirstfourdays", 2},
                                      {"vbfirstfullweek", 3},
                                      {"vbgeneraldate", 0},
                                      {"vblongdate", 1},
                                      {"vbshortdate", 2},
                                      {"vblongtime", 3},
                                      {"vbshorttime", 4},
                                      {"vbokonly", 0},
                                      {"vbokcancel", 1},
                                      {"vbabortretryignore", 2},
                                      {"vbyesnocancel", 3},
                                      {"vbyesno", 4},
                                      {"vbretrycancel", 5},
                                      {"vbcritical", 16},
                                      {"vbquestion", 32},
                                      {"vbexclamation", 48},
                                      {"vbinformation", 64},
                                      {"vbdefaultbutton1", 0},
                                      {"vbdefaultbutton2", 256},
                                      {"vbdefaultbutton3", 512},
                                      {"vbdefaultbutton4", 768},
                                      {"vbapplicationmodal", 0},
                                      {"vbsystemmodal", 4096},
                                      {"vbmsgboxhelpbutton", 0x4000},
                                      {"vbmsgboxsetforeground", 0x10000},
                                      {"vbmsgboxright", 0x80000},
                                      {"vbmsgboxrtlreading", 0x100000},
                                      {"vbok", 1},
                                      {"vbcancel", 2},
                                      {"vbabort", 3},
                                      {"vbretry", 4},
                                      {"vbignore", 5},
                                      {"vbyes", 6},
                                      {"vbno", 7},
                                      {"vbblack", 0},
                                      {"vbred", 0xFF},
                                      {"vbgreen", 0xFF00},
                                      {"vbyellow", 0xFFFF},
                                      {"vbblue", 0xFF0000},
                                      {"vbmagenta", 0xFF00FF},
                                      {"vbcyan", 0xFFFF00},
                                      {"vbwhite", 0xFFFFFF},
                                      {"vbobjecterror", -2147221504}};

constexpr std::pair<const char*, std::string_view> Strings[] = {
    {"vbcr", "\r"},       {"vblf", "\n"},          {"vbcrlf", "\r\n"},        {"vbnewline", "\r\n"}, {"vbtab", "\t"},
    {"vbformfeed", "\f"}, {"vbverticaltab", "\v"}, {"vbnullchar", {"\0", 1}}, {"vbnullstring", ""}};

} // namespace

const Function* FindFunction(const QString& key)
{
    static const auto functions = [] {
        QHash<QString, const Function*> byKey;
        for (const auto& group : {NumberFunctions(), StringFunctions(), DateFunctions(), SystemFunctions()}) {
            for (const Function& function : group)
                byKey.insert(QString(function.name).toLower(), &function);
        }
        return byKey;
    }();
    return functions.value(key);
}

std::optional<Value> FindConstant(const QString& key)
{
    if (!key.startsWith(QLatin1String("vb")))
        return std::nullopt;
    for (const auto& [name, number] : Numbers) {
        if (key == QLatin1String(name))
            return std::in_range<std::int16_t>(number) ? Value(static_cast<std::int16_t>(number)) : Value(number);
    }
    for (const auto& [name, text] : Strings) {
        if (key == QLatin1String(name))
            return Value(QString::fromLatin1(text.data(), std::ssize(text)));
    }
    return std::nullopt;
}

Value CallFunction(const Function& function, Arguments arguments)
{
    if (std::ssize(arguments) < function.fewest || std::ssize(arguments) > function.most)
        Raise(Fault::WrongArgumentCount, function.name);
    if (function.onNull == OnNull::GiveNull && arguments[0].Is(Type::Null))
        return Value::Null();
    try {
        return function.call(arguments);
    } catch (Error& error) {
        if (error.position.line == 0 && !error.inText && error.description == DescribeError(error.number))
            error.description += QString(": '%1'").arg(function.name);
        throw;
    }
}

void Require(bool condition)
{
    if (!condition)
        Raise(Fault::InvalidArgument);
}

} // namespace vbs
