#pragma once

#include "platform/objects/Object.h"

#include <memory>

namespace TovixGDI {

class CSWFExporter;

// A script with parameters for the user to fill in, each a block "[{kind|name|value|file|rest}]". Of the kind
// "SOUND" the value is a path, and the file a plain name in the temporary folder that is tried first. A kind
// has no colon, brace or quote: with one of these before the first bar, or without a bar, it is plain source.
class CScriptSnippet : public CObject {
public:
    struct Parameter {
        CString name, kind, value, file, rest;
    };

    std::unique_ptr<CScriptSnippet> Clone() const { return std::make_unique<CScriptSnippet>(*this); }

    CString GetName() const { return name; }
    void    SetName(const CString& text) { name = text; }

    void    SetCode(const CString&);
    CString GetCode() const; // with the parameters' present values

    CArray<Parameter>* GetParams() { return &parameters; } // the first block of each name

    // Plain source, by the blocks as SetCode had them. With a writer, sounds go into its movie and their
    // blocks become the names they are exported under; nothing, where there is no such sound.
    CString GenerateCode(CSWFExporter*) const;

    bool CanDefault() const { return parameters.empty(); }
    bool CanFlatten() const; // it has no sounds

private:
    CString           code, name;
    CArray<Parameter> parameters;
};

} // namespace TovixGDI
