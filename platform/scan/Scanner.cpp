#include "platform/scan/Scanner.h"

#include "platform/base/Numbers.h"
#include "platform/base/Text.h"
#include "platform/base/Verify.h"
#include "platform/codecs/Codec.h"
#include "platform/pixels/PixelStore.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <filesystem>

namespace scan {

namespace {

std::optional<int> RunScanimage(ChildFolder& folder, std::vector<std::string> arguments,
                                const ChildFolder::Limits& limits) {
    std::vector<std::string> environment;
    if (const char* const settings = std::getenv("SANE_CONFIG_DIR"))
        environment.push_back(std::string("SANE_CONFIG_DIR=") + settings);
    arguments.insert(arguments.begin(), "scanimage");
    return folder.Run(arguments, limits, environment);
}

// The log gets the complaint that stands among the program's reports.
void TellFailure(const ChildFolder& folder, std::optional<int> status) {
    const auto                  file  = status ? folder.Get("err") : nullptr;
    const std::span<const BYTE> bytes = file ? file->GetBytes() : std::span<const BYTE>();
    const std::string           all(bytes.begin(), bytes.end());
    const size_t                start = all.rfind("scanimage: ");
    TCTraceError(start != all.npos ? all.substr(start, all.find('\n', start) - start)
                 : status          ? FormatA("scanimage: it ended with the status %d", *status)
                                   : folder.GetFailure());
}

// What it prints. Nothing: it failed.
std::optional<std::string> Ask(std::vector<std::string> arguments) {
    ChildFolder folder;
    const auto  status = RunScanimage(folder, std::move(arguments), {});
    const auto  output = status == 0 ? folder.Get("out") : nullptr;
    if (!output) {
        TellFailure(folder, status);
        return {};
    }
    return std::string(output->GetBytes().begin(), output->GetBytes().end());
}

// What stands before the separator, which goes too
std::string_view Cut(std::string_view& text, std::string_view separator) {
    const std::string_view front = text.substr(0, text.find(separator));
    text.remove_prefix(std::min(front.size() + separator.size(), text.size()));
    return front;
}

std::optional<int> ToWhole(std::string_view start) {
    double number;
    if (std::from_chars(start.data(), start.data() + start.size(), number).ec != std::errc())
        return {};
    return RoundHalfUp(number);
}

// "1..1200dpi (in steps of 1) " or "auto|75|150|300dpi "
TW_CAPABILITY ReadOffer(std::string_view text) {
    TW_CAPABILITY offer{ICAP_XRESOLUTION};
    if (text.starts_with("auto|"))
        Cut(text, "|");
    if (text.find("..") != text.npos) {
        const auto least = ToWhole(Cut(text, "..")), most = ToWhole(Cut(text, "steps of "));
        const int  step = ToWhole(text).value_or(0); // none, or finer than ours: 1
        if (least && most && *least <= *most)
            offer = {offer.Cap, TWON_RANGE, TW_RANGE{*least, *most, step ? step : 1}};
        return offer;
    }
    TW_ENUMERATION list;
    while (!text.empty())
        if (const auto value = ToWhole(Cut(text, "|")))
            list.ItemList.push_back(*value);
    return list.ItemList.empty() ? offer : TW_CAPABILITY{offer.Cap, TWON_ENUMERATION, list};
}

bool HasWord(const std::string& name, std::initializer_list<const char*> words) {
    const std::string lower = ToUtf8(MakeLower(FromUtf8(name)));
    return std::ranges::any_of(words, [&](const char* word) { return lower.find(word) != lower.npos; });
}

// Two colours without shades between them are none.
bool IsColour(const std::string& mode) {
    return HasWord(mode, {"color", "colour"}) && !HasWord(mode, {"lineart", "halftone"});
}

bool IsFeeder(const std::string& source) { return HasWord(source, {"feeder", "adf", "duplex"}); }

// The first for which the function holds; its size: none
size_t Find(const ScanChoice& choice, bool (*is)(const std::string&)) {
    return std::ranges::find_if(choice.names, is) - choice.names.begin();
}

std::string NamePage(int number) { return FormatA("p%d.tif", number); }

Page ReadPage(const Kernel::CPtr<Kernel::RefRawData>& file) {
    const TovixIMG::Codec& tiff = *TovixIMG::Codec::Find(TovixIMG::ContainerFormat::Tiff);
    const auto picture          = file ? tiff.Decode(file->GetBytes(), {.allow16Bits = false}) : std::nullopt;
    if (!picture)
        return {};

    Page             page{.dib = TovixPixels::ToDib(picture->view)};
    BITMAPINFOHEADER header;
    if (page.dib.size() < sizeof header)
        return {};
    std::memcpy(&header, page.dib.data(), sizeof header);
    header.biXPelsPerMeter = RoundHalfUp(picture->xResolution / 0.0254);
    header.biYPelsPerMeter = RoundHalfUp(picture->yResolution / 0.0254);
    std::memcpy(page.dib.data(), &header, sizeof header);

    const int depth = header.biBitCount;
    page.info       = {picture->xResolution,
                       picture->yResolution,
                       picture->view.width,
                       picture->view.height,
                       std::max(depth / 8, 1),
                       depth,
                 depth == 1   ? TWPT_BW
                       : depth <= 8 ? TWPT_GRAY
                                    : TWPT_RGB};
    return page;
}

} // namespace

bool IsInstalled() { return Ask({"--version"}).has_value(); }

std::vector<TW_IDENTITY> ListScanners() {
    const std::string        listing = Ask({"-f", "%d|%v|%m%n"}).value_or("");
    std::vector<TW_IDENTITY> scanners;
    for (std::string_view rest = listing; !rest.empty();)
        if (std::string_view line = Cut(rest, "\n"); line.find('|') != line.npos) {
            TW_IDENTITY& scanner  = scanners.emplace_back();
            scanner.ProductName   = Cut(line, "|");
            scanner.Manufacturer  = Cut(line, "|");
            scanner.ProductFamily = line;
        }
    return scanners;
}

std::unique_ptr<Scanner> Scanner::Open(const TW_IDENTITY& wanted) {
    const auto listing =
        wanted.ProductName.empty() ? std::nullopt : Ask({"--device-name=" + wanted.ProductName, "-A"});
    if (!listing)
        return nullptr;
    auto scanner      = std::make_unique<Scanner>();
    scanner->identity = wanted;
    scanner->ReadOptions(*listing);
    return scanner;
}

void Scanner::Choice::Read(std::string_view offer, std::string_view value) {
    if (value == "inactive")
        return;
    offer = offer.substr(0, offer.find_last_not_of(' ') + 1);
    while (!offer.empty())
        names.emplace_back(Cut(offer, "|"));
    usual = std::ranges::find(names, value) - names.begin();
    if (usual == names.size())
        names.emplace_back(value);
    selected = usual;
}

void Scanner::Choice::AddTo(std::vector<std::string>& arguments, const char* option) const {
    if (selected != usual)
        arguments.push_back(option + names[selected]);
}

// An option's line is its name, what it offers, and its value in brackets.
void Scanner::ReadOptions(std::string_view listing) {
    while (!listing.empty()) {
        std::string_view line = Cut(listing, "\n");
        line.remove_prefix(std::min(line.find_first_not_of(' '), line.size()));
        const std::string_view name = Cut(line, " "), offer = Cut(line, "["), value = Cut(line, "]");
        if (name == "--resolution" && value != "inactive" && line.find("[read-only]") == line.npos) {
            offered         = ReadOffer(offer);
            resolutionIsSet = !SetResolution(ToWhole(value).value_or(0)) && ToWhole(value);
        } else if (name == "--mode") {
            mode.Read(offer, value);
            mode.Select(Find(mode, IsColour));
        } else if (name == "--source") {
            feed.Read(offer, value);
        }
    }
}

bool Scanner::SetResolution(int wanted) {
    const auto distance = [&](int value) { return std::abs(int64_t(value) - wanted); };
    if (const auto* const list = std::get_if<TW_ENUMERATION>(&offered.Container)) {
        resolution = std::ranges::min(list->ItemList, {}, distance);
    } else if (const auto* const range = std::get_if<TW_RANGE>(&offered.Container)) {
        const int64_t least = range->MinValue, step = range->StepSize;
        const int64_t steps = step > 0 ? std::clamp<int64_t>((wanted - least + step / 2) / step, 0,
                                                             (range->MaxValue - least) / step)
                                       : 0;
        resolution          = int(least + steps * step);
    }
    resolutionIsSet = offered.Container.index() != 0;
    return resolution == wanted;
}

bool Scanner::SetCount(int wanted) {
    count = wanted > 0 ? wanted : -1;
    feed.Select(feed.usual);
    if (count > 1 && !feed.names.empty() && !IsFeeder(feed.names[feed.usual]))
        feed.Select(Find(feed, IsFeeder));
    return count == wanted;
}

TW_CAPABILITY Scanner::GetResolutions() const {
    TW_CAPABILITY all = offered;
    if (auto* const list = std::get_if<TW_ENUMERATION>(&all.Container))
        list->CurrentValue = resolution;
    if (auto* const range = std::get_if<TW_RANGE>(&all.Container))
        range->CurrentValue = resolution;
    return all;
}

bool Scanner::Scan(const std::function<bool()>& goesOn) {
    constexpr int            halfAnHour = 1800, feederEmpty = 7;
    std::vector<std::string> arguments = {"--device-name=" + identity.ProductName, "--format=tiff",
                                          "--batch=p%d.tif"};
    feed.AddTo(arguments, "--source=");
    mode.AddTo(arguments, "--mode=");
    if (resolutionIsSet)
        arguments.push_back(FormatA("--resolution=%d", resolution));
    if (count > 0 || feed.names.empty() || !IsFeeder(feed.names[feed.selected])) // the glass never runs empty
        arguments.push_back(FormatA("--batch-count=%d", std::max(count, 1)));

    DropPages(GetPagesLeft());
    folder             = std::make_unique<ChildFolder>();
    bool       stopped = false;
    const auto status  = RunScanimage(
         *folder, arguments, {.seconds = halfAnHour, .goesOn = [&] { return !(stopped = !goesOn()); }});
    pageCount = pagesDone = 0;
    for (std::error_code error;
         !folder->GetPath().empty() &&
         std::filesystem::exists(folder->GetPath() + '/' + NamePage(pageCount + 1), error);)
        ++pageCount;
    const bool done = status == 0 || (status == feederEmpty && pageCount > 0); // the count is the most wanted
    if (!done && !stopped)
        TellFailure(*folder, status);
    return done || stopped;
}

const Page& Scanner::GetPage() {
    if (!page)
        page = ReadPage(GetPagesLeft() ? folder->Get(NamePage(pagesDone + 1).c_str()) : nullptr);
    return *page;
}

void Scanner::DropPages(int dropped) {
    page.reset();
    pagesDone += std::min(dropped, GetPagesLeft());
    if (!GetPagesLeft())
        folder.reset();
}

} // namespace scan
