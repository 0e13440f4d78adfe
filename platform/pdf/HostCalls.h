#pragma once

#include "platform/pdf/Document.h"

// What a host does itself around a CPdfRC. Lengths are points, narrow texts UTF-8, and null counts as empty.
// A text with a length other than 0 is UTF-16, and the length counts its bytes.
//
// Errors go to the handler: type 11 is a warning, and the call goes on without the thing. After any other
// type the handler may throw; if it does not, TovixPDF::Error is thrown.
//
// Parameters, the first five before the document begins:
//   compatibility    1.3 to 1.7, which is the default
//   pdfx             PDF/X-1:2001, PDF/X-1a:2001 or PDF/X-3:2002; these need an output intent
//   userpassword, masterpassword
//                    Only 1.7 protects well (AES-256); older readers know only ciphers that are broken today,
//                    and some only Western letters.
//   permissions      any of noprint, nomodify, nocopy, noannots; the master password lifts them. Fields are
//                    locked by nomodify and noannots together, and in PDF 1.3 by noannots alone.
//   openaction       fitpage, fitwidth or retain: the view of the first page, or of that which a GoTo opens
//   autosubsetting   false: fonts are embedded whole
//   FontOutline      name==path (or a virtual file): the fonts of fields can be loaded by that name
// Values:
//   compress         0 to 9
//   subsetlimit      a font of which more per cent are used is embedded whole,
//   subsetminsize    and so is one of fewer KB
//   TrimBox/llx      and so on, with BleedBox, CropBox, lly, urx and ury: of the open page
//
// An option list is `key=value key value ...`. A value with blanks stands in braces, which may nest. A
// backslash takes the meaning from a brace or backslash after it. A switch is true or false, and N a handle.
// A colour is {gray g}, {rgb r g b}, {cmyk c m y k} or none. An unknown key is a warning.
//   document   linearize, tempdirname, openmode (none, bookmarks, thumbnails, fullscreen, layers),
//              action {open N close N}
//   page       defaultrgb N, defaultcmyk N, transparency (DeviceGray, DeviceRGB, DeviceCMYK),
//              transition (replace, split, blinds, box, wipe, dissolve, glitter, fly, push, cover, uncover,
//              fade), duration (seconds until the next page), action {open N close N}
//   profile    usage=outputintent
//   field      value (any but Off turns a box or radio button on), items {a {b c}}, onstate, tooltip,
//              caption, icon N (a template), font N, fontsize, textcolour, fillcolour, bordercolour,
//              linewidth, readonly, required, multiline, maxlength, action {activate N}
//              Without `fontsize` a text is as small as it must be. Without `font` a field has Western
//              letters only; values in others need one that holds them. A button's state is its `onstate`, or
//              else the last part of its name in a group: some programs garble states that are not written in
//              Western letters, so plain ones serve best.
//   group      type (radiobutton or checkbox: its fields are one choice; mixed), value, tooltip, readonly,
//              required. Its fields are named group.field.
//   media      file (a path or a virtual file), mimetype, poster N, title, linewidth
//   action     GoTo: destination {page 1 left 0 top 0}. URI and SubmitForm: url. Launch: file. ResetForm.
//              JavaScript: script, scriptname (a named script that nothing refers to runs on opening)

using PDF_s = TovixPDF::Document;

// The writer has nothing that documents share, so these two have nothing to do.
inline void PDF_boot() {}
inline void PDF_shutdown() {}

// The places of three allocators and their argument; the writer allocates as the rest of the library does.
PDF_s* PDF_new2(TovixPDF::ErrorHandler, std::nullptr_t = {}, std::nullptr_t = {}, std::nullptr_t = {},
                std::nullptr_t = {});
void   PDF_delete(PDF_s*); // an open document leaves no file

int PDF_begin_document(PDF_s*, const char* path, int length, const char* options); // -1: it cannot be created
void PDF_close(PDF_s*);
void PDF_begin_page_ext(PDF_s*, double width, double height, const char* options);
void PDF_end_page_ext(PDF_s*, const char* options);

void PDF_set_parameter(PDF_s*, const char* key, const char* value);
void PDF_set_value(PDF_s*, const char* key, double);
void PDF_set_info(PDF_s*, const char* key, const char* value);

// An installed profile, a virtual file or, as an output intent, a registered name. -1: none that fits.
int PDF_load_iccprofile(PDF_s*, const char* name, int length, const char* options);
int PDF_create_action(PDF_s*, const char* type, const char* options); // also before the document begins

void PDF_create_pvf(PDF_s*, const char* name, int length, const void* bytes, size_t size,
                    const char* options);                  // copies
int  PDF_delete_pvf(PDF_s*, const char* name, int length); // -1: there is none
