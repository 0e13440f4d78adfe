#pragma once

#include "platform/objects/ClassProperty.h"
#include "platform/objects/Nesting.h"

#include <pugixml.hpp>

#include <deque>
#include <map>
#include <set>
#include <string_view>
#include <unordered_map>

// The insides of a property session, for the sources of this room only
struct TCClassPropertySession::Forks {
    using Document = std::unique_ptr<pugi::xml_document>;

    std::string                     rootName = "Root";
    std::map<std::string, Document> byName;
    std::vector<Document>           replaced; // handles may still point into them
    std::deque<IClassProperty>      handles;

    // The first child of each name, of the elements that have many
    using Children = std::unordered_map<std::string_view, pugi::xml_node>;
    std::unordered_map<const pugi::xml_node_struct*, Children> children;

    pugi::xml_node FindChild(pugi::xml_node parent, const char* name);
    pugi::xml_node AddChild(pugi::xml_node parent, const char* name);

    std::vector<Kernel::CPtr<const Kernel::CRefCount>>
        held; // so that no address comes to mean another object

    // Writing: the element that holds each counted object
    std::unordered_map<const IPropHandler*, pugi::xml_node> homes;
    int                                                     lastId = 0;
    std::set<int>                                           apart; // ids of those in the fork of their kind

    // Reading, and how deep both go
    static constexpr int deepestObject = 256;

    Nesting                                      nesting{deepestObject};
    std::unordered_map<const IPropHandler*, int> heights;  // of the objects that have an id
    std::unordered_map<int, pugi::xml_node>      elements; // by id; gathered when a reference first asks
    std::unordered_map<int, IPropHandler*> objects; // null: being read, refused, or owned by its one reader
    std::vector<pugi::xml_node>            open;    // whose objects are being read, the outermost first

    // Blocks of bytes
    struct Blob { // one or the other
        Kernel::CPtr<Kernel::ITicket>    ticket;
        Kernel::CPtr<Kernel::RefRawData> block;
        bool                             damaged = false;
    };

    TCCompressionArchive*                        archive = nullptr;
    std::unordered_multimap<size_t, std::string> blobsByHash;
    std::unordered_map<std::string, Blob>        blobs; // by member name

    // An object too deep fails all that are open around it, whatever their classes make of a missing part.
    size_t cuts = 0;
    bool   Admit(int height);

    void           NoteDamage() const;
    Blob           ReadBlob(const std::string& value, TCCloakroom*);
    void           Adopt(const std::string& name, Document);
    void           DropUnnamed();
    pugi::xml_node FindElement(int id);
    int            GetFreeId();

    std::unordered_map<int, pugi::xml_node> Gather(const char* attribute) const;
};
