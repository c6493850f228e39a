#pragma once

#include "common/time/time_value.h"
#include "features/vbscript/values/value.h"

#include <optional>
#include <tuple>

// A method for scripts is a plain function and a row in the table at the end of its file:
//
//     int SetChannelDP(CProject& project, Channel& channel, int decimals);
//     SCRIPT_METHOD(SetChannelDP),
//
// Its parameters say what the script passes, by value: `const QString&`, `std::int16_t`, `int`, `float`, `double`,
// `OleDate` or `const vbs::Value&`. `CProject&` is the script project and takes no argument; `Channel&` takes the
// number of one of its channels. Without that project or channel the function is not called, and the script gets
// zero, an empty text or Empty, or what `SCRIPT_METHOD_OR` names. It may return nothing or any of the value types;
// a bool is 1 or 0. Methods run on the GUI thread, and raise no errors.

class CProject;
struct Channel;
struct ScriptInfo;

/// Days since 30 December 1899.
struct OleDate {
    double days = 0;

    /// Whole seconds. Time 0 is date 0, and the other way round: "none" on both sides.
    static OleDate Of(TimeValue time) { return {time == 0 ? 0 : TimeValueToOleDate(time)}; }
    TimeValue Clock() const { return days == 0 ? 0 : OleDateToTimeValue(days); }
};

struct ScriptMethod {
    const char* name;
    int argumentCount;
    vbs::Value (*call)(vbs::Arguments);
    bool asksUser = false; ///< him at this computer, whoever has started the script
};

using ScriptMethods = std::span<const ScriptMethod>;

/// The script that is running. Only for its methods.
ScriptInfo& CurrentScript();

/// For a number that counts from 1; negative for any below that.
inline int IndexOf(int number)
{
    return std::max(number, 0) - 1;
}

/// An array for scripts; Empty in place of one without items.
template <class Items>
vbs::Value ScriptArray(const Items& items)
{
    return items.empty() ? vbs::Value() : vbs::Value(std::vector<vbs::Value>(items.begin(), items.end()));
}

/// One call, while its arguments are read from left to right.
class ScriptCall {
public:
    explicit ScriptCall(vbs::Arguments arguments) : m_arguments(arguments) {}

    /// For each of the value types.
    template <class Type>
    Type Next();
    /// Null when there is none. It stays alive during the call.
    CProject* Project();
    Channel* NextChannel();

private:
    const vbs::Value& Take() { return m_arguments[m_next++]; }

    vbs::Arguments m_arguments;
    std::size_t m_next = 0;
    std::shared_ptr<CProject> m_project;
};

/// How a kind of parameter is read: from so many arguments, into a pointer or optional that may be empty. Specialise
/// it for whatever else scripts name by a number or a handle.
template <class Type>
struct ScriptParameter {
    static constexpr int Arguments = 1;
    static std::optional<Type> Read(ScriptCall& call) { return call.Next<Type>(); }
};

template <>
struct ScriptParameter<CProject> {
    static constexpr int Arguments = 0;
    static CProject* Read(ScriptCall& call) { return call.Project(); }
};

template <>
struct ScriptParameter<Channel> {
    static constexpr int Arguments = 1;
    static Channel* Read(ScriptCall& call) { return call.NextChannel(); }
};

namespace script {

template <class Result>
vbs::Value AsValue(Result result)
{
    if constexpr (std::is_same_v<Result, bool>)
        return int{result};
    else if constexpr (std::is_same_v<Result, OleDate>)
        return vbs::Value::Date(result.days);
    else
        return result;
}

template <auto Function, auto... Failure, class Result, class... Parameters>
constexpr ScriptMethod Describe(const char* name, Result (*)(Parameters...))
{
    const auto invoke = [](vbs::Arguments arguments) -> vbs::Value {
        [[maybe_unused]] ScriptCall call(arguments);
        const auto run = [](auto... held) -> vbs::Value {
            const bool complete = (... && static_cast<bool>(held));
            if constexpr (!std::is_void_v<Result>)
                return AsValue(complete ? Function(*held...) : Result(Failure...));
            else if (complete)
                Function(*held...);
            return {};
        };
        // Braces, for the order of evaluation.
        return std::apply(run, std::tuple<decltype(ScriptParameter<std::remove_cvref_t<Parameters>>::Read(call))...>{
                                   ScriptParameter<std::remove_cvref_t<Parameters>>::Read(call)...});
    };
    return {name, (0 + ... + ScriptParameter<std::remove_cvref_t<Parameters>>::Arguments), invoke};
}

/// The row for a function that has another name than the method, such as an instance of a template.
template <auto Function, auto... Failure>
constexpr ScriptMethod Method(const char* name)
{
    return Describe<Function, Failure...>(name, Function);
}

/// For one that is there to ask the user.
constexpr ScriptMethod AskingUser(ScriptMethod method)
{
    method.asksUser = true;
    return method;
}

} // namespace script

#define SCRIPT_METHOD(function) script::Method<function>(#function)
#define SCRIPT_METHOD_OR(function, failure) script::Method<function, failure>(#function)
