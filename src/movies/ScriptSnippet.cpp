/*
 * Handles scripts whose text holds blocks of the form [{kind|name|value|file|rest}]. ReplaceBlocks
 * finds them for all three users: SetCode collects one parameter for each name, GetCode writes the
 * blocks back with what the host changed, and GenerateCode puts plain values in their place, or
 * exported names for sounds.
 */
#include "src/movies/ScriptSnippet.h"

#include "platform/objects/FileName.h"
#include "src/movies/SWFExporter.h"

#include <algorithm>

namespace TovixGDI {

namespace {

using Parameter = CScriptSnippet::Parameter;

bool IsSound(const Parameter& parameter) { return parameter.kind == u"SOUND"; }

// Fields without a closing bar stay empty and the remainder goes to rest: "TEXT|title|Hi" has "Hi"
// in rest and no value. Bars after the fourth stay in rest.
Parameter Split(std::u16string_view content) {
    Parameter block;
    for (CString* field : {&block.kind, &block.name, &block.value, &block.file})
        if (const size_t end = content.find(u'|'); end != content.npos) {
            *field = content.substr(0, end);
            content.remove_prefix(end + 1);
        }
    block.rest = content;
    return block;
}

// The text with replace(block) for each block. Lists of objects begin like one, but have a colon or a quote
// before any bar. They stay text, and so does a block that is never closed.
template <class Replace>
CString ReplaceBlocks(std::u16string_view text, Replace replace) {
    CString result;
    size_t  done = 0;
    for (size_t start = 0; (start = text.find(u"[{", start)) != text.npos;) {
        const size_t contents = start + 2, sign = text.find_first_of(u"|:{}'\"", contents);
        if (sign == text.npos || text[sign] != u'|') {
            // Goes on just behind the "[{", so a block nested in an object list is still found.
            start = contents;
            continue;
        }
        const size_t end = text.find(u"}]", sign);
        if (end == text.npos)
            break;
        result.append(text.substr(done, start - done))
            .append(replace(Split(text.substr(contents, end - contents))));
        // In "a[{T|n|5||}]b" start is 1 and end is 10, so copying resumes at 12 and GenerateCode
        // gives "a5b".
        done = start = end + 2;
    }
    return result.append(text.substr(done));
}

// A copy in the temporary folder is preferred to the path in value. If there is no file or it
// cannot be added, the block becomes empty text.
CString ExportSound(const Parameter& block, CSWFExporter& writer) {
    const TCFileName copy(TCFileName::GetTempPathName(false) + TCFileName(block.file).GetTitle());
    const TCFileName file = copy.IsRegularFile() ? copy : TCFileName(block.value);
    const int        id   = file.Exists() ? writer.AddSoundFromFileName(file) : -1;
    if (id < 0)
        return {};
    const CString name = Format(u"snd_%d", id);
    writer.ExportAssets(name, writer.CurrentObjectID());
    return name;
}

} // namespace

void CScriptSnippet::SetCode(const CString& text) {
    code = text;
    parameters.clear();
    // Only the visits matter here; the resulting text is dropped. The first block of a name wins.
    ReplaceBlocks(code, [&](const Parameter& block) {
        if (std::ranges::find(parameters, block.name, &Parameter::name) == parameters.end())
            parameters.push_back(block);
        return CString();
    });
}

// Blocks of one name may differ, and do so until the host changes their parameter.
CString CScriptSnippet::GetCode() const {
    CScriptSnippet before;
    before.SetCode(code);
    return ReplaceBlocks(code, [&](Parameter block) {
        // Always found, since before was filled from this same code. With blocks of 1 and 2 under
        // one name, an untouched parameter (1) leaves both; set to 3, it makes both 3.
        const Parameter& first = *std::ranges::find(before.parameters, block.name, &Parameter::name);
        for (const Parameter& parameter : parameters)
            if (parameter.name == block.name) {
                if (parameter.value != first.value)
                    block.value = parameter.value;
                if (IsSound(block) && parameter.file != first.file)
                    block.file = parameter.file;
            }
        return Format(u"[{%s|%s|%s|%s|%s}]", block.kind, block.name, block.value, block.file, block.rest);
    });
}

CString CScriptSnippet::GenerateCode(CSWFExporter* writer) const {
    return ReplaceBlocks(code, [&](const Parameter& block) {
        return writer && IsSound(block) ? ExportSound(block, *writer) : block.value;
    });
}

// True as well when there are no parameters.
bool CScriptSnippet::CanFlatten() const { return std::ranges::none_of(parameters, IsSound); }

} // namespace TovixGDI
