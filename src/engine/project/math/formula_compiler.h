#pragma once

#include "engine/project/math/formula_check.h"
#include "engine/project/math/prepared_formulas.h"
#include "engine/project/model/state/math_state.h"

/// Turns the formulas of a project, channel by channel, into a state set. For `InitMath`.
class FormulaCompiler {
public:
    explicit FormulaCompiler(CProject& project);

    /// Sets the channel's compiled formula and evaluation class.
    FormulaError Add(Channel& channel);
    /// The formula of a channel whose values a server computes.
    void AddPlaceholder(Channel& channel);

    /// Once, after the last channel.
    MathStateSet TakeStateSet();

    int HighestRegister() const { return m_highestRegister; }
    /// The seconds that the windowed functions look back.
    double LookBack() const { return m_lookBack; }
    Flags<FormulaUsage> Usage() const { return m_usage; }
    bool UsesMeansAndIntegrals() const;

private:
    PreparedFormula Decode(const QByteArray& tokens, FormulaToken (*classify)(std::string_view));
    FormulaError AnalyzeFormula(const PreparedFormula& formula, Channel& channel);
    void NoteNeeds(const FormulaToken& token, const Channel& channel);
    void AddLookBackOfOthers(const PreparedFormula& formula, const Channel& channel);
    int AddRecord(const FormulaToken& token);
    int AddTotalizer(std::string_view name);
    FormulaError LoadFunctions(int firstNumber);
    FormulaError LoadPolynomial(int number);

    CProject& m_project;
    const double m_scanInterval;
    PreparedFormulas m_formulas;
    MathStateSet m_set;
    int m_highestRegister = 0;
    double m_lookBack = 0;
    std::vector<double> m_lookBacks; ///< by channel position
    Flags<FormulaUsage> m_usage;
    bool m_usesIntegrals = false;
    bool m_usesLibraries = false;
};
