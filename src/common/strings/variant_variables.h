#pragma once

// Named values that scripts and automation clients keep. The caller guards the list.

#include <QString>
#include <QVariant>

#include <optional>
#include <vector>

struct VariantVariableInfo {
    int tag = 0;
    QString name;
    QVariant value;
};

/// Numbers, texts and times; true is "-1". Any other type gives an empty text.
QString VariantToString(const QVariant& value);

/// Names are compared without regard to case.
std::optional<QVariant> GetVariable(const std::vector<VariantVariableInfo>& variables, QStringView name);
/// True when the variable is new. An empty name changes nothing.
bool SetVariable(std::vector<VariantVariableInfo>& variables, const QString& name, const QVariant& value, int tag = 0);
