/*
 * Turns a picture given as a path, as bytes, as a module resource or as a stored property into a
 * resource of a document. The overloads for an extension and a module resource, and the property
 * loader, work out a format and go on to the one for bytes and a GUID. That one and the one for a
 * path fill an ImageInfo, let Admit settle size, filter and profile handling, and let Make create
 * and register the resource. The options are a local copy, since the profile check writes its
 * decision into them before Make reads them.
 */
#include "platform/base/Host.h"
#include "platform/objects/PropertyHelpers.h"
#include "src/colour/ColourManager.h"
#include "src/colour/ColourProfile.h"
#include "src/filters/FilterManager.h"
#include "src/filters/ProfileMismatchDlg.h"
#include "src/filters/Refusal.h"
#include "src/filters/WicFilter.h"
#include "src/resources/BitmapResource.h"

// FilterManager: files become resources of a document

namespace TovixGDI {

using Resource = Kernel::CPtr<DocResource>;
using Options  = FilterManagerImportOptions;
using Bytes    = FilterManager::Bytes;

namespace {

// Only CMYK and BGR pictures have a working profile here. Any other order, or no transform, gives
// an empty string, which CheckNormalizeProfile can't take for a match because it compares only a
// source that has a name.
CString DescribeWorkingProfile(const IColourManager* colours, Kernel::ColourOrder::Type order) {
    const bool inks = order == Kernel::ColourOrder::Cmyk;
    const auto transform =
        colours && (inks || order == Kernel::ColourOrder::Bgr) ? colours->GetWorkingTransform(inks) : nullptr;
    if (!transform)
        return {};
    return CColourProfile::GetDescription(inks ? transform->GetCMYKProfile() : transform->GetRGBProfile());
}

// The picture's filter, once its size and profile are settled. Null: it is not to be imported.
Filter* Admit(FilterManager& filters, const PictureRequest& request, const ImageInfo& image,
              Options& options) {
    // The size comes first, so that a picture over the limit is reported without the user being
    // asked about its profile.
    if (FilterManager::IsOverSizeLimit(image)) {
        filters.ReportImageSizeLimit(image.name);
        return request.Refuse(image.name, PictureRequest::overLimit);
    }
    Filter* const filter = filters.ImportFilterFromGuid(image.format);
    // This may open a dialog, so it waits until a filter is known. It changes the options of the
    // caller, who passes the same ones to Make.
    if (filter)
        filters.CheckNormalizeProfile(image, options);
    return filter;
}

// create(resource, import info) fills it.
template <class Creator>
Resource Make(FilterManager& filters, const PictureRequest& request, CGDIResourceManager* manager,
              Filter* filter, const ImageInfo& image, const Options& options, Creator create) {
    // A null filter means that Admit turned the picture away or that no filter reads its format;
    // the result is then null with no further refusal.
    const Resource resource = filter ? filters.CreateDocResource(image) : nullptr;
    if (!resource)
        return nullptr;
    resource->SetManager(manager);
    resource->SetImportFilter(filter);

    tagImportInfo info;
    info.SetSubsamplingIndex(options.subsamplingIndex);
    info.SetIgnoreICCProfile(!options.CheckProfile());
    info.SetICCProfileData(options.profile);
    info.SetIsInvertCmykJpegs(options.invertCmykJpegs);
    info.format = image.format;
    // The resource knows its manager before it is filled, but the manager lists it only
    // afterwards, so a picture that can't be decoded is refused without being added.
    if (!create(*resource, &info))
        return request.Refuse(image.name, PictureRequest::WhyUndecodable(image));
    if (manager)
        manager->AddResource(resource.get());
    return resource;
}

} // namespace

// Finds the class by making a resource from the file's information and dropping it again; nothing
// is decoded into it or added to a manager. An empty extension means the path's own. Null: no
// filter, no regular file, or no information.
const CRuntimeClass* FilterManager::GetResourceClass(const CString& path, const CString& extension) {
    Filter* const filter = ImportFilterFromExtn(extension.empty() ? TCFileName(path).GetExt() : extension);
    if (!filter || !TCFileName(path).IsRegularFile())
        return nullptr;
    ImageInfo image;
    image.name              = path;
    image.format            = filter->GetGuid();
    // The format is tested after GetInfo has had the image to fill in, so it is the final one that
    // must have an import filter.
    const Resource resource = filter->GetInfo(path, image, nullptr, nullptr) && HasImportFilter(image.format)
                                  ? CreateDocResource(image)
                                  : nullptr;
    return resource ? resource->GetRuntimeClass() : nullptr;
}

// Settles profileHandling in a fixed order: Ignore stays, an unusable profile becomes Ignore, a
// source named like the working profile becomes Transform, and only what is still Ask takes the
// session's answer or goes to the user.
void FilterManager::CheckNormalizeProfile(const ImageInfo& image, Options& options) {
    ProfileHandling::Type& handling = options.profileHandling;
    if (handling == ProfileHandling::Ignore)
        return;

    // A profile given in the options outranks the one found in the picture.
    const RawData profile = options.profile ? options.profile : image.profile;
    const CString source =
        profile ? CColourProfile::GetDescription(profile) : ImageInfo::GetColourSpaceName(image.colourSpace);
    // Unusable is a profile that won't open, or a picture that says its colours come from a
    // profile but has none. Even a requested Transform becomes Ignore then.
    if (profile ? !CColourProfile::OpenProfile(profile) : image.colourSpace == ImageInfo::FromProfile) {
        handling = ProfileHandling::Ignore;
        return;
    }

    const CString working = DescribeWorkingProfile(options.colourManager, image.colourOrder);
    // Names are compared without regard to case. As this comes before the session's answer, a
    // picture that already has the working profile gets Transform even if the session says Ignore.
    if (!source.empty() && CompareNoCase(source, working) == 0)
        handling = ProfileHandling::Transform;
    else if (handling == ProfileHandling::Ask && loadSession)
        handling = *loadSession;
    // The session itself may still hold Ask, as it does until somebody applies an answer to all;
    // then the question is put.
    if (handling != ProfileHandling::Ask)
        return;

    CProfileMismatchDlg question(image.name, source, working, loadSession.has_value());
    handling = question.DoModal() == IDOK ? ProfileHandling::Transform : ProfileHandling::Ignore;
    // Without a session the answer is good for this picture only. With one and the box ticked,
    // later pictures take it above without a dialog.
    if (loadSession && question.applyToAll)
        loadSession = handling;
}

Resource FilterManager::Import(CGDIResourceManager* manager, const CString& path, bool embed,
                               const CString& displayName, const Options* given) {
    const PictureRequest request(path);
    Options              options(given);
    ImageInfo            image;
    image.name         = path;
    image.isLink       = !embed;
    image.wantsProfile = options.CheckProfile();
    if (!TCFileName(path).IsRegularFile() || !GetInfo(path, image))
        return request.Refuse(path);

    Filter* const filter = Admit(*this, request, image, options);
    // With a sink the filter delivers the picture there and no resource is made, so null is no
    // sign of failure in this case.
    if (filter && options.sink && filter->SupportsSink()) {
        filter->ProcessSink(path, options.sink);
        return nullptr;
    }
    return Make(*this, request, manager, filter, image, options,
                [&](DocResource& resource, tagImportInfo* info) {
        if (!resource.Create(TCFileName(path), embed, info))
            return false;
        // The name is replaced only after Create, which needs the real path to read the file. A
        // linked picture keeps its path.
        if (manager && embed && !displayName.empty())
            resource.SetFileName(displayName);
        return true;
    });
}

Resource FilterManager::Import(CGDIResourceManager* manager, Bytes file, const GUID& format,
                               const Options* given) {
    const PictureRequest request;
    Options              options(given);
    ImageInfo            image;
    image.format              = format;
    image.wantsProfile        = options.CheckProfile();
    const Filter* const named = ImportFilterFromGuid(format);
    // A vector format skips GetInfo, so its image information holds little more than the format.
    // Empty bytes are refused whatever the format.
    if (file.empty() || !((named && named->IsVector()) || GetInfo(file, image, format)))
        return request.Refuse(file);
    // The caller's format fills in only where reading the bytes has left none.
    if (!image.format)
        image.format = format;
    // Admit runs as an argument, before the body of Make, and Make takes the options by reference,
    // so it sees the handling that Admit has chosen.
    return Make(*this, request, manager, Admit(*this, request, image, options), image, options,
                [&](DocResource& resource, tagImportInfo* info) { return resource.Create(file, info); });
}

Resource FilterManager::Import(CGDIResourceManager* manager, Bytes file, const CString& extension,
                               const Options* options) {
    // An unknown extension gives an empty GUID, which leaves it to GetInfo to find the format from
    // the bytes.
    const Filter* const filter = ImportFilterFromExtn(extension);
    return Import(manager, file, filter ? filter->GetGuid() : GUID(), options);
}

Resource FilterManager::Import(CGDIResourceManager* manager, HINSTANCE module, const ResourceName& name,
                               const char* type, const Options* options) {
    const CString kind = FromUtf8(type ? type : "");
    // TMF is matched in either case, PNG and RAW in capitals only. Other types go on with an empty
    // GUID, as an unknown extension does.
    return Import(manager, FindResource(module, name, type),
                  CompareNoCase(kind, u"TMF") == 0 ? FormatId::Tmf
                  : kind == u"PNG"                 ? FormatId::Png
                  : kind == u"RAW"                 ? FormatId::Bmp
                                                   : GUID(),
                  options);
}

// The node must not be null. A missing child, a missing blob or an absent filter manager gives
// null.
Resource FilterManager::ImportImageProperty(CGDIResourceManager* manager, const IClassProperty* node,
                                            const char* name, const Options* options) {
    IClassProperty* const child = node->GetChild(name);
    const RawData         file  = child ? CP_LoadBlob(child, "Image") : nullptr;
    if (!file || !GetInstance())
        return nullptr;
    GUID format;
    CP_LoadType(child, "Format", format);
    return GetInstance()->Import(manager, file->GetBytes(), format, options);
}

// Decodes with no import settings and names no manager, so the caller alone holds the result.
Kernel::CPtr<BitmapResource> CWICFilter::CreateResource(Bytes file) const {
    const auto resource = Kernel::MakePtr<BitmapResource>();
    return resource->Create(file, nullptr) ? resource : nullptr;
}

} // namespace TovixGDI
