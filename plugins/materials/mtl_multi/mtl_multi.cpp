// Several materials on one object: each face, or each point by a texture, names one by its id.

#include "plugins/common/materials/wrapping.h"
#include "sdk/params/parameter.h"

#include <kelo/gpu_source.h>
#include <kelo/library.h>
#include <kelo/shade_data.h>

using namespace KUtils;

namespace {

// frameBegin reads the parameters into entries and derives maxID, opaque and drawsAll from them;
// frameEnd drops the entries. In between, each shading call goes through select, which finds an id
// for the point and the entry for that id, and passes the call on to that part.
class MtlMulti : public WithInterfaces<WithParts<KeloMaterial>, RTMtlInterface> {
public:
    using WithInterfaces::WithInterfaces;

    void describe(Parameters& table) {
        // Bound to no field: frameBegin fetches it from the parameter list by name.
        table.addUnbound<KeloPluginList>(
            "mtls", MaterialInterface::ID,
            "(Deprecated; use mtls_list/ids_list instead). A list of two-element "
            "lists with the material id and the material plugin.");
        table.add("mtls_list", materials, MaterialInterface::ID, "A list of the materials.");
        table.add("ids_list", ids, 0, "A list of material IDs");
        table.add("mtlid_gen", idTexture, noDefault,
                  "An integer texture that generates material ids; if not present, the surface material id "
                  "will be used.");
        table.add("wrap_id", wraps, false,
                  "true to wrap the material ID's to the largest specified ID for the material");
    }

    void frameBegin(KeloRenderer*) override;
    void frameEnd(KeloRenderer*) override { entries.clear(); }

    void shade(KeloContext& ctx) override { select(ctx).shadeOrBlack(ctx); }
    int getMaterialID(KeloContext& ctx) override { return select(ctx).getMaterialID(ctx); }
    BSDFSampler* newBSDF(KeloContext& ctx, int flags) override { return select(ctx).newBSDF(ctx, flags); }
    // newBSDF returns a part's sampler without a wrapper, so it has to go back to a part and not
    // to this material.
    void deleteBSDF(KeloContext& ctx, BSDFSampler* sampler) override { giveBack(ctx, sampler); }
    bool blocksAllLight() override { return opaque; }
    // A ray may meet any of the parts, so a single one without a path BSDF rules out the whole
    // material.
    BSDFInterface* getPathBSDF() override { return drawsAll ? this : nullptr; }

    // The material has no text: the GPU engines choose one of its parts for each face.
    int writeSource(const char*, const char*, const char*, ShaderSource&, OCLData&) override { return 0; }
    int getNumSubMtls() override { return int(entries.size()); }
    // The cast turns a negative index into a huge one, so one comparison covers both ends.
    int getSubMtlID(int i) override { return size_t(i) < entries.size() ? entries[size_t(i)].id : -1; }
    RTMtlInterface* getSubMtlByID(int id) override {
        // Uses the same search as shading, so wrapping and the fallback to the first entry apply
        // here too.
        const MultiEntry* entry = find(id);
        return entry ? queryInterface<RTMtlInterface>(entry->plugin) : nullptr;
    }
    RTMtlInterface* getSubMtl(int i) override {
        return size_t(i) < entries.size() ? queryInterface<RTMtlInterface>(entries[size_t(i)].plugin)
                                          : nullptr;
    }
    int getSubMtls(Table<RTMtlInterface*>& all) override {
        const int before = all.count();
        // Parts without the GPU interface are left out, so the result can be smaller than
        // getNumSubMtls. What the table already held stays and is not counted.
        for (int i = 0; i < getNumSubMtls(); i++)
            if (RTMtlInterface* part = getSubMtl(i)) all.append(part);
        return all.count() - before;
    }

private:
    struct MultiEntry : SubMaterial {
        int id = 0;
    };

    // Copies just the SubMaterial portion of each entry; the ids are dropped.
    std::vector<SubMaterial> getParts() const override { return {entries.begin(), entries.end()}; }

    const char* getShownName() { return getName() ? getName() : "noname"; }
    void add(int id, PluginBase* material);
    void readPairs(KeloPluginParameter&, double time);
    void readLists(KeloRenderer*);
    const MultiEntry* find(int id) const;
    const SubMaterial& select(KeloContext&) const;

    KeloPluginList materials;
    std::vector<int> ids;
    TextureIntInterface* idTexture;
    bool wraps;

