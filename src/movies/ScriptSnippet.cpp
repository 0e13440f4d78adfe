#include "src/movies/ScriptSnippet.h"

#include "platform/objects/FileName.h"
#include "src/movies/SWFExporter.h"

#include <algorithm>

namespace TovixGDI {

namespace {

using Parameter = CScriptSnippet::Parameter;

bool IsSound(const Parameter& parameter) { return parameter.kind == u"SOUND"; }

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

// The text with replace(block) for each block. One that is never closed stays text.
template <class Replace>
CString ReplaceBlocks(std::u16string_view text, Replace replace) {
    CString result;
    for (size_t start, end;
         (start = text.find(u"[{")) != text.npos && (end = text.find(u"}]", start + 2)) != text.npos;
         text.remove_prefix(end + 2))
        result.append(text.substr(0, start)).append(replace(Split(text.substr(start + 2, end - start - 2))));
    return result.append(text);
}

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

bool CScriptSnippet::CanFlatten() const { return std::ranges::none_of(parameters, IsSound); }

} // namespace TovixGDI
