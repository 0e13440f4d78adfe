#pragma once

#include "src/resources/BitmapResource.h"

namespace TovixGDI {

// A document of the photo editor, shown as its flattened picture. One that is too old to have that can be
// saved anew by the editor: placing it on the main thread asks the user. After the editor has saved a linked
// one, the host calls UpdateLinked.
//
// The forms with an import info are the base's, and go through the filter, which calls the short ones.
class LumvexResource : public BitmapResource {
    TOVIX_CLASS(LumvexResource)

public:
    explicit LumvexResource(CGDIResourceManager* = nullptr, bool attach = true);
    LumvexResource(CGDIResourceManager*, CBitmap*, const RawData& file);
    LumvexResource(const LumvexResource&);
    ~LumvexResource() override;

    using BitmapResource::operator=;
    LumvexResource&       operator=(const BitmapResource&) override;
    LumvexResource&       operator=(const LumvexResource& other) {
              return *this = static_cast<const BitmapResource&>(other);
    }

    using BitmapResource::EmbedFile;
    virtual bool EmbedFile(const TCFileName&);
    bool         LinkFile(const TCFileName&) override; // loads it at once
    bool         UpdateLinked() override;
    virtual bool LoadEmbedded();
    virtual bool LoadBitmapFromBuffer(Bytes);

    virtual bool GetUserCancelled() const { return userCancelled; } // or the conversion failed

    static bool GetInfoFromBuffer(Bytes, ImageInfo&); // of the older form

protected:
    using BitmapResource::LoadBitmapFromBuffer;
    using BitmapResource::LoadEmbedded;

private:
    bool Take(const RawData& document);
    bool LoadFile();
    bool OfferConversion();
    bool SaveResourceAsNewFormat() const;

    bool userCancelled = false;
};

CArchive& operator>>(CArchive&, LumvexResource*&);

} // namespace TovixGDI
