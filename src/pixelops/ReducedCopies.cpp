#include "src/pixelops/ReducedCopies.h"

#include "platform/common/Memory.h"
#include "platform/raster/Plane.h"
#include "platform/raster/ResamplePart.h"

#include <algorithm>
#include <deque>
#include <map>
#include <mutex>

namespace TovixGDI {
namespace {

using TovixPixels::View;

class ReducedCopies {
public:
    static ReducedCopies& Instance() {
        static ReducedCopies& copies = *new ReducedCopies; // never destroyed: others may still draw
        return copies;
    }

    void Note(const View& pixels, bool isLasting) {
        const std::lock_guard lock(mutex);
        const auto            known = pixels.pin ? lasting.find(pixels.pin) : lasting.end();
        if (known != lasting.end()) {
            known->second &= isLasting;
        } else if (pixels.pin) {
            DropEnded();
            DropDead();
            lasting.emplace(pixels.pin, isLasting);
        }
    }

    bool MayKeep(const View& picture) const {
        const std::lock_guard lock(mutex);
        const auto            known = picture.pin ? lasting.find(picture.pin) : lasting.end();
        return known != lasting.end() && known->second;
    }

    View Find(const View& picture, const ReducedPart& wanted) {
        const std::lock_guard lock(mutex);
        const auto            found = std::ranges::find_if(copies, [&](const Copy& copy) {
            return copy.IsOf(picture) && copy.what.whole == wanted.whole && copy.what.boxes == wanted.boxes &&
                   Intersection(copy.what.part, wanted.part) == wanted.part;
        });
        if (found == copies.end())
            return {};
        std::rotate(copies.begin(), found, found + 1);
        const Copy& copy = copies.front();
        CRect       part = wanted.part;
        part.OffsetRect(-copy.what.part.left, -copy.what.part.top);
        return GetPart(copy.pixels, part);
    }

    void Keep(const View& picture, const ReducedPart& what, const View& pixels) {
        const size_t most = std::min<size_t>(MemoryManager::GetInstance().GetBudget() / 16, 64 << 20);
        const std::lock_guard lock(mutex);
        DropDead();
        copies.push_front({picture.pin, picture, what, pixels});
        copies.front().source.pin = nullptr;
        size_t bytes              = 0;
        for (size_t i = 0; i < copies.size(); ++i)
            if ((bytes += copies[i].GetSize()) > most)
                copies.resize(i);
    }

private:
    struct Copy {
        bool IsOf(const View& picture) const {
            return owner.lock() == picture.pin && source.bits == picture.bits &&
                   source.width == picture.width && source.height == picture.height &&
                   source.pitch == picture.pitch && source.layout == picture.layout &&
                   source.alphaCounts == picture.alphaCounts;
        }
        size_t GetSize() const { return size_t(std::abs(pixels.pitch)) * pixels.height; }

        std::weak_ptr<const void> owner;
        View                      source; // without a hold on its pixels
        ReducedPart               what;
        View                      pixels;
    };

    // All, unless thousands live: then the next call goes on where this one ends.
    void DropEnded() {
        size_t living = 0;
        for (size_t left = lasting.size(); left > 0 && living < 1000; --left) {
            if (next == lasting.end())
                next = lasting.begin();
            const bool ended = next->first.expired();
            next             = ended ? lasting.erase(next) : std::next(next);
            living += !ended;
        }
    }

    void DropDead() {
        std::erase_if(copies, [](const Copy& copy) { return copy.owner.expired(); });
    }

    mutable std::mutex                                           mutex;
    std::map<std::weak_ptr<const void>, bool, std::owner_less<>> lasting;
    decltype(lasting)::iterator                                  next = lasting.end(); // to be looked at
    std::deque<Copy>                                             copies; // those last drawn first
};

} // namespace

void NoteLastingPixels(const View& pixels) { ReducedCopies::Instance().Note(pixels, true); }
void NoteWritablePixels(const View& pixels) { ReducedCopies::Instance().Note(pixels, false); }

View GetReducedCopy(const View& picture, const ReducedPart& what, const std::function<View()>& make) {
    ReducedCopies& copies = ReducedCopies::Instance();
    if (!copies.MayKeep(picture))
        return make();
    if (const View known = copies.Find(picture, what); !known.IsEmpty())
        return known;
    const View made = make();
    if (!made.IsEmpty())
        copies.Keep(picture, what, made);
    return made;
}

} // namespace TovixGDI
