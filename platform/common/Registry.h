#pragma once

#include "platform/base/Types.h"

#include <memory>
#include <string_view>

// One tree of the user's settings. A section is a path of keys parted by backslashes. Names are UTF-8 where
// they are narrow, and compared without regard to case. Any thread may call.
class TCRegistry {
public:
    struct Store; // a file and its trees

    TCRegistry(Store& owner, int treeKind) : store(owner), kind(treeKind) {}
    TCRegistry(const TCRegistry&)            = delete;
    TCRegistry& operator=(const TCRegistry&) = delete;

    // Absent, or no number: false, and the variable is untouched.
    bool Get(const char* section, const char* name, int&) const;
    bool Get(const char* section, const char* name, CString&) const;
    int  GetInt(const char* section, const char* name, int fallback) const;
    bool GetBool(const char* section, const char* name, bool fallback) const;

    // These write the file. Where that fails it is logged, and the value lasts as long as the process.
    void Set(const char* section, const char* name, int);
    void Set(const char* section, const char* name, const CString&);
    void SetBool(const char* section, const char* name, bool);

    // Appends, in the order of the file; either list may be null. False: there is no such section.
    bool         GetValueNameList(const char* section, CStringArray* names, CStringArray* values) const;
    CStringArray GetSubKeys(const char* section) const;

    // While one of these lives other threads wait, and the file is written once, at its end.
    class Batch {
    public:
        explicit Batch(TCRegistry&);
        Batch(const Batch&)            = delete;
        Batch& operator=(const Batch&) = delete;
        ~Batch();

    private:
        Store& store;
    };

private:
    Store& store;
    int    kind;
};

// The settings of the program: one XML file, at first "settings.xml" in a folder named after the product in
// the user's configuration folder. A missing or damaged file is empty, and a damaged one is kept beside the
// new one; a file that another process has replaced is read again.
class TCAppRegistry {
public:
    static TCAppRegistry& Instance();

    TCRegistry& GetRegistry(int kind); // each kind is a tree of its own; it lives as long as the library
    void        SetFile(const CString&);
    CString     GetFile() const;

    // Those of the program's previous version. Empty until a file is named.
    TCRegistry& GetPreviousRegistry(int kind);
    void        SetPreviousFile(const CString&);

private:
    TCAppRegistry();
    ~TCAppRegistry();

    std::unique_ptr<TCRegistry::Store> current, previous;
};
