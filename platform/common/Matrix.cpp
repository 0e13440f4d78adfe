#include "platform/common/Matrix.h"

#include <algorithm>
#include <cmath>

namespace Kernel {

// Gauss-Jordan, with the largest element of each column as its pivot
template <int N>
std::optional<CMatrix<N>> CMatrix<N>::Inverse(double tolerance) const {
    CMatrix left    = *this, right;
    double  largest = 0;
    for (const double element : d)
        largest = std::max(largest, std::abs(element));
    for (int i = 0; i < N; ++i)
        right.d[i * N + i] = 1;

    for (int column = 0; column < N; ++column) {
        int best = column;
        for (int row = column + 1; row < N; ++row)
            if (std::abs(left.d[row * N + column]) > std::abs(left.d[best * N + column]))
                best = row;
        const double pivot = left.d[best * N + column];
        if (!(std::abs(pivot) > tolerance * largest))
            return {};

        for (CMatrix* side : {&left, &right})
            for (int i = 0; i < N; ++i) {
                std::swap(side->d[best * N + i], side->d[column * N + i]);
                side->d[column * N + i] /= pivot;
            }
        for (int row = 0; row < N; ++row) {
            const double factor = row == column ? 0 : left.d[row * N + column];
            for (CMatrix* side : {&left, &right})
                for (int i = 0; i < N; ++i)
                    side->d[row * N + i] -= factor * side->d[column * N + i];
        }
    }
    return right;
}

template struct CMatrix<2>;
template struct CMatrix<3>;
template struct CMatrix<4>;

} // namespace Kernel
