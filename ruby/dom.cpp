#include "ruby/dom.h"

#include <QTextStream>

struct DomNode::Documents {
    std::vector<QDomDocument> kept;
    std::shared_ptr<Documents> joined; // which keeps them from then on

    static std::shared_ptr<Documents> keeper(std::shared_ptr<Documents> documents) {
        while (documents->joined) documents = documents->joined;
        return documents;
    }
};

DomNode DomNode::relative(const QDomNode& other) const {
    DomNode found;
    found.documents = documents;
    found.node = other;
    return found;
}

std::vector<DomNode> DomNode::relatives(const QDomNodeList& list) const {
    std::vector<DomNode> found;
    for (int i = 0; i < list.size(); i++) found.push_back(relative(list.at(i)));
    return found;
}

std::optional<std::vector<DomNode>> DomNode::elementsByTagName(const QString& tag) const {
    if (!node.isElement()) return std::nullopt;
    return relatives(node.toElement().elementsByTagName(tag));
}

std::optional<QString> DomNode::attribute(const QString& space, const QString& name) const {
    if (!node.isElement() || !node.attributes().contains(name)) return std::nullopt;
    const QDomElement element = node.toElement();
    return space.isEmpty() ? element.attribute(name) : element.attributeNS(space, name);
}

bool DomNode::setAttribute(const QString& space, const QString& name, const QString& value) {
    if (!node.isElement()) return false;
    if (space.isEmpty())
        node.toElement().setAttribute(name, value);
    else
        node.toElement().setAttributeNS(space, name, value);
    return true;
}

QString DomNode::toString() const {
    QString text;
    QTextStream stream(&text);
    node.save(stream, 0);
    return text;
}

bool DomNode::adopt(const DomNode& child) {
    if (node.isNull() || child.node.isNull()) return false;
    for (QDomNode ancestor = node; !ancestor.isNull(); ancestor = ancestor.parentNode())
        if (ancestor == child.node) return false;
    const auto own = Documents::keeper(documents), other = Documents::keeper(child.documents);
    if (own == other) return true;
    own->kept.insert(own->kept.end(), other->kept.begin(), other->kept.end());
    other->kept.clear();
    other->joined = own;
    return true;
}

void DomNode::appendChild(const DomNode& child) {
    if (adopt(child)) node.appendChild(child.node);
}

void DomNode::insertBefore(const DomNode& child, const DomNode& reference) {
    if (adopt(child)) node.insertBefore(child.node, reference.node);
}

void DomNode::replaceChild(const DomNode& child, const DomNode& old) {
    if (adopt(child)) node.replaceChild(child.node, old.node);
}

DomDocument::DomDocument(const QString& text) {
    QDomDocument document;
    if (!document.setContent(text)) document = QDomDocument(QString()); // Qt keeps what came before the error
    documents = std::make_shared<Documents>(Documents{{document}, nullptr});
    node = document;
}

std::vector<DomNode> DomDocument::elementsByTagName(const QString& tag) const {
    return relatives(node.toDocument().elementsByTagName(tag));
}

DomNode DomDocument::createElement(const QString& space, const QString& name) const {
    QDomDocument document = node.toDocument();
    return relative(space.isEmpty() ? document.createElement(name) : document.createElementNS(space, name));
}
