#pragma once

#include "platform/base/Types.h"

#include <functional>
#include <map>
#include <memory>
#include <mutex>

class TCFileSystemWatcher;

namespace TovixGDI {

// The installed profiles, for the host's settings. Any thread may ask.
class CColourProfileEnumerator {
public:
    using Kind = std::pair<DWORD, DWORD>; // device class and colour space (TovixICM::Signature); 0: any

    static CColourProfileEnumerator& Instance();

    // The list becomes pairs of texts: a description, then the file name that goes with it.
    bool EnumPrinters(CStringArray& list, bool cmykOnly);
    bool EnumScanner(CStringArray& list);
    bool EnumMonitor(CStringArray& list);
    bool EnumRGB(CStringArray& list);
    bool EnumCMYK(CStringArray& list);
    bool EnumICC(Kind, CStringArray& list);

    // Empty: not found. Without a list: among the RGB profiles, then among the CMYK ones.
    static CString GetProfileFromDescription(const CStringArray& list, const CString& description);
    static CString GetDescriptionFromProfile(const CStringArray& list, const CString& name);
    CString        GetProfileFromDescription(const CString& description);
    CString        GetDescriptionFromProfile(const CString& name);

    // While the folders are watched, lists are kept until a file changes. The notice of that goes through
    // Host().post; without one it comes on the watcher's thread, and must then neither start nor stop the
    // watch. False: the system refused, so no notice will come and every list is made afresh.
    bool StartMonitorICCDirectory(std::function<void()> notice = {});
    void StopMonitorICCDirectory();

private:
    CColourProfileEnumerator();
    ~CColourProfileEnumerator();

    CStringArray WorkingSpaces();
    void         SetWatcher(std::unique_ptr<TCFileSystemWatcher>);

    std::mutex                           mutex;
    std::map<Kind, CStringArray>         kept;
    std::unique_ptr<TCFileSystemWatcher> watcher;
};

} // namespace TovixGDI
