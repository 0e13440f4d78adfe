// The scanners of this machine, behind the one entry of a TWAIN source manager. They are run by `scanimage`:
// without that program the manager does not open.
#pragma once

#include "platform/base/Types.h"

#include <variant>

enum : DWORD { DG_CONTROL = 1, DG_IMAGE };

// With what the data points to
enum : WORD {
    DAT_CAPABILITY = 1,  // TW_CAPABILITY
    DAT_EVENT,           // TW_EVENT
    DAT_IDENTITY,        // TW_IDENTITY
    DAT_PARENT,          // the parent window, which is not looked at
    DAT_PENDINGXFERS,    // TW_PENDINGXFERS
    DAT_STATUS,          // TW_STATUS
    DAT_USERINTERFACE,   // TW_USERINTERFACE
    DAT_IMAGEINFO,       // TW_IMAGEINFO
    DAT_IMAGENATIVEXFER, // an HGLOBAL, which gets a packed DIB for the caller to free
};

enum : WORD {
    MSG_NULL,
    MSG_GET,
    MSG_GETCURRENT,
    MSG_GETDEFAULT,
    MSG_GETFIRST,
    MSG_GETNEXT,
    MSG_SET,
    MSG_RESET,
    MSG_XFERREADY,
    MSG_CLOSEDSREQ,
    MSG_OPENDSM,
    MSG_CLOSEDSM,
    MSG_OPENDS,
    MSG_CLOSEDS,
    MSG_USERSELECT,
    MSG_DISABLEDS,
    MSG_ENABLEDS,
    MSG_PROCESSEVENT,
    MSG_ENDXFER
};

// TWRC_CHECKSTATUS: it took another value than it was given.
inline constexpr WORD TWRC_SUCCESS = 0, TWRC_FAILURE = 1, TWRC_CHECKSTATUS = 2, TWRC_CANCEL = 3,
                      TWRC_DSEVENT = 4, TWRC_NOTDSEVENT = 5, TWRC_XFERDONE = 6, TWRC_ENDOFLIST = 7;

enum : WORD {
    TWCC_SUCCESS,
    TWCC_LOWMEMORY = 2,
    TWCC_NODS,
    TWCC_OPERATIONERROR = 5,
    TWCC_BADCAP,
    TWCC_BADPROTOCOL = 9,
    TWCC_BADVALUE,
    TWCC_SEQERROR
};

enum : WORD { CAP_XFERCOUNT = 1, ICAP_XRESOLUTION, ICAP_YRESOLUTION }; // the last two are one setting
enum : WORD { TWTY_INT16 = 1, TWTY_UINT16, TWTY_FIX32 };               // all items are whole numbers
enum : WORD { TWON_ARRAY = 1, TWON_ENUMERATION, TWON_ONEVALUE, TWON_RANGE, TWON_DONTCARE16 = 0xFFFF };
enum : WORD { TWPT_BW, TWPT_GRAY, TWPT_RGB };

// Of a program or a source. A source's product name is that of its device, and its family the model.
struct TW_IDENTITY {
    DWORD       Id = 0; // the manager's, for an open program
    std::string Manufacturer, ProductFamily, ProductName;

    bool operator==(const TW_IDENTITY&) const = default;
};

struct TW_STATUS {
    WORD ConditionCode = TWCC_SUCCESS;
};

struct TW_ONEVALUE {
    WORD    ItemType = TWTY_INT16;
    int32_t Item     = 0;
};

struct TW_ENUMERATION {
    std::vector<int32_t> ItemList;
    int32_t              CurrentValue = 0;
};

struct TW_RANGE {
    int32_t MinValue = 0, MaxValue = 0, StepSize = 0, CurrentValue = 0;
};

struct TW_CAPABILITY {
    WORD Cap = 0, ConType = TWON_DONTCARE16;

    std::variant<std::monostate, TW_ONEVALUE, TW_ENUMERATION, TW_RANGE> Container;
};

struct TW_USERINTERFACE {
    bool  ShowUI = false, ModalUI = false;
    void* hParent = nullptr;
};

struct MSG {
    void* hwnd = nullptr;
};

// The first event after enabling scans, and takes as long as the scanner does. Host().pump is called
// meanwhile; of what is asked then, only what ends the scan is done.
struct TW_EVENT {
    const MSG* pEvent    = nullptr;
    WORD       TWMessage = MSG_NULL;
};

struct TW_IMAGEINFO {
    int  XResolution = 0, YResolution = 0; // dots per inch
    int  ImageWidth = 0, ImageLength = 0, SamplesPerPixel = 0, BitsPerPixel = 0;
    WORD PixelType = TWPT_BW;
};

struct TW_PENDINGXFERS {
    int Count = 0;
};

// The host shows these two: Host().dialog gets a pointer to the model, and answers true for OK.

struct ScannerChoice {
    static constexpr int IDD = 2070;

    const std::vector<TW_IDENTITY> sources;
    size_t                         selected = 0;
};

// One of what a scanner offers, in its own words; empty: there is no choice
struct ScanChoice {
    std::vector<std::string> names;
    size_t                   selected = 0;
};

struct ScanSettings {
    static constexpr int IDD = 2071;

    const TW_IDENTITY   source;
    const TW_CAPABILITY resolutions;
    int                 resolution, count; // -1 pages: all in the feeder, or one from the glass
    ScanChoice          mode, feed;        // colours or greys; the feeder or the glass
};

// Answers a return code. Each program's calls come from one thread.
WORD DSM_Entry(TW_IDENTITY* program, TW_IDENTITY* source, DWORD group, WORD kind, WORD message, void* data);
