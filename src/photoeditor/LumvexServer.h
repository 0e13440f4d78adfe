#pragma once

#include "src/bitmaps/LtBitmap.h"
#include "src/photoeditor/Dispatch.h"

#include <deque>
#include <map>
#include <mutex>

namespace TovixGDI {

// The photo editor, as the host lends it. Empty: none is installed. What the link calls:
//
//     application   property Documents; Show(bool)
//     documents     Count(); property _NewEnum, the list of them; Open(path, bool)
//     document      properties PathName and Title; Save() and Close(bool), which answer a bool;
//                   events OnClose, OnSave and OnSaveAs, with a number each
struct EditorServer {
    CString                                          path;   // of its program
    std::function<Kernel::CPtr<IDispatch>()>         create; // its application object
    std::function<Kernel::CPtr<CLtBitmap>(int size)> icon;
};

EditorServer& PhotoEditor();

// The link to the editor, for the main thread. Whatever fails answers false, 0, null or an empty text.
//
// Events are acted on later, outside the editor's call: through Host().post, or without that at the link's
// next call.
class LumvexServer {
public:
    using Document = Kernel::CPtr<COleDynamicDispatchDriver>;
    using Icon     = Kernel::CPtr<CLtBitmap>;
    using Callback = void (*)(intptr_t context, COleDynamicDispatchDriver*, int flag);

    static LumvexServer* Instance(void* parentWindow = nullptr);

    // The editor is held while there is a connection, and each opened document counts as one.
    bool Connect();
    void Disconnect();
    bool Show(bool);

    // Once icons have been loaded, only their sizes are answered; others are null.
    CString GetFullPathToServer() const;
    Icon    LoadIconFromServer(int size);
    bool    LoadIconsFromServer(const std::vector<int>& sizes, std::vector<Icon>& appendTo);

    int                                  GetOpenDocumentCount();
    std::vector<Kernel::CPtr<IDispatch>> GetDocumentEnumerator();
    Document                             IsDocumentOpen(const CString& path); // without its events

    // Its events reach the callbacks until the editor has closed it, or it is abandoned.
    Document OpenDocument(const CString& path, bool flag);
    CString  GetDocumentPathName(Document);
    bool     SetTitle(Document, const CString&);
    bool     SaveDocument(Document);
    bool     CloseDocument(Document);
    void     AbandonDocument(Document); // and all three callbacks with it

    // The last context is that of all three.
    bool SetClosedCallback(intptr_t context, Callback callback) { return Set(closed, context, callback); }
    bool SetSavedCallback(intptr_t context, Callback callback) { return Set(saved, context, callback); }
    bool SetSavedAsCallback(intptr_t context, Callback callback) { return Set(savedAs, context, callback); }

    // For any thread
    bool FireEventOnClose(Document document, int flag) {
        return Post({&LumvexServer::OnCloseDocument, document, flag});
    }
    bool FireEventOnSave(Document document, int flag) {
        return Post({&LumvexServer::OnSaveDocument, document, flag});
    }
    bool FireEventOnSaveAs(Document document, int flag) {
        return Post({&LumvexServer::OnSaveAsDocument, document, flag});
    }

    bool OnCloseDocument(Document, int flag); // false: it was not open through the link
    bool OnSaveDocument(Document document, int flag) { return Tell(saved, document, flag); }
    bool OnSaveAsDocument(Document document, int flag) { return Tell(savedAs, document, flag); }

protected:
    LumvexServer()          = default;
    virtual ~LumvexServer() = default;

private:
    struct DocumentConnection {
        Document document;
        int      cookie;
    };

    struct Event {
        bool (LumvexServer::*handle)(Document, int);
        Document document;
        int      flag;
    };

    bool Set(Callback& place, intptr_t context, Callback);
    bool Tell(Callback, const Document&, int flag) const;
    bool Post(Event);
    void Deliver();
    void CountDown();

    template <class Call>
    auto Try(Call);

    COleDynamicDispatchDriver       application, documents;
    std::vector<DocumentConnection> connections;
    int                             connectionCount = 0;
    std::map<int, Icon>             icons;

    intptr_t context = 0;
    Callback closed = nullptr, saved = nullptr, savedAs = nullptr;

    std::mutex        eventLock;
    std::deque<Event> events;
};

// What the editor calls for the events of one document
class LumvexEventSink : public IDispatch {
public:
    LumvexEventSink(LumvexServer* link, LumvexServer::Document watched)
        : server(link), document(std::move(watched)) {}

    void OnClose(int flag) { server->FireEventOnClose(document, flag); }
    void OnSave(int flag) { server->FireEventOnSave(document, flag); }
    void OnSaveAs(int flag) { server->FireEventOnSaveAs(document, flag); }

    Value Invoke(std::string_view member, Kind, std::span<const Value>) override;
    int   Advise(Kernel::CPtr<IDispatch>) override;
    void  Unadvise(int) override {}

private:
    LumvexServer*          server;
    LumvexServer::Document document;
};

} // namespace TovixGDI
