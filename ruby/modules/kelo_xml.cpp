// The Ruby module KeloXML: documents, their nodes, and escaping.

#include "ruby/dom.h"
#include "ruby/modules/modules.h"

#include <ranges>

using ruby::Value;

namespace {

// The toRuby overloads let one method body wrap whatever the DOM call returns, be it a node, a
// list of nodes, a text or an optional value.
Value toRuby(const DomNode& node) { return ruby::Wrapped<DomNode>::make(node); }

Value toRuby(const std::vector<DomNode>& nodes) {
    const Value array = Value::array();
    for (const DomNode& node : nodes) array.push(toRuby(node));
    return array;
}

// Passes through a UTF-8 std::string. The optional overload below gives nil when there is no
// value.
Value toRuby(const QString& text) { return text.toStdString(); }
template<class T> Value toRuby(const std::optional<T>& value) { return value ? toRuby(*value) : Value(); }

// Of documents and nodes.
template<class T> Value toString(T& self) { return toRuby(self.toString()); }
// One template serves both documents and nodes, which offer the same call; defineKeloXML
// instantiates it for each.
template<class T> Value elementsByTagName(T& self, QString tag) {
    return toRuby(self.elementsByTagName(tag));
}
template<class T> Value firstChildElement(T& self, QString tag) {
    return toRuby(self.firstChildElement(tag));
}

// Ruby has already allocated the object with default content; this replaces it with a document
// made from the text.
Value initializeDocument(ruby::Object<DomDocument> self, QString text) {
    self.content = DomDocument(text);
    return self.value;
}
Value documentElement(DomDocument& self) { return toRuby(self.documentElement()); }

// The empty first argument is the namespace, so scripts pass just a name, here and in
// setAttribute.
Value attribute(DomNode& self, QString name) { return toRuby(self.attribute({}, name)); }
bool setAttribute(DomNode& self, QString name, QString value) { return self.setAttribute({}, name, value); }
Value firstChild(DomNode& self) { return toRuby(self.firstChild()); }
void removeChild(DomNode& self, DomNode& child) { self.removeChild(child); }
void appendChild(DomNode& self, DomNode& child) { self.appendChild(child); }
// The new child comes first, then the node that it is to precede.
void insertBefore(DomNode& self, DomNode& child, DomNode& reference) { self.insertBefore(child, reference); }
Value nodeValue(DomNode& self) { return toRuby(self.get().nodeValue()); }
bool isNull(DomNode& self) { return self.get().isNull(); }

void replaceChild(DomNode& self, DomNode& child, DomNode& old) {
    // Raises before the DOM is touched. The other node methods here have no such check and hand a
    // null node on to DomNode.
    if (isNull(self)) ruby::raise(rb_eArgError, "self contains a null node");
    self.replaceChild(child, old);
}

// The ampersand is escaped first and unescaped last, so that nothing is done twice.
constexpr std::pair<const char*, const char*> entities[] = {
    {"&", "&amp;"}, {"<", "&lt;"}, {">", "&gt;"}, {"'", "&apos;"}, {"\"", "&quot;"}};

// Turns a<b & c into a&lt;b &amp; c. Were the ampersand replaced last, the first entity would end
// up as &amp;lt;. The text is a copy, so it can be edited in place.
Value escape(QString text) {
    for (const auto& [character, entity] : entities) text.replace(character, entity);
    return toRuby(text);
}

// Turns &amp;lt; into &lt; and not into a bare <, since no later step looks at the restored
// ampersand. Numeric references such as &#65; stay as they are.
Value unescape(QString text) {
    for (const auto& [character, entity] : std::views::reverse(entities)) text.replace(entity, character);
    return toRuby(text);
}

} // namespace

void defineKeloXML() {
    const ruby::Module module("KeloXML");
    // With `to_str` Ruby accepts the object wherever it converts to a string implicitly, for
    // instance on the right of a string's `+`. Nodes get the same below.
    ruby::Class<DomDocument>(module, "QDomDocument")
        .method<initializeDocument>("initialize")
        .method<toString<DomDocument>>("to_s")
        .method<toString<DomDocument>>("to_str")
        .method<documentElement>("documentElement")
        .method<elementsByTagName<DomDocument>>("elementsByTagName")
        .method<firstChildElement<DomDocument>>("firstChildElement");
    ruby::Class<DomNode>(module, "QDomNode")
        .method<attribute>("attribute")
        .method<setAttribute>("setAttribute")
        .method<firstChild>("firstChild")
        .method<firstChildElement<DomNode>>("firstChildElement")
        .method<removeChild>("removeChild")
        .method<appendChild>("appendChild")
        .method<insertBefore>("insertBefore")
        .method<replaceChild>("replaceChild")
        .method<elementsByTagName<DomNode>>("elementsByTagName")
        .method<nodeValue>("nodeValue")
        .method<toString<DomNode>>("to_s")
        .method<toString<DomNode>>("to_str")
        .method<isNull>("isNull");
    module.function<escape>("escape").function<unescape>("unescape");
}
