// The records by which lights describe themselves to devices. A record is a list of floats. It begins with
// the struct of the light's type; the numbers that follow differ in count, and the comment above each struct
// lists them. Fields such as firstMatrix are indices in the whole list.
//
// A light that moves is stored at several times between the opening and the closing of the shutter: these are
// its steps. Fields called `one` always hold 1.
//
// Host and device code both include this file. So it is plain C, and has a guard in place of a pragma: device
// code is pasted into one text before it is compiled.

#ifndef KELO_LIGHT_RECORDS
#define KELO_LIGHT_RECORDS

enum LightRecordType {
    directRecord = 1,
    omniRecord = 2,
    spotRecord = 3,
    sphereRecord = 6,
    rectangleRecord = 64,
    domeRecord = 65
};

// A direct light or an omni. Three numbers follow for each step: the place of an omni, or the vector from the
// scene towards a direct light.
typedef struct {
    int type;
    float color[3], one;
    float shadowBias, stepCount;
    float diffuse, specular; // unused: devices take those of LightTraits
} PointRecord;

// A spot. For each step the nine numbers of the matrix from the world into the light's space follow, and then
// for each step the light's place.
typedef struct {
    int type;
    float color[3], one;
    float shadowBias;
    float cosEdge, cosHotSpot; // the edge is soft if cosHotSpot is greater than cosEdge
    float unused8;
    float stepCount, firstMatrix;
    float diffuse, specular;
} SpotRecord;

// Whether a light with a surface lights diffuse layers, makes highlights, and shows in mirrors.
typedef struct {
    float diffuse, specular, reflections;
} LightSwitches;

// A sphere. For each step its centre and radius follow; then the number of steps once more, and room in which
// the engine writes the numbers of the scene's nodes that are the light's surface.
typedef struct {
    int type;
    float nodes; // index of that number of steps, which stands before the room for the nodes
    float color[3];
    float shadowBias, radius, invisible, stepCount, firstStep;
    LightSwitches switches;
    float diffuse, specular;
} SphereRecord;

enum RectangleFlags {
    rectangleInvisible = 1,
    rectanglePortal = 2,
    rectangleNoDecay = 4,
    rectangleDoubleSided = 8
};

// A rectangle. Room for its nodes follows, as for a sphere, then a RectangleShape, and if the light has a
// texture, a LightMapHeader with its map.
typedef struct {
    int type;
    float nodes; // index of stepCount, which stands before the room for the nodes
    float place[3], color[3];
    float shadowBias, one, flags, stepCount;
} RectangleRecord;
typedef struct {
    float map; // index of the LightMapHeader; -1: there is none
    float size[2];
    float mapMult; // what the map's colours are to be multiplied by: the light's intensity
    float bitmap;  // number of the texture's image, which the engine writes here; -1: there is none
    LightSwitches switches;
    float diffuse, specular;
} RectangleShape;

// A dome. A LightMapHeader follows, with the map of its texture if it has one.
typedef struct {
    int type;
    float place[3], color[3], one;
    float shadowBias, adaptivity, map, mapMult, spherical;
    float axes[9]; // the columns of the matrix from the light's space into the world
    float hasMap;
    LightSwitches switches;
    float invisible;
    float diffuse, specular;
} DomeRecord;

// The map of a light's texture: a grid of colours, with sums of their brightness by which bright cells are
// sampled more often. For each row there follow its sum, the sum of all rows before it, the sum of the row's
// cells up to each border between them, and the colours of its cells.
typedef struct {
    float sum, width, height, unused[3]; // sum: that of all rows
} LightMapHeader;

#endif
