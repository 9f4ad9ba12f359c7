/*
 * Answers reads of nested lists from a small cursor: the current level and the index picked at
 * each level that has a choice. openList moves the cursor down, and the getters then look up the
 * picked element and fall back to a default if it does not exist. Since the cursor lives in the
 * parameter, every openList has to be paired with a closeList before another element can be picked
 * at the top.
 */
#include "sdk/params/nested_params.h"

#include <algorithm>

namespace KUtils {

// Searches by the channel's own number, not its position: with channels 4 and 9, getChannel(9)
// finds what openList(1) selects.
MapChannel* MapChannelParam::getChannel(int idx) {
    auto found = std::ranges::find(channels, idx, &MapChannel::idx);
    return found == channels.end() ? nullptr : &*found;
}

// The handle is the new level, 1 or 2 for a regular descent, so it is never null there. Indices
// are not checked here but in selected.
ListHandle MapChannelParam::openList(int index) {
    if (level == 0) selectedChannel = index;
    if (level == 1) selectedList = index;
    return ListHandle(intptr_t(++level));
}

// The channel that is selected while this list of it is open. A channel's number can also be read one level
// above its lists.
MapChannel* MapChannelParam::selected(SubList list) {
    bool open = list == number ? level == 1 || level == 2 : level == 2 && selectedList == list;
    return open && selectedChannel >= 0 && size_t(selectedChannel) < channels.size()
               ? &channels[size_t(selectedChannel)]
               : nullptr;
}

// From the top down: the channels, then the three lists of a channel, then the elements of the
// open list. A channel that does not exist has 0 vertices and faces.
int MapChannelParam::getCount(double) {
    if (level == 1) return 3;
    if (level == 2 && selectedList == number) return -1;
    if (level == 2 && (selectedList == vertices || selectedList == faces)) {
        // selected gives null for a list that is not the open one, so at most one of these two
        // lines answers.
        if (MapChannel* channel = selected(vertices)) return channel->verts.count();
        if (MapChannel* channel = selected(faces)) return channel->faces.count();
        return 0;
    }
    return int(channels.size());
}

// The index is ignored: this gives only the channel's number. Face indices are read through
// getIntList.
int MapChannelParam::getInt(int, double) {
    MapChannel* channel = selected(number);
    return channel ? channel->idx : 0;
}

Vector MapChannelParam::getVector(int index, double) {
    MapChannel* channel = selected(vertices);
    return channel && index >= 0 && index < channel->verts.count() ? channel->verts[index] : Vector();
}

VectorList MapChannelParam::getVectorList(double) {
    MapChannel* channel = selected(vertices);
    return channel ? VectorList(channel->verts.data(), channel->verts.count()) : VectorList();
}

IntList MapChannelParam::getIntList(double) {
    MapChannel* channel = selected(faces);
    return channel ? IntList(channel->faces.data(), channel->faces.count()) : IntList();
}

KeloParameterType MapChannelParam::getType(int index, double) {
    if (level == 0) return paramtype_list;
    if (index == -1 && level == 1) return paramtype_list;
    // Index -1 asks about the open list itself. With the vertices open it becomes 1 and the answer
    // is paramtype_vector.
    if (index == -1 && level == 2) index = selectedList;
    if (index == vertices) return paramtype_vector;
    return index == number || index == faces ? paramtype_int : paramtype_unspecified;
}

ListHandle DefMtlMultiParam::openList(int index) {
    // Only the first level selects. A deeper open returns null but still counts, so it must be
    // closed too.
    if (level++ != 0) return nullptr;
    selectedPair = index;
    return ListHandle(intptr_t(1));
}

DefMtlMultiParam::Entry DefMtlMultiParam::selected() const {
    bool exists = level == 1 && selectedPair >= 0 && size_t(selectedPair) < materials.size();
    // A pair that does not exist reads as id 0 and a null material.
    return exists ? materials[size_t(selectedPair)] : Entry();
}

int DefMtlMultiParam::getCount(double) {
    if (level == 0) return int(materials.size());
    return level == 1 ? 2 : -1;
}

int DefMtlMultiParam::getInt(int index, double) { return index == 0 ? selected().id : 0; }

PluginBase* DefMtlMultiParam::getObject(int index, double, const char**) {
    return index == 1 ? selected().material : nullptr;
}

KeloParameterType DefMtlMultiParam::getType(int index, double) {
    if (level == 0) return paramtype_list;
    if (index == -1 && level == 1) return paramtype_list;
    if (index == 0) return paramtype_int;
    return index == 1 ? paramtype_object : paramtype_unspecified;
}

} // namespace KUtils
