// What a page made from a seed has, and what is left out of it
#pragma once

#include "platform/base/Text.h"

#include <random>
#include <set>
#include <string>
#include <vector>

namespace test {

// "2 brush fill" of one object; "brush fill" of all; "* fill" of brushes, pens and fadings; "* fill=mesh",
// one kind
using Names = std::set<std::string>;

// A trait depends on the seed, the object's number and its own name alone, so one can be left out and the
// others stay: that is how a page shrinks.
class Chance {
public:
    Chance(int seed, int number, const Names& leftOut, std::vector<std::string>& traits)
        : seed(seed), number(number), leftOut(leftOut), traits(traits) {}

protected:
    int    Between(int least, int most) { return least + int(random() % (most - least + 1)); }
    double Share() { return Between(0, 1000) / 1000.; }

    // Empty: the object does not have the trait.
    std::string Choose(const std::string& trait, int percent, const std::vector<std::string>& kinds) {
        const std::string text = FormatA("%d %d %s", seed, number, trait);
        std::seed_seq     start(text.begin(), text.end());
        random.seed(start);
        // For searching, what is rare meets more often. Clips and transforms are not: too many hide the page.
        if (seed > 1000 && percent < 13)
            percent *= 3;
        const bool               has  = Between(1, 100) <= percent;
        const std::string        kind = kinds[random() % kinds.size()], own = FormatA("%d %s", number, trait);
        std::vector<std::string> names = {trait, own};
        for (size_t space = trait.find(' '); space != trait.npos; space = trait.find(' ', space + 1))
            names.push_back("*" + trait.substr(space));
        for (const std::string& name : names)
            if (!has || leftOut.contains(name) || leftOut.contains(name + "=" + kind))
                return {};
        traits.push_back(own + "=" + kind);
        return kind;
    }

    bool Has(const std::string& trait, int percent) { return !Choose(trait, percent, {"yes"}).empty(); }

    bool IsLeftOut(const std::string& name) const { return leftOut.contains(name); }

    std::mt19937 random;

private:
    const int                 seed, number;
    const Names&              leftOut;
    std::vector<std::string>& traits; // that the page has, as "2 fill=mesh"
};

} // namespace test