    std::vector<MultiEntry> entries; // of the frame
    // The largest id passed to add in this frame, or -1 before the first; find wraps by it.
    int maxID = -1;
    bool opaque = false, drawsAll = false;
};

void MtlMulti::frameBegin(KeloRenderer* renderer) {
    KeloMaterial::frameBegin(renderer);
    // add appends and only ever raises maxID, so both must be reset, or ids of an earlier frame
    // would widen the wrap.
    entries.clear();
    maxID = -1;
    const double time = renderer->getFrameData() ? renderer->getFrameData()->t : 0;
    KeloPluginParameter* pairs = paramList.getParam("mtls");
    // The old parameter wins over the new lists as soon as it has a count, even of 0: an empty
    // list there leaves the material without entries.
    if (pairs && pairs->getCount(time) >= 0) {
        warn(renderer,
             "MtlMulti (%s) \"mtls\" parameter is deprecated; use \"mtls_list\" and \"ids_list\" instead.\n",
             getShownName());
        readPairs(*pairs, time);
    } else {
        readLists(renderer);
    }
    // An entry without a material does not stand in the way of opaqueness. With no entries at all,
    // both this test and the next are true.
    opaque = std::ranges::all_of(
        entries, [](const MultiEntry& entry) { return !entry.material || entry.blocksAllLight(); });
    drawsAll = std::ranges::all_of(entries, &MultiEntry::getPathBSDF);
}

void MtlMulti::add(int id, PluginBase* material) {
    MultiEntry& entry = entries.emplace_back();
    entry.id = id;
    entry.plugin = material;
    // Sets up the entry from its plugin, including the material pointer that readPairs tests
    // straight after add.
    entry.frameBegin();
    maxID = std::max(maxID, id);
}

void MtlMulti::readPairs(KeloPluginParameter& pairs, double time) {
    for (int i = 0, count = pairs.getCount(time); i < count; i++) {
        // Between openList and closeList the indices count within the pair: 0 is the id and 1 the
        // material. Each pair must be closed before the next is opened.
        const ListHandle pair = pairs.openList(i);
        add(pairs.getInt(0, time), pairs.getObject(1, time));
        pairs.closeList(pair);
        // A pair without a usable material is dropped, but its id has already raised maxID. With
        // ids 0, 1 and 5, of which 5 is dropped, a wrapped id of 7 still becomes 7 % 6 = 1.
        if (!entries.back().material) entries.pop_back();
    }
}

void MtlMulti::readLists(KeloRenderer* renderer) {
    if (materials.count <= 0) return warn(renderer, "MtlMulti (%s) has no sub-materials.\n", getShownName());
    const int numIDs = int(ids.size());
    if (!paramList.isSet("ids_list"))
        warn(renderer, "MtlMulti (%s) has no ids_list parameter.\n", getShownName());
    else if (numIDs < materials.count)
        warn(renderer, "MtlMulti \"%s\" has more materials (%i) than ids (%i).\n", getShownName(),
             materials.count, numIDs);
    // A material without an id of its own takes its place in the list: three materials with the
    // ids 4 and 7 get 4, 7 and 2. Surplus ids are ignored. Unlike in readPairs, an entry without a
    // material stays and keeps its id.
    for (int i = 0; i < materials.count; i++) add(i < numIDs ? ids[size_t(i)] : i, materials.items[i]);
}

// Returns the entry with this id, or the first entry where none has it; null where there are no entries.
const MtlMulti::MultiEntry* MtlMulti::find(int id) const {
    // With a largest id of 3, an id of 5 becomes 1, while 3 stays as it is. Negative ids are not
    // wrapped, and the test of maxID prevents a remainder by zero when it is -1.
    if (wraps && id > maxID && maxID >= 0) id %= maxID + 1;
    // Where two entries share an id, the earlier one is found.
    const auto found = std::ranges::find(entries, id, &MultiEntry::id);
    return found != entries.end() ? &*found : entries.data();
}

const SubMaterial& MtlMulti::select(KeloContext& ctx) const {
    // Static, because the function returns a reference that must outlive the call.
    static constexpr SubMaterial none;
    // A texture overrules the ids of the surface, which is then not even queried. With neither a
    // texture nor surface information the id is 0.
    auto* surface = idTexture ? nullptr : queryInterface<SurfaceInfoInterface>(ctx.shadeData);
    const MultiEntry* entry = find(idTexture ? idTexture->getTexInt(ctx)
                                   : surface ? surface->getMaterialID(ctx)
                                             : 0);
    return entry ? *entry : none;
}

KeloPluginDesc& mtlMulti() {
    static PluginType<MtlMulti> type("MtlMulti", 0x7782AD1D, {MaterialInterface::ID});
    return type;
}

} // namespace

KELO_PLUGIN_LIBRARY("MtlMulti", "Multi-material plugin for Kelo", mtlMulti)
