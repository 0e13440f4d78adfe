#include "platform/objects/ClassProperty.h"

#include "platform/base/Text.h"
#include "platform/base/Verify.h"
#include "platform/objects/CompressionArchive.h"
#include "platform/objects/Forks.h"
#include "platform/objects/SavedClass.h"
#include "platform/objects/Xml.h"

#include <algorithm>
#include <cstring>

namespace {

// A key as XML holds it. Nearly all stand as they are, at no cost.
class XmlName {
public:
    explicit XmlName(const char* key) : name(key) {
        const auto  isLetter = [](char c) { return (c | 0x20) >= 'a' && (c | 0x20) <= 'z'; };
        const char* end      = key + (*key == '_' && key[1] != 'x');
        while (isLetter(*end) || (end != key && *end >= '0' && *end <= '9'))
            ++end;
        if (*end || end == key) {
            escaped = *key ? EscapeForXml(FromUtf8(key), true) : "_";
            name    = escaped.c_str();
        }
    }
    XmlName(const XmlName&) = delete;

    operator const char*() const { return name; }

private:
    const char* name;
    std::string escaped;
};

// Forks go by their names, but a dot or a slash would make them other members of the container.
std::string ToMemberName(const std::string& fork) {
    if (fork.find_first_of("./_") == fork.npos)
        return fork;
    std::string name;
    for (const char letter : EscapeForXml(FromUtf8(fork), false))
        name += letter == '.' || letter == '/' ? FormatA("_x%04X_", letter) : std::string(1, letter);
    return name;
}

std::string ToForkName(std::string_view member) {
    CString name;
    return member.find("_x") != member.npos && GetValue(member, name) ? ToUtf8(name) : std::string(member);
}

// Another program's member may have a fork's name. In any encoding, a tree begins with a mark, blanks and <.
bool MayBeXml(std::string_view member) {
    const size_t start = member.find_first_not_of(std::string_view("\0\xEF\xBB\xBF\xFE\xFF \t\r\n", 10));
    return start != member.npos && member[start] == '<';
}

std::unique_ptr<pugi::xml_document> Parse(std::string_view xml) {
    auto document = std::make_unique<pugi::xml_document>();
    if (!document->load_buffer(xml.data(), xml.size()) || !document->document_element())
        return nullptr;
    return document;
}

} // namespace

// Nodes

IClassProperty* IClassProperty::AddProperty(const char* name) {
    return session->GetHandle(
        session->forks->AddChild(pugi::xml_node(element), XmlName(name)).internal_object());
}

IClassProperty* IClassProperty::GetChild(const char* name) const {
    return session->GetHandle(
        session->forks->FindChild(pugi::xml_node(element), XmlName(name)).internal_object());
}

std::vector<IClassProperty*> IClassProperty::GetChildren(const char* name) const {
    const XmlName                stored(name); // the range keeps the pointer
    std::vector<IClassProperty*> children;
    for (const pugi::xml_node child : pugi::xml_node(element).children(stored))
        children.push_back(session->GetHandle(child.internal_object()));
    return children;
}

void IClassProperty::AddAttribute(const char* name, const CVariant& value) {
    SetAttribute(pugi::xml_node(element), XmlName(name), value.text.c_str());
}

bool IClassProperty::GetAttribute(const char* name, CVariant& value) const {
    const pugi::xml_attribute attribute = pugi::xml_node(element).attribute(XmlName(name));
    if (attribute)
        value.text = attribute.value();
    return attribute;
}

bool IClassProperty::ContainsAttribute(const char* name) const {
    return pugi::xml_node(element).attribute(XmlName(name));
}

bool IClassProperty::WriteObject(const char* className, const IPropHandler* object) {
    return className && object && session->WriteObject(*this, className, *object);
}

IPropHandler* IClassProperty::ReadObject() { return session->ReadObject(element); }

void IClassProperty::OnReadFailed(IPropHandler* object) {
    const pugi::xml_node node(element);
    TCTraceError(FormatA("Cannot read an object of class \"%.80s\" as \"%.80s\"",
                         node.attribute(CLASS_TAG).value(), node.name()));
    session->forks->NoteDamage();
    const auto* counted = dynamic_cast<const Kernel::CRefCount*>(object);
    if (!counted || counted->GetRefCount() == 0)
        delete object;
}

