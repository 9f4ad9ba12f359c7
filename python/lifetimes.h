#pragma once

// Who keeps whom alive, so that no object of a script points at something that is gone. All with the
// interpreter's lock.
//
// - What a script has made stays its own. Native objects that use it hold a reference for as long as they
//   live; a plug-in lets go of a replaced parameter once an interactive render has taken the new one.
// - Plug-ins belong to their scene. When they go, the script's objects for them and their parts say so with a
//   RuntimeError, and parameters that refer to them lose the reference.

#include "host/advanced_plugin_manager.h"
#include "host/interpreter.h"
#include "sdk/params/nested_params.h"

// The script's object for a part, which raises once the whole has gone. Null stays null.
PyObject* lendPart(PyObject* part, PyObject* wholeObject, PluginBase* whole);
PyObject* lendParameter(KUtils::KeloPluginParameter*, PyObject* pluginObject, KUtils::KeloPluginInterface&);

// Before a parameter takes a reference to the target, which may be None.
void noteReference(KUtils::KeloPluginParameter& holder, PyObject* target);

// The parameter that the plug-in may take for the script's: that one, or a copy of one that belongs to
// another plug-in. Throws when there is none. The scene's edits stay locked until the plug-in has it.
KUtils::KeloPluginParameter* keepParameter(KUtils::KeloPlugin&, KUtils::KeloPluginParameter&,
                                           PyObject* object);

// Lets go of the script's parameters that these plug-ins have replaced. None of them may be in the middle of
// a frame.
void dropReplacedParameters(const std::vector<Plugin*>&);

// Changes that a script makes without its renderer, on a plug-in or parameter itself. These throw while a
// render has it.
void noteScene(KUtils::KeloPlugin*, const std::shared_ptr<SceneUse>&); // before the script gets the plug-in
int setParameterOf(KUtils::KeloPlugin&, KUtils::KeloPluginParameter&, PyObject* object);
void requireUnrendered(KUtils::KeloPluginParameter&);
void requireUnrendered(KUtils::MapChannel&);

// The same for whatever a setter is called on: generate.py puts it into each.
template<class T> bool requireChangeable(T* self) {
    if constexpr (std::derived_from<T, KUtils::KeloPluginParameter>)
        requireUnrendered(*self);
    else
        requireUnrendered(*static_cast<KUtils::KeloPluginParameter*>(self->getPlugin()));
    return true;
}

// Throws if one of a call's arguments has gone. Needed after waiting for a render, whose end deletes its
// scene.
void requireAlive(std::initializer_list<PyObject*>);

// Ends the scripts' objects for plug-ins that are about to be deleted.
void forgetPlugins(const std::vector<KUtils::KeloPlugin*>&);
void forgetPlugins(PluginManager&);
