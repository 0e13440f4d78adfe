#pragma once

#include "platform/base/GlobalMemory.h"
#include "platform/scan/SourceManager.h"

namespace TovixGDI {

// Pictures from scanners. A host derives from it, may select a source, calls Acquire, and then passes its
// messages to ProcessMessage while the source is enabled; the pictures arrive at CopyImage. For one thread.
// After a failure GetRC and GetStatus tell why, and the log in words. Copies share the manager, which the
// first to go closes.
//
// While the scanner works, Host().pump is called. Acquire and ProcessMessage then answer false, and
// CancelTransfer or ReleaseTwain ends the scan. The object may go only after pump has returned.
class CTwain {
public:
    enum Decision : int { Transfer, SkipImage, StopAll };

    // The window is any pointer but null. The first call that needs the manager opens it.
    explicit CTwain(void* parentWindow = nullptr) : parent(parentWindow), opensOnUse(parentWindow) {}
    CTwain(const CTwain&)            = default;
    CTwain& operator=(const CTwain&) = default;
    virtual ~CTwain();

    bool InitTwain(void* parentWindow); // true also when the manager did not open: DSMOpen tells
    void ReleaseTwain();

    bool      IsValidDriver();
    bool      DSMOpen() { return IsValidDriver() && managerOpen; }
    bool      DSOpen() const { return sourceOpen; }
    bool      SourceSelected() const { return selected; }
    bool      SourceEnabled() const { return enabled; }
    WORD      GetRC() const { return returnCode; }
    TW_STATUS GetStatus() const { return status; }

    // Sources

    std::vector<TW_IDENTITY> GetDatasources();
    bool                     GetDefaultDatasource(TW_IDENTITY&);
    bool                     GetCurrentDatasource(TW_IDENTITY&);
    void                     SetDatasource(TW_IDENTITY);
    bool                     SelectDefaultSource();
    virtual bool             OpenSource(TW_IDENTITY* = nullptr);

    // Asks the user, and answers whether any source is selected: when he cancels, GetRC is TWRC_CANCEL, and
    // the one before stays, or else the usual one.
    virtual bool SelectSource();

    std::vector<int> GetSupportedDPIValues(); // opens the source, and closes it

    // For an open source. False also when it took another resolution.
    bool SetResolution(int dotsPerInch);
    bool SetImageCount(short); // -1: all that it has

    // Acquiring. Resolution -1: the source's own.

    bool Acquire(bool showInterface, int imageCount, int resolution = -1);
    bool ProcessMessage(MSG); // true: the host is not to dispatch it

protected:
    virtual void GetIdentity() = 0; // fills in `application`
    virtual int  ShouldTransfer(TW_IMAGEINFO&) { return Transfer; }
    virtual void CopyImage(HGLOBAL packedDib, TW_IMAGEINFO&) = 0; // which is freed afterwards
    virtual bool CanClose() { return true; }                      // the source, after a transfer or a failure

    bool CallTwainProc(TW_IDENTITY* origin, TW_IDENTITY* destination, DWORD group, WORD kind, WORD message,
                       void* data);

    bool             GetCapability(TW_CAPABILITY&, WORD capability, WORD containerType = TWON_DONTCARE16);
    bool             GetCapability(WORD capability, ULONG& current);
    std::vector<int> GetCapabilityIntVector(WORD capability);
    bool             SetCapability(TW_CAPABILITY&);
    bool             SetCapability(WORD capability, WORD value, bool isSigned);
    bool             SetCapabilityFix32(WORD capability, int value);

    bool         EnableSource(bool showInterface);
    virtual bool DisableSource();
    void         CloseDS();
    void         CloseDSM();

    void TranslateMessage(TW_EVENT&);
    void TransferImage();
    bool GetImageInfo(TW_IMAGEINFO&);
    bool GetImage(TW_IMAGEINFO&); // both answer whether more are pending
    bool EndTransfer();
    void CancelTransfer();

    TW_IDENTITY application, source;
    bool        modalInterface = true;
    int         imageCount     = -1; // as last agreed

private:
    bool AskManager(WORD message, TW_IDENTITY&);
    bool AskSource(WORD kind, WORD message, void* data);
    bool RequireSource();
    void CloseIfAllowed();

    void* parent;
    bool  opensOnUse, loaded = false, managerOpen = false, selected = false, sourceOpen = false,
                     enabled = false, isScanning = false;
    WORD      returnCode = TWRC_SUCCESS;
    TW_STATUS status;
};

} // namespace TovixGDI