void IClassProperty::OnReadFailed(const char* attribute) const {
    const pugi::xml_node node(element);
    TCTraceError(FormatA("Cannot read \"%.80s\" as \"%.80s\" of \"%.80s\"",
                         node.attribute(XmlName(attribute)).value(), attribute, node.name()));
    session->forks->NoteDamage();
}

bool IClassProperty::GetSaveDefaults() const { return session->saveDefaults; }
bool IClassProperty::GetLoadDefaults() const { return true; }

// Forks

void TCClassPropertySession::Forks::Adopt(const std::string& name, Document document) {
    Document&            place = byName[name];
    const pugi::xml_node root  = document->document_element();
    if (place || root.first_attribute() || root.first_child()) // a root alone brings no numbers
        elements.clear();
    if (place) { // numbers and homes spoke of what goes
        replaced.push_back(std::move(place));
        objects.clear();
        homes.clear();
    }
    place = std::move(document);
}

pugi::xml_node TCClassPropertySession::Forks::FindChild(pugi::xml_node parent, const char* name) {
    constexpr int few  = 32; // are looked at as quickly
    int           seen = 0;
    for (const pugi::xml_node child : parent.children()) {
        if (std::strcmp(child.name(), name) == 0)
            return child;
        if (++seen == few)
            break;
    }
    if (seen < few)
        return {};
    const auto [known, isNew] = children.try_emplace(parent.internal_object());
    if (isNew)
        for (const pugi::xml_node child : parent.children())
            known->second.try_emplace(child.name(), child);
    const auto found = known->second.find(name);
    return found == known->second.end() ? pugi::xml_node() : found->second;
}

pugi::xml_node TCClassPropertySession::Forks::AddChild(pugi::xml_node parent, const char* name) {
    const pugi::xml_node child = Made(parent.append_child(name));
    if (const auto known = children.find(parent.internal_object()); known != children.end())
        known->second.try_emplace(child.name(), child);
    return child;
}

void TCClassPropertySession::Forks::NoteDamage() const {
    if (archive)
        archive->NoteDamage();
}

bool TCClassPropertySession::Forks::Admit(int height) {
    const bool admitted = nesting.Refer(height);
    cuts += !admitted;
    return admitted;
}

// All elements whose attribute, an id or a reference, has a number
std::unordered_map<int, pugi::xml_node> TCClassPropertySession::Forks::Gather(const char* attribute) const {
    struct Gatherer : pugi::xml_tree_walker { // walks without recursion, however deep the tree
        const char*                             attribute;
        std::unordered_map<int, pugi::xml_node> found;

        bool for_each(pugi::xml_node& node) override {
            if (const int number = node.attribute(attribute).as_int())
                found.emplace(number, node);
            return true;
        }
    } gatherer;
    gatherer.attribute = attribute;
    for (const auto& [name, document] : byName)
        document->traverse(gatherer);
    return std::move(gatherer.found);
}

// An object in the fork of its kind goes with the last element that named it: that may have stood in a fork
// which was replaced.
void TCClassPropertySession::Forks::DropUnnamed() {
    for (bool dropped = !replaced.empty(); dropped;) { // what goes may have named others
        const auto named     = Gather(IClassProperty::REF_TAG);
        const auto isUnnamed = [&](pugi::xml_node item) {
            const int id = item.attribute(IClassProperty::ID_TAG).as_int();
            return apart.contains(id) && !named.contains(id);
        };
        dropped = false;
        for (const auto& [name, document] : byName) {
            if (std::ranges::none_of(document->document_element().children(), isUnnamed))
                continue;
            auto rest = std::make_unique<pugi::xml_document>();
            rest->reset(*document);
            pugi::xml_node root = rest->document_element();
            for (pugi::xml_node item = root.first_child(); item;)
                if (const pugi::xml_node seen = std::exchange(item, item.next_sibling()); isUnnamed(seen))
                    root.remove_child(seen);
            Adopt(name, std::move(rest));
            dropped = true;
        }
    }
}

pugi::xml_node TCClassPropertySession::Forks::FindElement(int id) {
    if (elements.empty()) {
        elements    = Gather(IClassProperty::ID_TAG);
        elements[0] = {}; // gathered, even if there are none
    }
    const auto found = elements.find(id);
    return found == elements.end() ? pugi::xml_node() : found->second;
}

int TCClassPropertySession::Forks::GetFreeId() {
    int id = lastId + 1;
    while (FindElement(id)) // a fork that was read has numbers of its own
        ++id;
    return id;
}

