#pragma once

#include "common/time/time_value.h"

#include <QString>

#include <array>
#include <optional>
#include <vector>

// The program's prices for energy and other resources, and their file "rescosts.cfg". Any thread.

inline constexpr int TariffCount = 2;

struct Tariff {
    bool active = false;
    double costs = 0; ///< for each unit
    int start = 0;    ///< seconds after midnight

    bool operator==(const Tariff&) const = default;
};

/// The prices from some date on.
struct ConsumptionCostsValueInfo {
    TimeValue validFrom = 0;
    std::array<Tariff, TariffCount> tariffs{{{.active = true}, {}}};

    const Tariff& TariffAt(TimeValue time) const;
    bool operator==(const ConsumptionCostsValueInfo&) const = default;
};

struct ConsumptionCostsTypeInfo {
    QString name;
    QString comment = {};
    std::vector<ConsumptionCostsValueInfo> values = {}; ///< newest first

    /// Before those of the same date.
    void Insert(const ConsumptionCostsValueInfo& value);
    /// The oldest prices also hold before their date; 0 without any.
    double PriceAt(TimeValue time) const;
    bool operator==(const ConsumptionCostsTypeInfo&) const = default;
};

struct ConsumptionCosts {
    QString currency;
    std::vector<ConsumptionCostsTypeInfo> types;

    bool HasAnyCostValue() const;
    /// The first of that name; null for none.
    const ConsumptionCostsTypeInfo* Find(const QString& name) const;
    bool operator==(const ConsumptionCosts&) const = default;
};

/// Nothing for a file that is missing, damaged or of another kind.
std::optional<ConsumptionCosts> ReadConsumptionCosts(const QString& path);
bool SaveConsumptionCosts(const ConsumptionCosts& costs, const QString& path);

/// A copy of the program's own.
ConsumptionCosts GetConsumptionCosts();
void SetConsumptionCosts(ConsumptionCosts costs);
/// Replaces the program's own by those of its file. They stay as they are when that cannot be read.
bool LoadConsumptionCosts();
