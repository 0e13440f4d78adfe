/*
 * Drives a photo editor by member name through dispatch objects and brings its events back to
 * callbacks. Requests go through Try, which first acts on waiting events and then turns an
 * exception into an empty answer. Connect and OpenDocument each add one to connectionCount;
 * Disconnect and the close of a connected document each take one away, and at zero the editor's
 * objects are released. Events come the other way: a document's sink queues them under eventLock,
 * and Deliver hands them on later, outside the editor's call.
 */
#include "src/photoeditor/LumvexServer.h"

#include "platform/base/Errors.h"
#include "platform/base/Host.h"
#include "platform/base/ProcessEnd.h"

#include <algorithm>

namespace TovixGDI {

using Object   = Kernel::CPtr<IDispatch>;
using Document = LumvexServer::Document;

namespace {

const COleDynamicDispatchDriver& Require(const Document& document) {
    // Thrown inside Try, this makes a null document answer like a failed call.
    if (!document)
        throw CException("No document");
    return *document;
}

} // namespace

EditorServer& PhotoEditor() {
    static EditorServer                editor;
    [[maybe_unused]] static const bool ends = AtProcessEnd([] { editor = {}; });
    return editor;
}

LumvexServer* LumvexServer::Instance(void*) {
    static LumvexServer                server;
    [[maybe_unused]] static const bool ends = AtProcessEnd([] { server.~LumvexServer(); });
    return &server;
}

// Also an answer of the wrong type throws.
template <class Call>
auto LumvexServer::Try(Call call) {
    // This stands outside the try block, so what a callback throws is not taken for a failure of
    // this call. A close that was waiting is counted before the call uses the link.
    Deliver();
    try {
        return call();
    } catch (const std::exception&) {
        return decltype(call())();
    }
}

bool LumvexServer::Connect() {
    return Try([&] {
        if (!application.GetDispatch()) {
            const COleDynamicDispatchDriver started(PhotoEditor().create ? PhotoEditor().create() : nullptr);
            const Object                    list = std::get<Object>(started.GetProperty("Documents"));
            if (!list)
                return false;
            // Kept only once the list of documents is there, so a failed start leaves the link
            // unconnected and the next Connect starts anew.
            application = started;
            documents.AttachDispatch(list);
        }
        ++connectionCount;
        return true;
    });
}

void LumvexServer::Disconnect() {
    Deliver();
    CountDown();
}

void LumvexServer::CountDown() {
    // At zero a surplus Disconnect does nothing; a negative count would keep later connections
    // from being released at the right time.
    if (connectionCount > 0 && --connectionCount == 0) {
        documents.ReleaseDispatch();
        application.ReleaseDispatch();
    }
}

bool LumvexServer::Show(bool show) {
    return Try([&] {
        application.InvokeMethod("Show", {show});
        return true;
    });
}

CString LumvexServer::GetFullPathToServer() const {
    constexpr std::u16string_view around = u"\\/:*?\"<>|";
    CString                       path   = PhotoEditor().path;
    // Trims quotes, separators and the like from the end, then from the start: "/opt/editor/" in
    // quotes becomes /opt/editor. If nothing else is in the path, npos + 1 is 0 and all of it
    // goes.
    path.erase(path.find_last_not_of(around) + 1);
    return path.erase(0, path.find_first_not_of(around.substr(2))); // a slash in front is the root
}

bool LumvexServer::LoadIconsFromServer(const std::vector<int>& sizes, std::vector<Icon>& found) {
    return Try([&] {
        // Settled before the loop, or the first icon stored would turn the remaining sizes into
        // lookups. On a first load a size without an icon appends nothing, but later it appends
        // null, so results cannot be matched to sizes by position.
        const bool cached = !icons.empty();
        if (!cached && !PhotoEditor().icon)
            return false;
        for (const int size : sizes)
            if (cached)
                found.push_back(icons.contains(size) ? icons[size] : nullptr);
            else if (const Icon icon = PhotoEditor().icon(size))
                found.push_back(icons[size] = icon);
        return true;
    });
}

LumvexServer::Icon LumvexServer::LoadIconFromServer(int size) {
    std::vector<Icon> found;
    return LoadIconsFromServer({size}, found) && !found.empty() ? found.front() : nullptr;
}

// ---- Documents

int LumvexServer::GetOpenDocumentCount() {
    return Try([&] { return std::get<int32_t>(documents.InvokeMethod("Count")); });
}

std::vector<Object> LumvexServer::GetDocumentEnumerator() {
    return Try([&] { return std::get<std::vector<Object>>(documents.GetProperty("_NewEnum")); });
}

// The path must match exactly. Each call wraps the object in a new driver, which is not the one
// that OpenDocument keeps in its connections.
Document LumvexServer::IsDocumentOpen(const CString& path) {
    const std::vector<Object> all = GetDocumentEnumerator();
    return Try([&]() -> Document {
        for (const Object& object : all)
            if (const Document document = new COleDynamicDispatchDriver(object);
                object && std::get<CString>(document->GetProperty("PathName")) == path)
                return document;
        return nullptr;
    });
}

Document LumvexServer::OpenDocument(const CString& path, bool flag) {
    return Try([&]() -> Document {
        const Object object = std::get<Object>(documents.InvokeMethod("Open", {path, flag}));
        if (!object)
            return nullptr;
        const Document document = new COleDynamicDispatchDriver(object);
        // The sink holds the document, whose object may hold the sink, a ring that OnCloseDocument
        // breaks. If Advise throws, nothing has been recorded or counted yet.
        connections.push_back({document, object->Advise(new LumvexEventSink(this, document))});
        ++connectionCount;
        return document;
    });
}

CString LumvexServer::GetDocumentPathName(Document document) {
    return Try([&] { return std::get<CString>(Require(document).GetProperty("PathName")); });
}

bool LumvexServer::SetTitle(Document document, const CString& title) {
    return Try([&] {
        Require(document).SetProperty("Title", title);
        return true;
    });
}

bool LumvexServer::SaveDocument(Document document) {
    return Try([&] { return std::get<bool>(Require(document).InvokeMethod("Save")); });
}

bool LumvexServer::CloseDocument(Document document) {
    // This only asks the editor to close. The connection and its count stay until OnClose arrives
    // and is delivered.
    return Try([&] { return std::get<bool>(Require(document).InvokeMethod("Close", {false})); });
}

void LumvexServer::AbandonDocument(Document document) {
    // Cleared first, so that OnCloseDocument drops the connection without telling anyone. A close
    // event that comes afterwards finds no connection and is not counted twice.
    context = 0;
    closed = saved = savedAs = nullptr;
    OnCloseDocument(document, 0);
}

// ---- Events

bool LumvexServer::Set(Callback& place, intptr_t given, Callback callback) {
    context = given;
    place   = callback;
    return true;
}

bool LumvexServer::Tell(Callback callback, const Document& document, int flag) const {
    if (callback)
        callback(context, document.get(), flag);
    return true;
}

bool LumvexServer::Post(Event event) {
    {
        const std::lock_guard lock(eventLock);
        events.push_back(std::move(event));
    }
    // The lock is free again by now: a host that ran the function at once would otherwise block in
    // Deliver on the same mutex.
    if (Host().post)
        Host().post([this] { Deliver(); });
    return true;
}

// One at a time, since a callback may call the link again
void LumvexServer::Deliver() {
    for (std::unique_lock lock(eventLock); !events.empty(); lock.lock()) {
        const Event event = std::move(events.front());
        // Removed before it is handled, so a nested Deliver goes on with the next event instead of
        // repeating this one.
        events.pop_front();
        lock.unlock();
        (this->*event.handle)(event.document, event.flag);
    }
}

bool LumvexServer::OnCloseDocument(Document document, int flag) {
    // The callback runs while the document is still connected. The search comes after it, because
    // the callback may open or abandon documents and so change the list.
    Tell(closed, document, flag);
    const auto found = std::ranges::find(connections, document, &DocumentConnection::document);
    if (found == connections.end())
        return false;
    // Copied, since erasing the connection ends the life of the entry that holds it.
    const int cookie = found->cookie;
    connections.erase(found);
    try {
        if (const Object object = document->GetDispatch())
            object->Unadvise(cookie);
    } catch (const std::exception&) { // the editor has gone already
    }
    document->ReleaseDispatch(); // a sink that the editor keeps would keep its document in turn
    CountDown();
    return true;
}

IDispatch::Value LumvexEventSink::Invoke(std::string_view member, Kind, std::span<const Value> arguments) {
    const auto event = member == "OnClose"    ? &LumvexEventSink::OnClose
                       : member == "OnSave"   ? &LumvexEventSink::OnSave
                       : member == "OnSaveAs" ? &LumvexEventSink::OnSaveAs
                                              : nullptr;
    // Each known event carries exactly one number. The handlers only queue it, so the editor's
    // call returns without waiting for the callbacks unless the host's post runs them at once.
    if (!event || arguments.size() != 1)
        throw CException("No such event");
    (this->*event)(std::get<int32_t>(arguments[0]));
    return {};
}

int LumvexEventSink::Advise(Object) { throw CException("A sink has no events"); }

} // namespace TovixGDI