TCClassPropertySession::TCClassPropertySession() : forks(std::make_unique<Forks>()) {}
TCClassPropertySession::~TCClassPropertySession() = default;

Kernel::CPtr<TCClassPropertySession> TCClassPropertySession::Create(const char* rootName) {
    Kernel::CPtr<TCClassPropertySession> session = new TCClassPropertySession;
    if (rootName)
        session->forks->rootName = rootName;
    return session;
}

IClassProperty* TCClassPropertySession::GetHandle(pugi::xml_node_struct* element) {
    return element ? &forks->handles.emplace_back(IClassProperty(this, element)) : nullptr;
}

IClassProperty* TCClassPropertySession::CreateProperty(const char* name) {
    name                          = name ? name : forks->rootName.c_str();
    auto                 document = std::make_unique<pugi::xml_document>();
    const pugi::xml_node root     = Made(document->append_child(XmlName(name)));
    forks->Adopt(name, std::move(document));
    return GetHandle(root.internal_object());
}

IClassProperty* TCClassPropertySession::GetFork(const char* name, bool create) {
    const auto found = forks->byName.find(name ? name : forks->rootName);
    if (found != forks->byName.end())
        return GetHandle(found->second->document_element().internal_object());
    return create ? CreateProperty(name) : nullptr;
}

std::string TCClassPropertySession::WriteProperties(const char* fork) {
    const auto found = forks->byName.find(fork ? fork : forks->rootName);
    return found == forks->byName.end() ? std::string() : ToXml(*found->second, pugi::format_no_declaration);
}

bool TCClassPropertySession::ReadProperties(const char* fork, std::string_view xml) {
    Forks::Document document = Parse(xml);
    if (!document)
        return false;
    forks->Adopt(fork ? fork : forks->rootName, std::move(document));
    return true;
}

bool TCClassPropertySession::ReadRoot(const char* fork, std::string_view head) {
    auto document = std::make_unique<pugi::xml_document>();
    document->load_buffer(head.data(), head.size()); // keeps what comes before an error
    pugi::xml_node root = document->document_element();
    if (!root)
        return false;
    root.remove_children();
    forks->Adopt(fork ? fork : forks->rootName, std::move(document));
    return true;
}

void TCClassPropertySession::SetMarshall(TCCompressionArchive* archive) {
    if (std::exchange(forks->archive, archive) != archive) {
        forks->blobs.clear();
        forks->blobsByHash.clear();
    }
}

int TCClassPropertySession::XMLSaveAllUsedForksToArchive() {
    forks->DropUnnamed();
    for (const auto& [name, document] : forks->byName) {
        const std::string xml = WriteProperties(name.c_str());
        if (!forks->archive || !forks->archive->AddFile(ToMemberName(name).c_str(), xml.data(), xml.size()))
            return 0;
    }
    return int(forks->byName.size());
}

bool TCClassPropertySession::XMLLoadAllForksFromArchive() {
    if (!forks->archive)
        return false;
    std::map<std::string, Forks::Document> read;
    for (const std::string& name : forks->archive->GetFileNames()) {
        if (!TCCompressionArchive::IsForkName(name))
            continue;
        const auto member = forks->archive->Extract(name.c_str());
        if (!member)
            return false;
        const std::string_view xml(reinterpret_cast<const char*>(member->GetData()), member->GetSize());
        if (MayBeXml(xml) && !(read[ToForkName(name)] = Parse(xml)))
            return false;
    }
    for (auto& [name, document] : read)
        forks->Adopt(name, std::move(document));
    return !read.empty();
}

// Objects

