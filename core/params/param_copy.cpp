/*
 * Looks up declarations, collects the inputs of a plug-in, and copies nested lists and key times
 * out of parameters whose class is unknown here. Type and count are asked for first and decide
 * which typed read follows. Opening a list changes what the parameter answers, so each list is
 * closed again before its outer list is read.
 */
#include "core/params/param_copy.h"

#include "core/params/keyed_params.h"

namespace KUtils {

const ParamDecl* findDeclaration(PluginBase* plugin, const char* name) {
    KeloPluginInterface* interface = queryInterface<KeloPluginInterface>(plugin);
    const KeloParameterListDesc* declarations =
        interface && interface->getDesc() ? interface->getDesc()->paramListDesc : nullptr;
    int i = declarations ? declarations->findParam(name) : -1;
    // Points into the table of declarations, so declaring a further parameter may invalidate it.
    return i < 0 ? nullptr : &declarations->getParamDecl(i);
}

KeloParameterType storedType(KeloPluginParameter& param, int i, double time) {
    KeloParameterType type = param.getType(i, time);
    if (!isTextureType(type)) return type;
    // A texture parameter that names itself as its object holds a constant.
    return param.getObject(i, time) == &param ? constantType(type) : paramtype_object;
}

std::unique_ptr<NestedListParam> copyNestedList(KeloPluginParameter& param, double time) {
    auto list = std::make_unique<NestedListParam>(param.getName());
    for (int i = 0, n = param.getCount(time); i < n; i++) {
        ListHandle opened = param.openList(i);
        int count = param.getCount(time);
        KeloParameterType type = param.getType(-1, time);
        ParamPtr element;
        // Types without a value class end up in the recursion below, which reads the list that is
        // open now.
        if (count >= 0 && !withValueType(type, [&]<class T>() {
                auto copy = newList<T>(param.getName(), count);
                if (count > 0) copyElements(param, time, copy->elementAt(0), count);
                element = std::move(copy);
            }))
            element = copyNestedList(param, time);
        // Must come before the read below, whose index i counts in the outer list.
        param.closeList(opened);
        if (count < 0) // not a list: the outer list has the value at index i
            withValueType(storedType(param, i, time), [&]<class T>() {
                element = newSingle(param.getName(), valueOf<T>(param, i, time));
            });
        if (element) list->add(std::move(element));
    }
    return list;
}

std::vector<KeloPluginParameter*> givenParameters(Plugin& plugin) {
    struct : EnumParamsCallback {
        int process(KeloPluginParameter* parameter) override {
            if (!isOutputType(parameter->getType(0, 0))) given.push_back(parameter);
            // Zero would end the enumeration.
            return 1;
        }
        std::vector<KeloPluginParameter*> given;
    } collect;
    if (auto* hooks = queryInterface<KeloPluginInterface>(&plugin)) hooks->paramList.enumParams(&collect);
    return std::move(collect.given);
}

std::vector<double> keyTimes(KeloPluginParameter& param) {
    std::vector<double> times;
    auto* animated = queryInterface<MyInterpolatingInterface>(&param);
    for (int i = 0, n = animated ? animated->getNumKeyFrames() : 0; i < n; i++) {
        const double time = animated->getKeyFrameTime(i);
        // A copy blends such values. So one that jumps stays until just before the next key frame.
        if (i > 0 && !animated->isIncremental() && blends(param.getType(0, time)))
            times.push_back(time - 2 * keyTolerance);
        // Jumping values with keys at 0 and 1 give the times 0, 1 - 2 * keyTolerance and 1.
        times.push_back(time);
    }
    return times;
}

} // namespace KUtils
