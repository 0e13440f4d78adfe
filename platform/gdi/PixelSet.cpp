#include "platform/gdi/PixelSet.h"

#include <algorithm>
#include <map>

namespace TovixDC {

namespace {

struct Edge {
    T2DDblPoint upper, lower;
    int         firstRow, endRow, winding;

    double At(int row) const {
        return upper.x + (row + 0.5 - upper.y) * (lower.x - upper.x) / (lower.y - upper.y);
    }
};

std::vector<Edge> GetEdges(const Figures& figures, const CRect& within) {
    std::vector<Edge> edges;
    for (const Figure& figure : figures) {
        T2DDblPoint last = figure.points.back();
        for (const T2DDblPoint point : figure.points) {
            const bool down = last.y < point.y;
            Edge       edge{down ? last : point, down ? point : last};
            edge.firstRow = std::max(RoundHalfUp(edge.upper.y), within.top);
            edge.endRow   = std::min(RoundHalfUp(edge.lower.y), within.bottom);
            edge.winding  = down ? 1 : -1;
            if (edge.firstRow < edge.endRow)
                edges.push_back(edge);
            last = point;
        }
    }
    std::ranges::sort(edges, {}, &Edge::firstRow);
    return edges;
}

// The first pixel beyond an edge, and its winding
using Crossings = std::vector<std::pair<int, int>>;

// From left to right. More than there are columns are not sorted, but added up for each column.
void Order(Crossings& crossings, const CRect& within) {
    if (std::ssize(crossings) <= within.Width()) {
        std::ranges::sort(crossings);
        return;
    }
    std::vector<int> windings(size_t(std::max(within.Width(), 0)) + 1);
    for (const auto& [x, winding] : crossings)
        windings[x - within.left] += winding;
    crossings.clear();
    for (int i = 0; i < std::ssize(windings); ++i)
        if (windings[i])
            crossings.emplace_back(within.left + i, windings[i]);
}

// The first run from `from` on that does not end before this one begins
auto SkipTo(const PixelSet::Run& run, std::vector<PixelSet::Run>::const_iterator from,
            std::vector<PixelSet::Run>::const_iterator end) {
    return std::partition_point(from, end, [&](const PixelSet::Run& other) {
        return other.y < run.y || (other.y == run.y && other.right <= run.left);
    });
}

} // namespace

PixelSet::PixelSet(std::vector<Run> loose) {
    std::ranges::sort(loose, {}, [](const Run& run) { return std::pair(run.y, run.left); });
    for (const Run& run : loose)
        if (!runs.empty() && runs.back().y == run.y && runs.back().right >= run.left)
            runs.back().right = std::max(runs.back().right, run.right);
        else
            runs.push_back(run);
}

PixelSet::PixelSet(const Figures& figures, T2DFill rule, const CRect& within) {
    const std::vector<Edge>  edges = GetEdges(figures, within);
    std::vector<const Edge*> active;
    Crossings                crossings;

    auto next = edges.begin();
    for (int y = within.top; next != edges.end() || !active.empty(); ++y) {
        if (active.empty())
            y = next->firstRow;
        for (; next != edges.end() && next->firstRow == y; ++next)
            active.push_back(&*next);

        crossings.clear();
        for (const Edge* edge : active)
            crossings.emplace_back(std::max(within.left, std::min(RoundHalfUp(edge->At(y)), within.right)),
                                   edge->winding);
        Order(crossings, within);

        int winding = 0;
        for (size_t i = 0; i + 1 < crossings.size(); ++i) {
            winding += crossings[i].second;
            const int left = crossings[i].first, right = crossings[i + 1].first;
            if (left == right || !(rule == T2DFill::Winding ? winding : winding & 1))
                continue;
            if (!runs.empty() && runs.back().y == y && runs.back().right == left)
                runs.back().right = right;
            else
                runs.push_back({y, left, right});
        }
        std::erase_if(active, [y](const Edge* edge) { return edge->endRow == y + 1; });
    }
}

PixelSet::PixelSet(const Clip& clip, const T2DLtGeneral& transform, const CRect& within) {
    for (int y = within.top; y < within.bottom && within.left < within.right; ++y)
        runs.push_back({y, within.left, within.right});
    if (clip)
        for (const Region& region : *clip)
            *this = *this & PixelSet(Flatten(region.path, transform, 0.1), region.rule, within);
}

PixelSet PixelSet::operator&(const PixelSet& other) const {
    PixelSet result;
    auto     first = other.runs.begin();
    for (const Run& run : runs) {
        first = SkipTo(run, first, other.runs.end());
        for (auto met = first; met != other.runs.end() && met->y == run.y && met->left < run.right; ++met)
            result.runs.push_back({run.y, std::max(run.left, met->left), std::min(run.right, met->right)});
    }
    return result;
}

PixelSet PixelSet::operator-(const PixelSet& other) const {
    PixelSet result;
    auto     first = other.runs.begin();
    for (Run rest : runs) {
        first = SkipTo(rest, first, other.runs.end());
        for (auto met = first; met != other.runs.end() && met->y == rest.y && met->left < rest.right; ++met) {
            if (rest.left < met->left)
                result.runs.push_back({rest.y, rest.left, met->left});
            rest.left = met->right;
        }
        if (rest.left < rest.right)
            result.runs.push_back(rest);
    }
    return result;
}

std::vector<CRect> PixelSet::GetRects() const {
    std::vector<CRect>                    rects;
    std::map<std::pair<int, int>, size_t> latest; // by left and right
    for (const Run& run : runs) {
        const auto found = latest.find({run.left, run.right});
        if (found != latest.end() && rects[found->second].bottom == run.y) {
            ++rects[found->second].bottom;
        } else {
            latest[{run.left, run.right}] = rects.size();
            rects.emplace_back(run.left, run.y, run.right, run.y + 1);
        }
    }
    return rects;
}

void PixelGatherer::Add(const PixelSet::Run& run) {
    if (!runs.empty() && runs.back().y == run.y && runs.back().left <= run.right &&
        run.left <= runs.back().right) {
        runs.back() = {run.y, std::min(runs.back().left, run.left), std::max(runs.back().right, run.right)};
        return;
    }
    runs.push_back(run);
    if (runs.size() >= limit) {
        runs  = Finish().GetRuns();
        limit = std::max(limit, 2 * runs.size());
    }
}

} // namespace TovixDC
