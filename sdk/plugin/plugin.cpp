/*
 * Keeps each object's interfaces in a singly linked list and answers searches by id from it.
 * addInterface puts a node at the head and newInterface takes the first match, so a later
 * interface hides an earlier one with the same id until it is removed. Plugin adds a name of its
 * own and reaches its type's data through its descriptor, which may be null.
 */
#include "sdk/plugin/plugin.h"

#include <cstring>
#include <new>

void PluginInterface::release() {
    if (PluginBase* owner = getPlugin()) owner->deleteInterface(this);
}

struct PluginBase::InterfaceListNode {
    InterfaceID id; // a copy of interface->getInterfaceID(), which makes searches quick
    PluginInterface* interface;
    int owned;
    InterfaceListNode* next;
};

// Owned interfaces go in the order in which they came: the list holds them newest first.
PluginBase::~PluginBase() {
    // The list is emptied before anything is released, so an interface that calls removeInterface
    // on its way out finds nothing and cannot disturb the loop.
    InterfaceListNode* oldest = nullptr;
    while (InterfaceListNode* node = interfaces) {
        interfaces = node->next;
        node->next = oldest;
        oldest = node;
    }
    while (InterfaceListNode* node = oldest) {
        oldest = node->next;
        if (node->owned && node->interface) node->interface->release();
        delete node;
    }
}

PluginInterface* PluginBase::newInterface(InterfaceID id) {
    for (InterfaceListNode* node = interfaces; node; node = node->next)
        if (node->id == id && node->interface) return node->interface;
    return nullptr;
}

bool PluginBase::addInterface(PluginInterface* interface, int owned) {
    const InterfaceID id = interface ? interface->getInterfaceID() : 0;
    auto* node = new (std::nothrow) InterfaceListNode{id, interface, owned, interfaces};
    if (!node) return false;
    interfaces = node;
    return true;
}

// Takes out the newest entry only and releases nothing, whatever owned says.
bool PluginBase::removeInterface(PluginInterface* interface) {
    for (InterfaceListNode** link = &interfaces; *link; link = &(*link)->next) {
        if ((*link)->interface != interface) continue;
        InterfaceListNode* node = *link;
        *link = node->next;
        delete node;
        return true;
    }
    return false;
}

Plugin::~Plugin() { delete[] name; }

void Plugin::setName(const char* text) {
    // The copy comes before the delete, since text may be the current name itself.
    char* copy = nullptr;
    if (text) copy = std::strcpy(new char[std::strlen(text) + 1], text);
    delete[] name;
    name = copy;
}

PluginID Plugin::getPluginID() {
    PluginDesc* desc = getPluginDesc();
    return desc ? desc->getPluginID() : 0;
}

const char* Plugin::getPluginTypeName() {
    PluginDesc* desc = getPluginDesc();
    return desc ? desc->getName() : nullptr;
}

void Plugin::deleteByDesc() {
    if (PluginDesc* desc = getPluginDesc()) desc->deletePlugin(this);
}