bool TCClassPropertySession::WriteObject(IClassProperty& node, const char* className,
                                         const IPropHandler& object) {
    const auto referTo = [&](pugi::xml_node home) {
        if (!home.attribute(IClassProperty::ID_TAG)) {
            forks->lastId = forks->GetFreeId();
            SetAttribute(home, IClassProperty::ID_TAG, std::to_string(forks->lastId).c_str());
            forks->elements[forks->lastId] = home;
        }
        SetAttribute(pugi::xml_node(node.element), IClassProperty::REF_TAG,
                     home.attribute(IClassProperty::ID_TAG).value());
    };

    const auto write = [&](IClassProperty* place) {
        const size_t cuts = forks->cuts;
        if (!forks->Admit(1))
            return false;
        const Nesting::Level level(forks->nesting);
        const bool           written = object.GetProperties(place);
        if (forks->homes.contains(&object))
            forks->heights[&object] = level.GetHeight();
        return written && forks->cuts == cuts;
    };

    const auto* const          own    = dynamic_cast<const CObject*>(&object);
    const CRuntimeClass* const record = own ? own->GetRuntimeClass() : nullptr;
    if (record && std::string_view(className) == record->m_lpszClassName)
        NoteSaved(*record);
    node.AddAttribute(IClassProperty::CLASS_TAG, className);
    const auto* counted = dynamic_cast<const Kernel::CRefCount*>(&object);
    if (!counted)
        return write(&node);
    if (const auto known = forks->homes.find(&object); known != forks->homes.end()) {
        referTo(known->second);
        return forks->Admit(forks->heights[&object]);
    }

    IClassProperty* home = &node;
    if (const char* fork = object.GetFork()) {
        const bool discrete = discreteResources && std::string_view(fork) == "resources";
        home                = GetFork(discrete ? std::to_string(forks->GetFreeId()).c_str() : fork, true)
                   ->AddProperty(IClassProperty::ITEM_TAG);
        home->AddAttribute(IClassProperty::CLASS_TAG, className);
        referTo(pugi::xml_node(home->element));
        forks->apart.insert(pugi::xml_node(home->element).attribute(IClassProperty::ID_TAG).as_int());
    }
    if (counted->GetRefCount() > 0) { // else a member or a local: another may soon stand at its address
        forks->held.emplace_back(counted);
        forks->homes[&object] = pugi::xml_node(home->element);
    }
    return write(home);
}

IPropHandler* TCClassPropertySession::CreateObject(const char* className, IClassProperty*) {
    const CRuntimeClass*     record = CRuntimeClass::Find(className);
    std::unique_ptr<CObject> object(record ? record->CreateObject() : nullptr);
    auto*                    handler = dynamic_cast<IPropHandler*>(object.get());
    if (handler)
        object.release();
    return handler;
}

void TCClassPropertySession::RegisterCreatedObject(int id, IPropHandler* object) {
    const auto* counted = dynamic_cast<const Kernel::CRefCount*>(object);
    forks->objects[id]  = counted ? object : nullptr;
    if (counted)
        forks->held.emplace_back(counted);
}

IPropHandler* TCClassPropertySession::ReadObject(pugi::xml_node_struct* element) {
    const pugi::xml_node      node(element);
    const pugi::xml_attribute reference = node.attribute(IClassProperty::REF_TAG);
    const int                 id = (reference ? reference : node.attribute(IClassProperty::ID_TAG)).as_int();
    if (!reference && id == 0)
        return BuildObject(element);

    if (const auto [known, isNew] = forks->objects.emplace(id, nullptr); !isNew)
        return forks->Admit(forks->heights[known->second]) ? known->second : nullptr;
    IPropHandler* object = BuildObject(reference ? forks->FindElement(id).internal_object() : element);
    RegisterCreatedObject(id, object);
    if (reference && object && object->GetFork())
        forks->apart.insert(id);
    return object;
}

IPropHandler* TCClassPropertySession::BuildObject(pugi::xml_node_struct* element) {
    const pugi::xml_node node(element);
    const char*          className = node.attribute(IClassProperty::CLASS_TAG).value();
    const size_t         cuts      = forks->cuts;
    if (!*className || !forks->Admit(1) || std::ranges::count(forks->open, node))
        return nullptr;

    struct Opened {
        std::vector<pugi::xml_node>& open;
        ~Opened() { open.pop_back(); }
    };
    forks->open.push_back(node);
    const Opened         opened{forks->open};
    const Nesting::Level level(forks->nesting);

    IClassProperty*               handle = GetHandle(element);
    IPropHandler* const           object = CreateObject(className, handle);
    std::unique_ptr<IPropHandler> owned;
    if (const auto* counted = dynamic_cast<const Kernel::CRefCount*>(object))
        forks->held.emplace_back(counted);
    else
        owned.reset(object);
    if (!object || !(CreatesComplete(className) || object->SetProperties(handle)) || forks->cuts != cuts)
        return nullptr;
    if (node.attribute(IClassProperty::ID_TAG))
        forks->heights[object] = level.GetHeight();
    owned.release();
    return object;
}
