#pragma once

#include <QUuid>
#include <QVariant>

#include <memory>
#include <optional>
#include <span>

class AwaitedStart;
class CProject;
class TronCall;

/// A method of the automation interface. Parameters are "name:type", parted by blanks, in the types of D-Bus: i, d, s
/// and ay. Every method first gives a result that is 0 for done and 1 for not done. GUI thread.
struct TronMethod {
    const char* name;
    const char* inputs;
    const char* outputs;
    bool (*run)(TronCall&);
    /// False while the method would have to wait. Other calls have their turn meanwhile.
    bool (*isReady)(TronCall&) = nullptr;
};

using TronMethods = std::span<const TronMethod>;

struct TronParameter {
    QString name;
    QString type;
};

std::vector<TronParameter> ParseTronParameters(const char* parameters);

/// The arguments and results of one call, by their names.
class TronCall {
public:
    /// Nothing when the arguments do not fit the method. A text may stand for its bytes in the code page, and the other
    /// way round.
    static std::optional<TronCall> Read(const TronMethod& method, const QVariantList& arguments);
    bool IsReady(const TronMethod& method);
    /// The result and the outputs.
    QVariantList Run(const TronMethod& method);

    int Int(const char* name) const { return m_inputs.value(name).toInt(); }
    double Double(const char* name) const { return m_inputs.value(name).toDouble(); }
    QByteArray Bytes(const char* name) const;
    /// Up to its first zero.
    QString Text(const char* name) const;
    /// Its sixteen bytes, or its text.
    QUuid Guid(const char* name) const;
    /// The one that "project" names; null for none.
    std::shared_ptr<CProject> Project() const;

    void SetInt(const char* name, int value) { m_outputs[name] = value; }
    /// Cut to the client's buffer, whose size is another argument. A text leaves room for its zero.
    void SetBytes(const char* name, const QByteArray& bytes, const char* size = "size");
    void SetText(const char* name, const QString& text, const char* size = "size");

    std::shared_ptr<AwaitedStart> start; ///< by `isReady`, for `run`

private:
    QVariantHash m_inputs;
    QVariantHash m_outputs;
};

/// By its path or the text of its GUID; null for none.
std::shared_ptr<CProject> FindTronProject(const QString& reference);
/// With its first three fields little-endian.
QByteArray GuidBytes(const QUuid& guid);

// The table of each file.
TronMethods TronProjectMethods();
TronMethods TronValueMethods();
TronMethods TronProgramMethods();
TronMethods TronBatchMethods();
TronMethods TronCommandMethods();
