// The library's converter between colours and inks where no profile is in force.
#pragma once

#include "platform/pixels/CMYKMapper.h"

#include <atomic>
#include <mutex>

namespace TovixGDI {

// Converts by the tables of a file when the host names one, else by plain formulas. Any number of threads may
// convert at once; the file is changed only while none does.
class CCMYK_Mapper final : public Kernel::CMYKMapper {
public:
    static CCMYK_Mapper* Instance(const CString* fileName = nullptr); // only the first call's name counts

    DWORD RgbToKymc(DWORD rgb) const override;
    DWORD KymcToRgb(DWORD kymc) const override;
    DWORD CMYKToRgb(BYTE c, BYTE m, BYTE y, BYTE k) const override;
    void  RgbToKymc(const DWORD* rgb, DWORD* kymc, int count) const override;
    void  KymcToRgb(const DWORD* kymc, DWORD* rgb, int count) const override;

    void SetAccurateBlack(bool accurate) override { accurateBlack = accurate; }
    bool IsAccurateBlack() const override { return accurateBlack; }

    void SetFile(const CString& fileName); // loaded by the next conversion, once
    bool Create(const CString& fileName);  // loads now; a failure keeps what was loaded before
    bool Save(const CString& fileName) const;
    void FreeUp();
    bool CreatedOK() const; // false: a file was named and tried, and there is no table

    // For older hosts; the table always stays.
    void SetPermanent(bool) {}
    void SetSemiPerm(bool) {}

private:
    void LoadOnce() const;
    bool Load(const CString& fileName) const;

    mutable std::mutex        loading;
    mutable std::atomic<bool> tried = false;
    mutable std::vector<BYTE> tables;
    CString                   tableFile;
    std::atomic<bool>         accurateBlack = true;
};

} // namespace TovixGDI
