#include "common/numbers/polynomial.h"

#include <algorithm>
#include <cmath>

#include "common/formula/exact_faults.h"

namespace {

using Vector = std::array<double, MaxFitDegree + 1>;

struct NormalEquations {
    int size = 0;
    std::array<Vector, MaxFitDegree + 1> matrix{};
    Vector rightSide{};
};

NormalEquations BuildNormalEquations(std::span<const FitPoint> points, int degree)
{
    NormalEquations equations{.size = degree + 1};
    std::array<double, 2 * MaxFitDegree + 1> powerSums{};
    for (const FitPoint& point : points) {
        double power = 1;
        for (int exponent = 0; exponent <= 2 * degree; ++exponent, power *= point.x) {
            powerSums[exponent] += point.weight * power;
            if (exponent <= degree)
                equations.rightSide[exponent] += point.weight * point.y * power;
        }
    }
    for (int row = 0; row <= degree; ++row)
        std::copy_n(powerSums.begin() + row, equations.size, equations.matrix[row].begin());
    return equations;
}

/// Leaves the upper factor in the matrix. False when the matrix is not positive definite.
bool CholeskyDecompose(NormalEquations& equations)
{
    auto& u = equations.matrix;
    for (int i = 0; i < equations.size; ++i) {
        for (int j = 0; j < i; ++j) {
            for (int k = 0; k < j; ++k)
                u[j][i] -= u[k][j] * u[k][i];
            u[j][i] /= u[j][j];
            u[i][i] -= u[j][i] * u[j][i];
        }
        if (!(u[i][i] > 0))
            return false;
        u[i][i] = std::sqrt(u[i][i]);
    }
    return true;
}

Vector CholeskySolve(const NormalEquations& equations)
{
    const auto& u = equations.matrix;
    Vector result = equations.rightSide;
    for (int i = 0; i < equations.size; ++i) {
        for (int j = 0; j < i; ++j)
            result[i] -= result[j] * u[j][i];
        result[i] /= u[i][i];
    }
    for (int i = equations.size - 1; i >= 0; --i) {
        for (int j = i + 1; j < equations.size; ++j)
            result[i] -= result[j] * u[i][j];
        result[i] /= u[i][i];
    }
    return result;
}

double FitVariance(std::span<const FitPoint> points, const Vector& coefficients, int degree)
{
    double sum = 0;
    for (const FitPoint& point : points) {
        const double residual = point.y - EvalPolynomial(coefficients, point.x, degree);
        sum += point.weight * residual * residual;
    }
    return sum / static_cast<double>(std::ssize(points) - degree);
}

/// Rounding can leave a small positive pivot where there are too few points, so they are counted.
int CountDistinctX(std::span<const FitPoint> points)
{
    int count = 0;
    for (auto point = points.begin(); point != points.end(); ++point) {
        const auto sameX = [&](const FitPoint& other) { return other.weight != 0 && other.x == point->x; };
        if (point->weight != 0 && std::none_of(points.begin(), point, sameX))
            ++count;
    }
    return count;
}

} // namespace

std::optional<PolynomialFit> PolyFit(std::span<const FitPoint> points, int degree)
{
    if (degree < 0 || degree > MaxFitDegree || CountDistinctX(points) <= degree)
        return std::nullopt;

    NormalEquations equations = BuildNormalEquations(points, degree);
    if (!CholeskyDecompose(equations))
        return std::nullopt;
    const Vector coefficients = CholeskySolve(equations);
    return PolynomialFit{coefficients, std::sqrt(std::fabs(FitVariance(points, coefficients, degree)))};
}

double EvalPolynomial(std::span<const double> coefficients, double x, int degree)
{
    if (degree < 0)
        return -1;
    if (coefficients.empty())
        return 0;

    std::size_t index = std::min(static_cast<std::size_t>(degree), coefficients.size() - 1);
    double value = coefficients[index];
    while (index > 0)
        value = value * x + coefficients[--index];
    return value;
}

double EvalPolynomialF(std::span<const float> coefficients, double x)
{
    double value = 0;
    double power = 1;
    for (std::size_t index = 0; index < coefficients.size(); ++index) {
        if (index > 0)
            power *= x;
        value += coefficients[index] * power;
    }
    return value;
}
