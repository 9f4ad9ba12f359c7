/*
 * Splits each face into four and moves the vertices towards a smooth surface by Loop's rules. Two
 * faces that share a hidden edge count as one quad, so the hidden edge gives a point in the quad's
 * middle. refineOnce splits and smooths in one go, while splitFourWay only splits and leaves the
 * moving to relaxVertices. Both number the new vertices behind the old ones, in the order of the
 * source's edges, and splitFaces depends on that.
 */
#include "geometry/subdiv/trimesh/refinement.h"

#include "geometry/subdiv/patch/masks.h"

namespace KUtils {

namespace {

// A hidden edge with a face on one side only has no quad to cross, so it is treated as a border.
bool isDiagonal(const TriMeshEdge& edge) { return !edge.visible && !edge.isBoundary(); }

Vector middleOf(const TriMesh& mesh, const TriMeshEdge& edge) {
    const std::vector<Vector>& p = mesh.vertices();
    if (!isDiagonal(edge)) return midpoint(p[edge.from], p[edge.to]);
    // The four corners of the quad are the ends of the diagonal and the corners that face it on
    // either side.
    return quadFaceRule(p[edge.from], p[edge.to], p[edge.first.opposite], p[edge.second.opposite]);
}

// Sums up, for each vertex of a mesh, the points around it.
class Neighbourhoods {
public:
    struct Sum {
        Vector points;
        float weight = 0;
        bool onBoundary = false;
    };

