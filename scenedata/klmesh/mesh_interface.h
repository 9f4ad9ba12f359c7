#pragma once

// A mesh in voxels, wherever they come from, and the two ways to write one as a file: whole, or voxel by
// voxel and frame by frame.

#include "scenedata/klmesh/mesh_voxel.h"
#include "scenedata/klmesh/records.h"

namespace KUtils {

using VoxelTable = std::vector<VoxelEntry>; // the voxels of one frame

// The tables of a mesh file: where each frame's voxels are.
struct MeshDirectory {
    uint64_t offsetPlace = 0; // where the header has the offset of the tables
    uint64_t tableOffset = 0;
    std::vector<VoxelTable> frames;
    bool endsWithZero = false;

    static std::optional<MeshDirectory> read(PStream&); // nothing if it isn't a mesh file, or a damaged one
};

// A mesh file while it is written. The caller keeps the stream and closes it.
struct MeshStreamState {
    explicit MeshStreamState(PStream& stream) : stream(stream), out(stream) {}

    PStream& stream;
    RecordWriter out;
    MeshDirectory directory;
};

class MeshInterface {
public:
    virtual ~MeshInterface() = default;

    virtual int getNumFrames() = 0;
    virtual int setCurrentFrame(float time) = 0; // returns the number of that frame
    virtual int getNumVoxels() = 0;
    virtual StaticBox getVoxelBBox(int index) = 0;
    virtual uint32_t getVoxelFlags(int index) = 0;
    // The voxel stays in memory until it is released. Null if there is none of that index. bytes, if not
    // null, receives the memory that the call took, or freed.
    virtual MeshVoxel* loadVoxel(int index, uint64_t* bytes, int tag) = 0;
    MeshVoxel* getVoxel(int index, uint64_t* bytes = nullptr) { return loadVoxel(index, bytes, 0); }
    virtual void releaseVoxel(MeshVoxel*, uint64_t* bytes = nullptr) = 0;

    StaticBox computeBBox(); // of all voxels of the frame

    // These write the current frame. If saveToFile fails, an older file of that name stays as it was.
    bool writeToStream(PStream*);
    bool saveToFile(const char* name);

    // These write a file frame by frame: openStream, addVoxel for the first frame's voxels, beginFrame,
    // addVoxel, ..., finishStream. append: the stream holds a file already. If that was written by these
    // functions, voxels go into a new frame, else into its only one. Null or false: this call or an earlier
    // one has failed.
    static std::unique_ptr<MeshStreamState> openStream(PStream*, bool append);
    static bool addVoxel(const MeshVoxel*, const StaticBox&, uint32_t flags, MeshStreamState&);
    static bool beginFrame(MeshStreamState&);
    static bool finishStream(std::unique_ptr<MeshStreamState>);
};

// Loads a voxel and releases it at the end of its scope. The voxel may be null.
class HeldVoxel {
public:
    HeldVoxel(MeshInterface& mesh, int index) : voxel(mesh.getVoxel(index), Release{&mesh}) {}

    explicit operator bool() const { return bool(voxel); }
    MeshVoxel* get() const { return voxel.get(); }
    MeshVoxel* operator->() const { return voxel.get(); }
    MeshVoxel& operator*() const { return *voxel; }

private:
    struct Release {
        MeshInterface* mesh;
        void operator()(MeshVoxel* voxel) const { mesh->releaseVoxel(voxel); }
    };
    std::unique_ptr<MeshVoxel, Release> voxel;
};

enum AnimType { animLoop = 0, animOnce = 1, animPingPong = 2, animStill = 3 };

// The frame that an animation of `length` frames shows at a time. outSpeed, if not null, receives the speed
// at which it plays then, which is negative backwards.
double computeAnimFrame(double time, int type, int start, int length, double offset, double speed,
                        double* outSpeed);

// Brings a value into [0, period) by whole periods. 0 if there is no period.
double wrapAround(double value, double period);

} // namespace KUtils
