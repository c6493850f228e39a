// A user's library of functions for formulas.
#include <cstdint>
#include <cstring>
#include <limits>
#include <stdexcept>

extern "C" {
double Mix(const double* a, float b, std::int32_t c)
{
    return *a + 10 * b + 100.0 * c;
}

std::int32_t SemicolonAt(const char* text)
{
    return static_cast<std::int32_t>(std::strcspn(text, ";"));
}

float Huge()
{
    return 2e30f;
}

double Nothing()
{
    return -std::numeric_limits<double>::infinity();
}

double Throw()
{
    throw std::runtime_error("failed");
}
}
