#pragma once

// Nodes of XML documents as the scripts of both languages hold them.

#include <QDomDocument>

#include <memory>
#include <optional>
#include <vector>

// Qt's nodes point to their document without keeping it. This one keeps it, and all others that it has
// exchanged nodes with.
class DomNode {
public:
    DomNode() = default; // null
    const QDomNode& get() const { return node; }

    DomNode firstChild() const { return relative(node.firstChild()); }
    DomNode firstChildElement(const QString& tag) const { return relative(node.firstChildElement(tag)); }
    DomNode clone(bool deep) const { return relative(node.cloneNode(deep)); }
    std::vector<DomNode> childNodes() const { return relatives(node.childNodes()); }
    std::optional<std::vector<DomNode>> elementsByTagName(const QString& tag) const; // of elements only

    std::optional<QString> attribute(const QString& space, const QString& name) const;
    bool setAttribute(const QString& space, const QString& name, const QString& value); // false: no element
    QString toString() const;

    // A node that would become its own descendant stays where it is.
    void appendChild(const DomNode& child);
    void insertBefore(const DomNode& child, const DomNode& reference);
    void replaceChild(const DomNode& child, const DomNode& old);
    void removeChild(const DomNode& child) { node.removeChild(child.node); }

protected:
    struct Documents;

    DomNode relative(const QDomNode& other) const;
    std::vector<DomNode> relatives(const QDomNodeList&) const;
    bool adopt(const DomNode& child);

    std::shared_ptr<Documents> documents; // goes after the node
    QDomNode node;
};

class DomDocument : public DomNode {
public:
    explicit DomDocument(const QString& text = {}); // empty when the text is no XML

    DomNode documentElement() const { return relative(node.toDocument().documentElement()); }
    std::vector<DomNode> elementsByTagName(const QString& tag) const;
    DomNode createElement(const QString& space, const QString& name) const;
    DomNode createTextNode(const QString& text) const {
        return relative(node.toDocument().createTextNode(text));
    }
    QString toString() const { return node.toDocument().toString(1); }
};