    explicit Neighbourhoods(const TriMesh& mesh) : sums(mesh.vertices().size()) {
        // The marks must be complete before the first sum, because addAlong asks for those of both
        // ends.
        for (const TriMeshEdge& edge : mesh.edges)
            if (edge.isBoundary()) sums[edge.from].onBoundary = sums[edge.to].onBoundary = true;
    }
    void add(int vertex, const Vector& point, float weight) {
        sums[vertex].points += point * weight;
        sums[vertex].weight += weight;
    }
    // A vertex on the boundary follows only neighbours on the boundary.
    void addAlong(int vertex, int neighbour, const Vector& point) {
        if (!sums[vertex].onBoundary || sums[neighbour].onBoundary) add(vertex, point, 1);
    }
    // On the boundary a vertex counts ownWeight times, inside it keeps innerShare(weight) of its place.
    void move(std::vector<Vector>& vertices, float ownWeight, double (*innerShare)(double)) const {
        for (size_t v = 0; v < sums.size(); v++) {
            const auto& [points, weight, onBoundary] = sums[v];
            // A vertex that got no points stays in place; the division below would fail for it.
            if (weight == 0) continue;
            const float kept = onBoundary ? ownWeight / (weight + ownWeight) : float(innerShare(weight));
            // The sum is divided by its weight to give an average, which gets the share that the
            // vertex does not keep.
            vertices[v] = points * ((1 - kept) / weight) + vertices[v] * kept;
        }
    }

private:
    std::vector<Sum> sums;
};

// Loop's vertex rule, for sums over the middles of edges instead of the neighbours themselves.
double shareAmongMidpoints(double valence) { return 1 - 2 * loopWeight(valence); }

Neighbourhoods sumVisibleNeighbours(const TriMesh& mesh) {
    Neighbourhoods around(mesh);
    for (const TriMeshEdge& edge : mesh.edges) {
        // Skipping hidden edges keeps a quad's corner from following the corner across the
        // diagonal.
        if (!edge.visible) continue;
        around.addAlong(edge.from, edge.to, mesh.vertices()[edge.to]);
        around.addAlong(edge.to, edge.from, mesh.vertices()[edge.from]);
    }
    return around;
}

// The point of the face opposite the edge: its third corner, or where the face is half of a quad, the middle
// of the quad's far side.
Vector farPoint(const TriMesh& mesh, const TriMeshEdge::Use& use) {
    const Vector& corner = mesh.vertices()[use.opposite];
    // Looks at the two other sides of the face. In a quad A B C D cut from A to C, the edge A B
    // has the corner C; beyond the diagonal lies D, and the result is the middle of C D.
    for (int slot : {nextCorner(use.slot), previousCorner(use.slot)}) {
        const TriMeshEdge& edge = mesh.edges[mesh.faces[use.face].edge[slot]];
        if (isDiagonal(edge)) return midpoint(corner, mesh.vertices()[edge.across(use.face).opposite]);
    }
    return corner;
}

// New edges have the value of the edge that they lie on or run beside.
std::vector<TriMeshFace> splitFaces(const TriMesh& source) {
    std::vector<TriMeshFace> faces;
    for (const TriMeshFace& face : source.faces) {
        const Vector& w = face.edgeValue;
        // Edge e has its new vertex at vertexCount + e. With 6 old vertices, that of edge 0 is
        // vertex 6.
        const auto middle = [&](int k) { return source.vertexCount() + face.edge[k]; };
        for (int k = 0; k < 3; k++) {
            const int next = nextCorner(k), previous = previousCorner(k);
            // Corner face k is number 4 * f + k. Its slot 0 cuts off the corner and runs beside
            // the edge opposite; slots 1 and 2 are halves of the old edges.
            faces.push_back({{middle(k), middle(previous), face.vertex[k]}, {w[next], w[previous], w[k]}});
        }
        // The middle face comes last, as 4 * f + 3. Its slot k joins the middles of edges k and k
        // + 1 and runs beside the third edge.
        faces.push_back({{middle(0), middle(1), middle(2)}, {w[2], w[0], w[1]}});
    }
    return faces;
}

} // namespace

TriMesh refineOnce(const TriMesh& source) {
    const std::vector<Vector>& p = source.vertices();
    TriMesh target;
    target.vertices() = p;
    Neighbourhoods around(source);
    for (const TriMeshEdge& edge : source.edges) {
        Vector middle = middleOf(source, edge);
        if (isDiagonal(edge)) {
            // A quad's middle counts for all four corners, with half the weight of an edge's
            // middle.
            for (int vertex : {edge.from, edge.to, edge.first.opposite, edge.second.opposite})
                around.add(vertex, middle, 0.5f);
        } else {
            around.addAlong(edge.from, edge.to, middle);
            around.addAlong(edge.to, edge.from, middle);
            // Only now does the edge rule replace the plain middle, which the sums for the ends
            // have already used.
            if (!edge.isBoundary())
                middle = edgeRule(p[edge.from], p[edge.to], farPoint(source, edge.first),
                                  farPoint(source, edge.second));
        }
        target.vertices().push_back(middle);
    }
    // The sums cover the source's vertices, so the new ones behind them are not moved.
    around.move(target.vertices(), 6, shareAmongMidpoints);
    target.faces = splitFaces(source);
    target.buildEdges();
    return target;
}

TriMesh refineMesh(const TriMesh& source, int steps) {
    TriMesh mesh;
    mesh.copyFrom(source);
    // Each step makes four faces of one: 8 faces become 512 after three steps. With no steps the
    // result is a plain copy.
    for (int i = 0; i < steps; i++) mesh = refineOnce(mesh);
    return mesh;
}

TriMesh splitFourWay(const TriMesh& source) {
    TriMesh target;
    target.vertices() = source.vertices();
    target.faces = splitFaces(source);
    // Copies the source edge to keep its visibility, but counts its faces afresh, since attach
    // chooses the free use by that count.
    const auto addEdge = [&](TriMeshEdge edge, int from, int to) {
        edge.from = from;
        edge.to = to;
        edge.faceCount = 0;
        target.edges.push_back(edge);
    };
    const auto attach = [&](int e, int face, int slot) {
        TriMeshEdge& edge = target.edges[e];
        // The first two faces fill first and second; further ones are counted but not stored.
        if (edge.faceCount < 2)
            (edge.faceCount ? edge.second : edge.first) = {face, slot,
                                                           target.faces[face].vertex[previousCorner(slot)]};
        edge.faceCount++;
        target.faces[face].edge[slot] = e;
    };

    for (const TriMeshEdge& edge : source.edges) {
        const int middle = target.vertexCount();
        target.vertices().push_back(middleOf(source, edge));
        // Edge e becomes the edges 2 * e, from its start to the middle, and 2 * e + 1, from the
        // middle to its end. The loop over the faces finds the halves by these numbers.
        addEdge(edge, edge.from, middle);
        addEdge(edge, middle, edge.to);
    }
    for (int f = 0; f < source.faceCount(); f++) {
        const TriMeshFace& face = source.faces[f];
        const int centre = 4 * f + 3;
        for (int k = 0; k < 3; k++) {
            // inner is the index that addEdge is about to fill, so it has to be taken before that
            // call.
            const int e = face.edge[k], next = nextCorner(k), inner = target.edgeCount();
            // A face may run along the edge backwards. Then its corner k lies at the edge's end
            // and gets the second half: 11 instead of 10 for edge 5.
            const bool forward = source.edges[e].from == face.vertex[k];
            attach(2 * e + !forward, 4 * f + k, 2);
            attach(2 * e + forward, 4 * f + next, 1);
            const std::array<int, 3>& middles = target.faces[centre].vertex;
            // The edge between two middles takes the visibility of the side that it runs beside,
            // so one beside a diagonal is hidden too.
            addEdge(source.edges[face.edge[previousCorner(k)]], middles[k], middles[next]);
            attach(inner, centre, k);
            attach(inner, 4 * f + next, 0);
        }
    }
    // The edges are complete by now, so only the normals are still to be computed.
    target.computeNormals();
    return target;
}

void relaxVertices(TriMesh& mesh) {
    // After a split the neighbours are middles of old edges, which hold half of the vertex
    // already; shareAmongMidpoints allows for that. At valence 4 a vertex keeps 1 - 2 * 0.484375 =
    // 0.03125 of its place.
    sumVisibleNeighbours(mesh).move(mesh.vertices(), 2, shareAmongMidpoints);
}

void projectToLimit(TriMesh& mesh) {
    // On a border with two neighbours a vertex keeps 4 / 6 of its place and takes 1 / 6 of each,
    // the limit of a cubic spline. The sums are complete before the first vertex moves, so the
    // order does not matter.
    sumVisibleNeighbours(mesh).move(mesh.vertices(), 4,
                                    [](double valence) { return 1 - loopLimitWeight(valence); });
    mesh.computeNormals();
}

} // namespace KUtils
