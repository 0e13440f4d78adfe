#include "tests/publication/KnownFaults.h"

#include <cstdlib>
#include <regex>

namespace test {
namespace {

struct Fault {
    const char* roads; // a pattern; a document in a wide working space is met by what meets others too
    Names       traits;
    const char* reason;
};

constexpr const char flattens[] = "pdf-(mask|strips|press|plates)|ps.*|plates.*|wmf|emf";

const std::vector<Fault>& GetFaults() {
    static const std::vector<Fault> faults = {
        // PDF, print and plates
        {flattens, {"in two goes"}, "what is translucent in a second Render hides the first"},
    };
    return faults;
}

} // namespace

bool IsTried(const std::string& line) {
    const char* const wanted = std::getenv("TOVIX_TRY");
    return wanted && (wanted == std::string("all") || line.find(wanted) != line.npos);
}

Names GetKnownFaults(const std::string& road) {
    const std::string usual = road.starts_with("wide-") ? road.substr(5) : road;
    Names             left;
    for (const Fault& fault : GetFaults()) {
        const std::regex roads(fault.roads);
        if ((std::regex_match(road, roads) || std::regex_match(usual, roads)) && !IsTried(fault.reason))
            left.insert(fault.traits.begin(), fault.traits.end());
    }
    return left;
}

} // namespace test
