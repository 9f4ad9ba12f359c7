// The Python module KeloXML: documents, their nodes, and a reader for text that is too long for a document.

#include "ruby/dom.h"
#include "ruby/embedded/python.h"

#include <QFile>
#include <QXmlStreamReader>

#include <tuple>

namespace {

// --- native objects as Python objects

template<class T> struct Instance {
    // The header comes first so that a PyObject pointer and a pointer to the whole Instance are
    // the same address, which `of` depends on.
    PyObject header;
    T content;

    // One per content type. It is null until addType has run for T, and create, destroy and the
    // DomNode conversion all read it.
    static inline PyTypeObject* type = nullptr;
    // Casts without a check, so the caller must already know that the object has exactly this
    // type.
    static T& of(PyObject* object) { return reinterpret_cast<Instance*>(object)->content; }

    // Serves both as the type's `tp_new` and as the maker of results in toObject. It ignores its
    // parameters, so toObject can pass three nulls.
    static PyObject* create(PyTypeObject*, PyObject*, PyObject*) {
        return enterFromPython([] {
            PyObject* object = PyType_GenericAlloc(type, 0);
            // The allocation gives zero-filled bytes, not a living C++ object, so the content is
            // constructed before anything may read or assign it.
            if (object) std::construct_at(&of(object));
            return object;
        });
    }
    // Mirrors create: the content's destructor runs while the memory still exists, then the memory
    // goes.
    static void destroy(PyObject* object) {
        std::destroy_at(&of(object));
        PyObject_Free(object);
        // Each instance of a heap type owns a reference to its type, taken by PyType_GenericAlloc.
        // It is dropped last, through the static pointer, because the object can no longer be
        // read.
        Py_DECREF(type);
    }
};

// Parameters that may be left out.
struct OptionalText : QString {};
// A type of its own rather than a plain bool, so that callWith can tell that the argument may be
// left out.
struct Deep {
    bool value;
};
// Optional parameters must follow the required ones, since Python fills positional arguments from
// the left.
template<class T> constexpr bool isOptional = std::is_same_v<T, OptionalText> || std::is_same_v<T, Deep>;

// OptionalText binds to this overload through its base class, so `object` is null when that
// argument was left out.
bool fromPython(PyObject* object, QString& text) {
    text = QString::fromStdWString(textOf(object));
    return true;
}
bool fromPython(PyObject* object, Deep& deep) {
    // Compares with the one False object: a left-out argument arrives as null and so means a deep
    // copy, and so does any other value, even 0 or None.
    deep.value = object != Py_False;
    return true;
}
bool fromPython(PyObject* object, DomNode& node) {
    // The cast in `of` is valid for this exact type alone, so even a KeloXML.QDomDocument is
    // refused. On false the Python error is already set, as callWith expects.
    if (!Py_IS_TYPE(object, Instance<DomNode>::type)) {
        PyErr_Format(PyExc_TypeError, "argument must be KeloXML.QDomNode, not %s", Py_TYPE(object)->tp_name);
        return false;
    }
    node = Instance<DomNode>::of(object);
    return true;
}

// The toObject overloads turn a method's result into a new reference that the caller owns, or null
// with a Python error set. This one keeps truth values from becoming plain integers.
PyObject* toObject(bool truth) { return PyBool_FromLong(truth); }
PyObject* toObject(int number) { return PyLong_FromLong(number); }
// The temporary byte array lives until the end of the full expression, so its pointer is valid
// throughout the call.
PyObject* toObject(const QString& text) { return PyUnicode_FromString(text.toUtf8().constData()); }
PyObject* toObject(const DomNode& node) {
    PyObject* object = Instance<DomNode>::create(nullptr, nullptr, nullptr);
    if (object) Instance<DomNode>::of(object) = node;
    return object;
}
PyObject* toObject(const std::vector<DomNode>& nodes) {
    PyOwned list(PyList_New(0));
    for (const DomNode& node : nodes) {
        // A failed list gives a null element, so one check below covers both failures. The list
        // takes its own reference when appending, and `element` drops this one.
        const PyOwned element(list ? toObject(node) : nullptr);
        if (!element || PyList_Append(list.get(), element.get()) != 0) return nullptr;
    }
    return list.release();
}
// Keys are qualified names with their prefix, so `xlink:href` is stored under that whole text. As
// with the list, a dictionary that could not be made ends in a null result.
PyObject* toObject(const QXmlStreamAttributes& attributes) {
    PyOwned dictionary(PyDict_New());
    for (const QXmlStreamAttribute& attribute : attributes) {
        const PyOwned value(dictionary ? toObject(attribute.value().toString()) : nullptr);
        const QByteArray name = attribute.qualifiedName().toUtf8();
        if (!value || PyDict_SetItemString(dictionary.get(), name.constData(), value.get()) != 0)
            return nullptr;
    }
    return dictionary.release();
}
template<class T> PyObject* toObject(const std::optional<T>& value) {
    // None is returned as a new reference too, because the caller will release whatever it gets.
    return value ? toObject(*value) : Py_NewRef(Py_None);
}

// The bridge from Python to a C++ function. The function's own parameter types decide how many
// arguments are accepted and how each is converted, and its return type picks the toObject
// overload.
template<class Result, class Self, class... Parameters>
PyObject* callWith(Result (*function)(Self&, Parameters...), PyObject* self, PyObject* arguments) {
    // For cloneNode, with its single Deep, this gives count 1 and needed 0; for setAttributeNS,
    // with three strings, it gives 3 and 3.
    constexpr int count = sizeof...(Parameters), needed = (0 + ... + !isOptional<Parameters>);
    // Arguments that are left out stay null here, which is how the conversions recognise them. A
    // method with more than three parameters needs a larger array, and the assertion below stops
    // the build until it has one.
    PyObject* given[3] = {};
    static_assert(count <= std::ssize(given));
    // A function without parameters skips the unpacking, so whatever a script passes to it is
    // ignored.
    if (count > 0 && !PyArg_UnpackTuple(arguments, "method", needed, count, &given[0], &given[1], &given[2]))
        return nullptr;
    const auto convertAndCall = [&](Parameters&... values) -> PyObject* {
        // With no parameters the fold below is empty and `next` would count as unused.
        [[maybe_unused]] PyObject** next = given;
        // The fold runs from left to right and stops at the first argument that does not convert,
        // so each value is matched with its own pointer and the function is not called.
        if (!(fromPython(*next++, values) && ...)) return nullptr;
        if constexpr (std::is_void_v<Result>) {
            function(Instance<Self>::of(self), values...);
            Py_RETURN_NONE;
        } else {
            return toObject(function(Instance<Self>::of(self), values...));
        }
    };
    // Holds one default-constructed value for each parameter, which fromPython then fills in
    // place. This is why the bodies in the method tables take their arguments by value.
    std::tuple<Parameters...> values;
    return enterFromPython([&] { return std::apply(convertAndCall, values); });
}

// The body takes the object's content, then the method's arguments.
template<class Body> PyMethodDef method(const char* name, const char* help, Body) {
    // Only the type of Body is used: a lambda without captures can be created anew, and the plus
    // sign turns it into a function pointer from which callWith deduces its types. So this lambda
    // captures nothing either and fits PyCFunction.
    const PyCFunction call = [](PyObject* self, PyObject* arguments) {
        return callWith(+Body(), self, arguments);
    };
    // The entry keeps the pointers to name and help, so both must live as long as the type; string
    // literals do.
    return {name, call, METH_VARARGS, help};
}

// An object stays usable whatever it is made with.
template<auto function> int initialiser(PyObject* self, PyObject* arguments, PyObject*) {
    // If the arguments do not fit, the error is cleared and the object keeps its default content.
    // A reader made with two arguments, for example, just has no file.
    if (!PyOwned(callWith(function, self, arguments))) PyErr_Clear();
    return 0;
}

template<class T>
bool addType(PyObject* module, const char* name, PyMethodDef* methods, initproc initialise) {
    // A slot number of 0 ends the list, so a type without an initialiser stops at that entry,
    // which therefore has to come last. The method table must be static, because the type goes on
    // pointing into it.
    PyType_Slot slots[] = {{Py_tp_doc, const_cast<char*>(name)},
                           {Py_tp_new, reinterpret_cast<void*>(Instance<T>::create)},
                           {Py_tp_dealloc, reinterpret_cast<void*>(Instance<T>::destroy)},
                           {Py_tp_methods, methods},
                           {initialise ? Py_tp_init : 0, reinterpret_cast<void*>(initialise)},
                           {}};
    // Without the base-type flag Python cannot derive from these types, so the exact comparison in
    // fromPython refuses no legitimate subclass.
    PyType_Spec description = {name, sizeof(Instance<T>), 0, Py_TPFLAGS_DEFAULT | Py_TPFLAGS_IMMUTABLETYPE,
                               slots};
    // The static pointer keeps this reference for good, while the module takes its own. The name
    // in the module is the part after the dot, so `KeloXML.QDomNode` appears as `QDomNode`.
    Instance<T>::type = reinterpret_cast<PyTypeObject*>(PyType_FromSpec(&description));
    return Instance<T>::type && PyModule_AddType(module, Instance<T>::type) == 0;
}

// --- the module's types

const char firstChildElementHelp[] = "If nothing is passed it returns the first child element, otherwise it "
                                     "returns first child element that matches tag name";

// A named function, because `initialiser` takes it as a template argument; the method table
// reaches it through a lambda.
void setContent(DomDocument& self, OptionalText text) { self = DomDocument(text); }

// clang-format off
PyMethodDef documentMethods[] = {
    method("setContent", "Initialize a QDomDocument from the contents of a string",
           [](DomDocument& self, OptionalText text) { setContent(self, text); }),
    method("documentElement", "Grabs the root node of this document",
           [](DomDocument& self) { return self.documentElement(); }),
    method("elementsByTagName", "Finds children that match tag name",
           [](DomDocument& self, QString tag) { return self.elementsByTagName(tag); }),
    method("firstChildElement", firstChildElementHelp,
           [](DomDocument& self, OptionalText tag) { return self.firstChildElement(tag); }),
    method("toString", "Writes this document to a string",
           [](DomDocument& self) { return self.toString(); }),
    method("createElementNS", "Create an element",
           [](DomDocument& self, QString space, QString name) { return self.createElement(space, name); }),
    method("createTextNode", "Create a text node",
           [](DomDocument& self, QString text) { return self.createTextNode(text); }),
    method("appendChild", "Appends a node to the document",
           [](DomDocument& self, DomNode child) { self.appendChild(child); }),
    {}};

// The empty entry at the end marks the end of the table for Python. Both replaceChild and
// insertBefore take the new child first, then the node that is already there.
PyMethodDef nodeMethods[] = {
    method("getAttribute", "Returns value of attribute if it exists, None otherwise",
           [](DomNode& self, QString name) { return self.attribute({}, name); }),
    method("firstChildElement", firstChildElementHelp,
           [](DomNode& self, OptionalText tag) { return self.firstChildElement(tag); }),
    method("removeChild", "Removes the child from this node",
           [](DomNode& self, DomNode child) { self.removeChild(child); }),
    method("replaceChild", "The first argument is the new child the second argument is the child to replace",
           [](DomNode& self, DomNode child, DomNode old) { self.replaceChild(child, old); }),
    method("appendChild", "Appends node as a child to this node",
           [](DomNode& self, DomNode child) { self.appendChild(child); }),
    method("insertBefore", "First argument is the new child, second argument is the node to insert before",
           [](DomNode& self, DomNode child, DomNode reference) { self.insertBefore(child, reference); }),
    method("elementsByTagName", "Finds children that match tag name",
           [](DomNode& self, QString tag) { return self.elementsByTagName(tag); }),
    method("firstChild", "Returns the first child of this node",
           [](DomNode& self) { return self.firstChild(); }),
    method("nodeValue", "Returns the value of this node",
           [](DomNode& self) { return self.get().nodeValue(); }),
    method("isNull", "Returns whether this node is null or not",
           [](DomNode& self) { return self.get().isNull(); }),
    method("toString", "Writes this node to a string",
           [](DomNode& self) { return self.toString(); }),
    method("hasChildNodes", "Tells us if this node has children",
           [](DomNode& self) { return self.get().hasChildNodes(); }),
    method("childNodes", "Returns the children of this node",
           [](DomNode& self) { return self.childNodes(); }),
    method("isText", "Tells us if this is a text node",
           [](DomNode& self) { return self.get().isText(); }),
    method("cloneNode", "Copies a node. Optional bool parameter, True to do deep clone ( default behavior ) or "
                        "False to do shallow clone",
           [](DomNode& self, Deep deep) { return self.clone(deep.value); }),
    method("setAttributeNS", "Set an attribute",
           [](DomNode& self, QString space, QString name, QString value) { self.setAttribute(space, name, value); }),
    method("nodeName", "Name of the node",
           [](DomNode& self) { return self.get().nodeName(); }),
    method("getAttributeNS", nullptr,
           [](DomNode& self, QString space, QString name) { return self.attribute(space, name); }),
    {}};

struct Reader {
    // Declared before `xml` and so destroyed after it, because `xml` holds a pointer to this file
    // once openFile has succeeded.
    QFile file;
    // Reads from the file if one was opened, otherwise from what addData supplies. Qt ignores
    // addData while a device is set.
    QXmlStreamReader xml;
};

// A script calls readNext and then asks about the current token. Names and texts are copied into
// strings because Qt's views into the reader do not outlast the next step.
PyMethodDef readerMethods[] = {
    method("readNext", "Read next chunk",
           [](Reader& self) { self.xml.readNext(); }),
    method("tokenType", "Type of current token",
           [](Reader& self) { return int(self.xml.tokenType()); }),
    method("qualifiedName", "Qualified name if we are on startElement/ endElement",
           [](Reader& self) { return self.xml.qualifiedName().toString(); }),
    method("readElementText", "Text of current chunk",
           [](Reader& self) { return self.xml.readElementText(); }),
    method("addData", "Add text to the reader",
           [](Reader& self, QString text) { self.xml.addData(text); }),
    method("atEnd", "Whether we have reached the end of our stream",
           [](Reader& self) { return self.xml.atEnd(); }),
    method("text", "text",
           [](Reader& self) { return self.xml.text().toString(); }),
    method("getAttributes", "Returns dictionary of attributes at this point in parsing",
           [](Reader& self) { return self.xml.attributes(); }),
    {}};
// clang-format on

void openFile(Reader& self, OptionalText path) {
    // Without an existing file the reader is left as it is, so a script can create one with no
    // path and feed it through addData.
    if (!QFile::exists(path)) return;
    // `__init__` may be called again on the same object, and QFile wants to be closed before its
    // name changes.
    self.file.close();
    self.file.setFileName(path);
    if (self.file.open(QIODevice::ReadOnly)) self.xml.setDevice(&self.file);
}

// Has no content: the Python type exists to carry the token names as attributes.
struct TokenType {};
PyMethodDef noMethods[] = {{}};

// The names stand in the order of Qt's enumeration and are indexed by its values, so code 4
// becomes `TokenType.StartElement`, the number that tokenType returns at an opening tag.
bool addTokenNames() {
    const char* const names[] = {"NoToken",      "Invalid",         "StartDocument",        "EndDocument",
                                 "StartElement", "EndElement",      "Characters",           "Comment",
                                 "DTD",          "EntityReference", "ProcessingInstruction"};
    PyTypeObject* type = Instance<TokenType>::type;
    for (int code = QXmlStreamReader::NoToken; code <= QXmlStreamReader::ProcessingInstruction; code++) {
        const PyOwned value(toObject(code));
        // Written straight into the type's dictionary, because an immutable type refuses ordinary
        // attribute assignment.
        if (!value || PyDict_SetItemString(type->tp_dict, names[code], value.get()) != 0) return false;
    }
    // The direct write bypasses Python's attribute cache, which has to be told or lookups might
    // miss the new names.
    PyType_Modified(type);
    return true;
}

} // namespace

PyObject* createKeloXMLModule() {
    PyOwned module(PyModule_New("KeloXML"));
    // Stops at the first failure. The names come last because addTokenNames needs the type that
    // addType has just stored.
    const bool complete =
        module &&
        addType<DomDocument>(module.get(), "KeloXML.QDomDocument", documentMethods,
                             initialiser<setContent>) &&
        addType<DomNode>(module.get(), "KeloXML.QDomNode", nodeMethods, nullptr) &&
        addType<Reader>(module.get(), "KeloXML.QXmlStreamReader", readerMethods, initialiser<openFile>) &&
        addType<TokenType>(module.get(), "KeloXML.TokenType", noMethods, nullptr) && addTokenNames();
    // On failure `module` drops its reference and the caller gets null.
    return complete ? module.release() : nullptr;
}
