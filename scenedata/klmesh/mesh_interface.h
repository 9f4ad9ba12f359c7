#pragma once

// A mesh in voxels, wherever they come from, and the two ways to write one as a file: whole, or voxel by
// voxel and frame by frame.

#include "scenedata/klmesh/mesh_voxel.h"
#include "scenedata/klmesh/records.h"

namespace KUtils {

using VoxelTable = std::vector<VoxelEntry>; // of one frame

// What a file says of its voxels.
struct MeshDirectory {
    uint64_t offsetPlace = 0; // of the field in the header that points to the tables
    uint64_t tableOffset = 0;
    std::vector<VoxelTable> frames;
    bool endsWithZero = false;

    static std::optional<MeshDirectory> read(PStream&); // nothing: no mesh file, or a damaged one
};

// A file while it is written. The stream stays the caller's.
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
    virtual int setCurrentFrame(float time) = 0; // the frame that this selects
    virtual int getNumVoxels() = 0;
    virtual StaticBox getVoxelBBox(int index) = 0;
    virtual uint32_t getVoxelFlags(int index) = 0;
    // A voxel stays until it is released; null: there is none. bytes, where given, receives the memory that
    // the call took or freed.
    virtual MeshVoxel* loadVoxel(int index, uint64_t* bytes, int tag) = 0;
    MeshVoxel* getVoxel(int index, uint64_t* bytes = nullptr) { return loadVoxel(index, bytes, 0); }
    virtual void releaseVoxel(MeshVoxel*, uint64_t* bytes = nullptr) = 0;

    StaticBox computeBBox(); // of all voxels of the frame

    // The current frame. After a failure a file of that name is as it was.
    bool writeToStream(PStream*);
    bool saveToFile(const char* name);

    // Open, add the first frame's voxels, begin the next frame, add, ..., finish. With append the stream
    // holds a file already: voxels go into a new frame when it was written in this way, else into its one
    // frame. Null or false: it failed, now or before.
    static std::unique_ptr<MeshStreamState> openStream(PStream*, bool append);
    static bool addVoxel(const MeshVoxel*, const StaticBox&, uint32_t flags, MeshStreamState&);
    static bool beginFrame(MeshStreamState&);
    static bool finishStream(std::unique_ptr<MeshStreamState>);
};

// A voxel for as long as this lives; may be null.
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

// The frame of an animation of that length that plays at a time. outSpeed, where given, receives how fast and
// in which direction it plays there.
double computeAnimFrame(double time, int type, int start, int length, double offset, double speed,
                        double* outSpeed);

// Into [0, period); 0 without a period.
double wrapAround(double value, double period);

} // namespace KUtils
