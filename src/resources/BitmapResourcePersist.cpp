#include "platform/base/Text.h"
#include "platform/base/Verify.h"
#include "platform/codecs/Codec.h"
#include "platform/objects/Archive.h"
#include "platform/objects/PropertyHelpers.h"
#include "src/bitmaps/PictureCodecs.h"
#include "src/resources/BitmapResource.h"
#include "src/resources/Formats.h"

// BitmapResource: in archives and property trees

namespace TovixGDI {

using Kernel::CPtr;
using Kernel::RefRawData;
using RawData = DocResource::RawData;

namespace {

// For a picture that has no bytes of its own
GUID ChooseFormat(const CBitmap& picture, const GUID& usual) {
    const bool isMask = picture.GetBitsPerPixel() == 1 && picture.IsTransparent();
    return picture.IsCMYK() ? FormatId::Tiff : isMask ? FormatId::Gif : usual;
}

} // namespace

bool BitmapResource::GetProperties(IClassProperty* node) const {
    const Use use(*this);
    if (!DocResource::GetProperties(node))
        return false;
    const TCRecursiveLock lock(loadLock);

    // Pixels that are written here have rotation and colour conversion in them.
    const bool        fromPixels = IsOnlyCopy();
    const FullPicture full       = fromPixels ? GetFullPicture() : FullPicture();
    const bool        colourless = fromPixels && converted && !full.ownProfile;
    CP_SaveTypeDefault(node, "isInvertCmykJpegs", invertCmykJpegs, true);
    CP_SaveTypeDefault(node, "IgnoreICCProfile", ignoreProfile || colourless);
    CP_SaveObject(node, "ImportInfo", filterSettings);
    CP_SaveType(node, "OriginalSize", originalSize);
    CP_SaveTypeDefault(node, "ClipAreaSize", areaSize);
    CP_SaveTypeDefault(node, "ICCProfile", profileName);
    CP_SaveType(node, "OriginalRes", node->GetSession()->streaming ? GetOriginalRes() : originalRes);
    CP_SaveTypeDefault(node, "ImageType", imageType);
    CP_SaveTypeDefault(node, "ColourOrder", int(colourOrder), unknownOrder);
    CP_SaveObject(node, "ICCProfile", fromPixels && converted ? nullptr : profile);
    if (rotation && !fromPixels)
        CP_SaveType(node, "OverrideRotation", int(*rotation));
    if (!node->GetSession()->streaming)
        ownFile.Write(node, "OwnFile", ToUtf8(fileName.GetExt()).c_str());
    GetSubsampledCache(node);
    GetMicroCache(node);
    if (!bitmap)
        return true;

    const CSize size = node->GetSession()->streaming ? Streamed(bitmap->Size()) : bitmap->Size();
    CP_SaveType(node, "Width", size.cx);
    CP_SaveType(node, "Height", size.cy);
    CP_SaveType(node, "bitDepth", bitmap->GetBitsPerPixel());
    if (!fromPixels || node->ContainsAttribute("Data"))
        return true;
    GUID          written = ChooseFormat(*bitmap, bitmap->GetContainerFormat());
    const RawData file    = EncodeExactly(*bitmap, written, full.ownProfile);
    CP_SaveType(node, "Format", written);
    CP_SaveBlob(node, "Data", file.get(), ToUtf8(GetFormatExtension(written)).c_str());
    return file != nullptr;
}

bool BitmapResource::SetProperties(IClassProperty* node) {
    const Change change(*this);
    if (!DocResource::SetProperties(node))
        return false;
    ReleasePixels(-1);
    ForgetFile();
    if (!ownFile.Read(node, "OwnFile"))
        ownFile.Clear();

    int order = unknownOrder, turn = 0;
    CP_LoadTypeDefault(node, "isInvertCmykJpegs", invertCmykJpegs, true);
    CP_LoadTypeDefault(node, "IgnoreICCProfile", ignoreProfile);
    CP_LoadObject(node, "ImportInfo", filterSettings);
    CP_LoadTypeDefault(node, "OriginalSize", originalSize);
    CP_LoadTypeDefault(node, "ClipAreaSize", areaSize);
    CP_LoadTypeDefault(node, "ICCProfile", profileName);
    CP_LoadTypeDefault(node, "OriginalRes", originalRes);
    CP_LoadTypeDefault(node, "ImageType", imageType);
    CP_LoadType(node, "ColourOrder", order);
    if (CP_LoadObject(node, "ICCProfile", profile))
        profile = profile->GetShared();
    CP_LoadType(node, "OverrideRotation", turn);

    colourOrder = order >= 0 && order < unknownOrder ? Order(order) : unknownOrder;
    rotation    = turn >= int(Rotation::Upright) && turn <= int(Rotation::TurnLeft)
                      ? std::optional(Rotation(turn))
                      : std::nullopt;
    for (CSize* const fact : {&originalSize, &originalRes, &areaSize})
        if (fact->cx <= 0 || fact->cy <= 0)
            *fact = {};

    // Older documents have the picture's file in a child.
    if (IClassProperty* const child = node->GetChild("bitmap");
        embedded && !HasOriginal() && child && ReadOriginal(child, "Image")) {
        GUID stored;
        CP_LoadType(child, "Format", stored);
        CP_LoadType(child, "Streamed", streamed);
        SetFormat(stored);
    }
    if (importFilter && importFilter->IsVector())
        level = 0;
    if (HasOriginal() && TovixIMG::Codec::Find(format) &&
        int64_t(originalSize.cx) * originalSize.cy > TovixIMG::Codec::GetPixelLimit()) {
        TCTraceError(FormatA("The document's picture \"%s\" is too large", ToUtf8(CString(fileName))));
        node->OnReadFailed("OriginalSize");
    }

    // Of a linked file that has been rewritten, nothing is known.
    if (embedded ||
        (ValidateLink(fileName) && fileName.GetModifiedTimeStamp().value_or(lastModified) == lastModified)) {
        SetSubsampledCache(node);
        SetMicroCache(node);
    } else if (fileName.IsRegularFile()) {
        ForgetFile(fileName);
    }
    Register();
    return true;
}

bool BitmapResource::SetAnimatedGIFProperties(IClassProperty* node) {
    const Change change(*this);
    if (CPtr<DocResource> file; CP_LoadObject(node, "FileResource", file)) {
        DocResource::operator=(*file);
        ForgetFile();
    }
    SetFormat(FormatId::Gif);
    if (!IsOnlyCopy())
        ReleasePixels(importFilter && importFilter->IsVector() ? 0 : int(level));
    return true;
}

// The picture itself is written where its bytes alone would not show it, so that older readers see it as it
// is. Not so drawings, tubes and documents of layers, which are more than the picture: they and linked files
// have a remark. It has no place for a profile that the host gave to one of them.
BitmapResource::ArchivedFile BitmapResource::GetArchivedFile() const {
    const bool isOnlyCopy = IsOnlyCopy();
    const bool isPicture = GetRuntimeClass() == GetThisClass() && !(importFilter && importFilter->IsVector());
    const bool isChanged = embedded && isPicture && HasOriginal() && (rotation || profile || streamed);
    const FullPicture full = isOnlyCopy  ? GetFullPicture()
                             : isChanged ? DecodeUnconverted(true)
                                         : FullPicture();
    if (!full.bitmap) {
        const BYTE turn = BYTE(rotation.value_or(Rotation::Unknown));
        return {GetArchivedBytes(), format, embedded && ignoreProfile,
                BYTE(turn | ignoreProfile * IgnoresProfile | streamed * IsReduced)};
    }
    ArchivedFile file{nullptr, ChooseFormat(*full.bitmap, FormatId::Png),
                      (isOnlyCopy && !full.ownProfile) || ignoreProfile};
    file.bytes = EncodeExactly(*full.bitmap, file.format, profile ? profile->GetData() : full.ownProfile);
    if (!file.bytes)
        AfxThrowArchiveException(CArchiveException::genericException, fileName);
    return file;
}

void BitmapResource::ReadRemark(BYTE remark) {
    const int turn = remark & TurnMask;
    rotation       = turn >= int(Rotation::Upright) && turn <= int(Rotation::TurnLeft)
                         ? std::optional(Rotation(turn))
                         : std::nullopt;
    ignoreProfile  = remark & IgnoresProfile;
    streamed       = remark & IsReduced;
}

// From version 6 on an embedded picture has a format and a file here. That is empty when the file went
// before, and else not to be converted. Until then it was a bitmap object: the picture, or in versions 4 and
// 5 the alpha for those bytes.
void BitmapResource::Serialize(CArchive& archive) {
    const bool   scales = archive.IsStoring() && areaSize.cx && GetOriginalSize().cx;
    const Change change(*this);
    if (scales) // archives have no place for the size that the area is for
        ScaleClipArea(std::exchange(areaSize, CSize()));
    const int    version = TCFF::SerializeSchema(archive, 0, 7);
    ArchivedFile file    = archive.IsStoring() ? GetArchivedFile() : ArchivedFile();
    DocResource::Serialize(archive, file.isAsShown ? nullptr : file.bytes, file.remark);
    if (archive.IsLoading()) {
        ReleasePixels(-1);
        ForgetFile();
        ReadRemark(file.remark);
    }
    if (version >= 5)
        TCFF::Serialize(archive, invertCmykJpegs);

    if (version >= 6 && embedded)
        SerializeFile(archive, file);
    else if (version < 2 || (embedded && (version != 3 || !HasOriginal())))
        ReadBitmapObject(archive, version);
    if (WORD unused; version == 6)
        archive >> unused;
    if (archive.IsLoading() && embedded)
        DelayLoad();
}

void BitmapResource::SerializeFile(CArchive& archive, ArchivedFile& file) {
    const RawData written =
        file.isAsShown && file.bytes ? file.bytes : Kernel::MakePtr<Kernel::RefRawData>(0);
    TCFF::Serialize(archive, file.format);
    written->Serialize(archive);
    if (archive.IsStoring())
        return;
    SetFormat(file.format);
    if (SetResourceData(written, GetFormatExtension(file.format)))
        ignoreProfile = true;
}

void BitmapResource::ReadBitmapObject(CArchive& archive, int version) {
    const Bitmap read = archive.ReadShared<CBitmap>();
    if (version >= 3 && HasOriginal()) {
        SetAlpha(read.get());
    } else if (read && read->Width() > 0) {
        CacheVitalInfo(nullptr, read.get());
        Install(read, 0);
        if (version >= 3) {
            read->SetContainerFormat(FormatId::Png);
            StowEmbedded();
        }
    } else if (version >= 3) {
        embedded = false;
    }
}

CArchive& operator>>(CArchive& archive, BitmapResource*& resource) {
    resource = archive.ReadShared<BitmapResource>().get();
    return archive;
}

} // namespace TovixGDI
