#include "features/web/scripts/response_object.h"

#include "features/vbscript/objects/native_object.h"
#include "features/vbscript/values/conversions.h"

namespace {

using vbs::Arguments;
using vbs::Value;

/// A line end would let a cookie write lines of its own into the answer's head.
QString ToCookieText(const Value& value)
{
    const QString text = vbs::ToText(value);
    if (std::ranges::any_of(text, [](QChar character) { return character < u' ' && character != u'\t'; }))
        vbs::Raise(vbs::Fault::InvalidArgument);
    return text;
}

class CookieObject final : public vbs::NativeObject<CookieObject> {
public:
    static constexpr const char* ClassName = "Cookie";
    static constexpr const char* DefaultMember = "Item";

    explicit CookieObject(std::shared_ptr<CCookie> cookie) : m_cookie(std::move(cookie)) {}

    static std::span<const Member> Members()
    {
        using C = CookieObject;
        static constexpr Member members[] = {
            Property(
                "Path", [](C& self, Arguments) { return self.Attribute("path"); },
                [](C& self, Arguments a) { self.SetAttribute("path", a[0]); }),
            Property(
                "Domain", [](C& self, Arguments) { return self.Attribute("domain"); },
                [](C& self, Arguments a) { self.SetAttribute("domain", a[0]); }),
            Property("Secure", Gives<&C::IsSecure>, [](C& self, Arguments a) { self.SetSecure(vbs::ToBoolean(a[0])); }),
            Property(
                "Expires", [](C&, Arguments) { return Value::Date(0); },
                [](C& self, Arguments a) {
                    self.m_cookie->attributes.Set("expires", FormatCookieDate(vbs::ToDate(a[0])));
                }),
            Method("HasKeys", 0, 0, [](C& self, Arguments) { return Value(self.m_cookie->HasKeys()); }),
            Method("Item", 0, 1, Calls<&C::Item>, [](C& self, Arguments a) { self.SetItem(a); })};
        return members;
    }

    std::vector<Value> Items() override
    {
        std::vector<Value> keys;
        for (const auto& [key, text] : m_cookie->subValues.Entries())
            keys.emplace_back(key);
        return keys;
    }

private:
    Value Attribute(const QString& name) const { return m_cookie->attributes.Find(name).value_or(QString()); }

    void SetAttribute(const QString& name, const Value& value)
    {
        const QString text = ToCookieText(value);
        m_cookie->SetVersion();
        m_cookie->attributes.Set(name, text);
    }

    bool IsSecure() const { return m_cookie->attributes.Find("secure").has_value(); }

    void SetSecure(bool secure)
    {
        m_cookie->SetVersion();
        secure ? m_cookie->attributes.Set("secure", " ") : m_cookie->attributes.Remove("secure");
    }

    Value Item(Arguments a) const
    {
        return vbs::IsGiven(a, 0) ? m_cookie->subValues.Find(vbs::ToText(a[0])).value_or(QString()) : m_cookie->value;
    }

    void SetItem(Arguments a)
    {
        const QString text = ToCookieText(a.back());
        if (a.size() > 1 && m_cookie->value.isEmpty())
            m_cookie->subValues.Set(ToCookieText(a[0]), text);
        else if (!m_cookie->HasKeys())
            m_cookie->value = text;
    }

    const std::shared_ptr<CCookie> m_cookie;
};

class CookieCollectionObject final : public vbs::NativeObject<CookieCollectionObject> {
public:
    static constexpr const char* ClassName = "CookieCollection";
    static constexpr const char* DefaultMember = "Item";

    explicit CookieCollectionObject(std::shared_ptr<ScriptResponse> response) : m_response(std::move(response)) {}

    static std::span<const Member> Members()
    {
        using C = CookieCollectionObject;
        static constexpr Member members[] = {
            Property("Count", Gives<&C::Count>),
            Method("Item", 1, 1, Calls<&C::Item>, [](C& self, Arguments a) { self.SetItem(a); }),
            Method("Key", 1, 1, Calls<&C::Key>)};
        return members;
    }

    std::vector<Value> Items() override
    {
        std::vector<Value> names;
        for (const CCookie& cookie : m_response->cookies.cookies)
            names.emplace_back(cookie.name);
        return names;
    }

private:
    int Count() const { return static_cast<int>(m_response->cookies.cookies.size()); }

    Value Item(Arguments a) const
    {
        return new CookieObject({m_response, &m_response->cookies.FindOrAdd(ToCookieText(a[0]))});
    }

    void SetItem(Arguments a)
    {
        const QString text = ToCookieText(a[1]);
        if (CCookie& cookie = m_response->cookies.FindOrAdd(ToCookieText(a[0])); !cookie.HasKeys())
            cookie.value = text;
    }

    Value Key(Arguments a) const
    {
        const int index = vbs::ToLong(a[0]);
        return index >= 0 && index < Count() ? m_response->cookies.cookies[index].name : QString();
    }

    const std::shared_ptr<ScriptResponse> m_response;
};

class CResponseObject final : public vbs::NativeObject<CResponseObject> {
public:
    static constexpr const char* ClassName = "Response";

    explicit CResponseObject(std::function<std::shared_ptr<ScriptResponse>()> current) : m_current(std::move(current))
    {
    }

    static std::span<const Member> Members()
    {
        using R = CResponseObject;
        static constexpr Member members[] = {
            Property("Cookies", [](R& self, Arguments) { return Value(new CookieCollectionObject(self.m_current())); }),
            Property(
                "Buffer", [](R& self, Arguments) { return Value(self.m_current()->buffer); },
                [](R& self, Arguments a) { self.m_current()->buffer = vbs::ToBoolean(a[0]); }),
            Method("End", 0, 0, Calls<&R::End>),
            Method("Clear", 0, 0, Calls<&R::Clear>),
            Method("Write", 1, 1, Calls<&R::Write>),
            Method("Redirect", 1, 1, Calls<&R::Redirect>)};
        return members;
    }

private:
    void End(Arguments) const { m_current()->outputEnabled = false; }

    void Clear(Arguments) const
    {
        const std::shared_ptr<ScriptResponse> response = m_current();
        response->outputEnabled = true;
        response->output.clear();
        response->redirectUrl.clear();
    }

    void Write(Arguments a) const
    {
        const QString text = vbs::ToText(a[0]);
        const std::shared_ptr<ScriptResponse> response = m_current();
        if (response->output.size() + text.size() > vbs::MaxStringLength)
            vbs::Raise(vbs::Fault::OutOfStringSpace);
        if (response->outputEnabled)
            response->output += text;
    }

    void Redirect(Arguments a) const { m_current()->redirectUrl = vbs::ToText(a[0]); }

    const std::function<std::shared_ptr<ScriptResponse>()> m_current;
};

} // namespace

vbs::Value MakeResponseObject(std::function<std::shared_ptr<ScriptResponse>()> current)
{
    return new CResponseObject(std::move(current));
}
