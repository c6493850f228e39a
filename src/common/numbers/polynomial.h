#pragma once

// Polynomials with their coefficients in ascending order, the constant first. Any thread; nothing allocates.

#include <array>
#include <optional>
#include <span>

inline constexpr int MaxFitDegree = 10;

struct FitPoint {
    double x = 0;
    double y = 0;
    double weight = 1;
};

struct PolynomialFit {
    std::array<double, MaxFitDegree + 1> coefficients{};
    double standardDeviation = 0; ///< of the residuals
};

/// Weighted least squares. Empty for a degree outside 0 to MaxFitDegree, or points that do not fix the polynomial.
std::optional<PolynomialFit> PolyFit(std::span<const FitPoint> points, int degree);

/// A negative degree gives -1. Missing coefficients count as 0.
double EvalPolynomial(std::span<const double> coefficients, double x, int degree);
double EvalPolynomialF(std::span<const float> coefficients, double x);
