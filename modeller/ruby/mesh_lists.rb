module KeloForDizuruZe
  # Faces as the six lists that Kelo.createMesh and Kelo::KLMeshFile#addMesh take. Every face has vertices of its
  # own, each with a normal and a place on the texture.
  class MeshLists
    # Metres from which on the edges of a face must be long to keep their shape in single precision: at least a
    # millionth of their distance.
    VERY_FAR = 100_000
    LEAST_SHARE = 1e-6

    # The lists hold single precision: the corners of faces far away are told from an origin near them.
    def self.of(faces, material_id = 0, transform = nil, origin: [0, 0, 0])
      lists = new(material_id, transform, origin)
      faces.each { |face| lists.add(face) }
      lists.to_a
    end

    def initialize(material_id, transform, origin)
      @material_id = material_id
      @transform = transform
      @origin = origin unless origin.all?(&:zero?)
      @normal_transform = transform && Geom.for_normals(transform)
      @vertices = Kelo::DefVectorListParam.new("vertices")
      @triangles = Kelo::DefIntListParam.new("faces")
      @normals = Kelo::DefVectorListParam.new("normals")
      @uvws = Kelo::VectorTable.new
      @material_ids = Kelo::DefIntListParam.new("face_mtlIDs")
      @vertex_count = 0
    end

    def to_a = [@vertices, @triangles, @normals, @uvws, @uvws, @material_ids]

    def add(face)
      points = @origin ? face.points.map { Geom.difference(_1, @origin) } : face.points
      @transform ? add_placed_vertices(points, face.normal) : add_vertices(points, face.normal)
      face.uvs ? face.uvs.each { |u, v| @uvws.appendVector(u, v, 0) } : add_plane_uvs(points, face.normal)
      add_fan(points.size)
    end

    private

    def add_vertices(points, (nx, ny, nz))
      points.each do |x, y, z|
        @vertices.appendVector(x, y, z)
        @normals.appendVector(nx, ny, nz)
      end
    end

    # addMesh could place the points itself, but it transforms normals like edges, which tilts them.
    def add_placed_vertices(points, normal)
      placed_normal = Geom.unit(Geom.apply(@normal_transform, normal)) || normal
      placed = points.map { Geom.apply(@transform, _1) }
      check_distance(placed)
      add_vertices(placed, placed_normal)
    end

    def check_distance(points)
      distance = points.first.map(&:abs).max
      return if distance < VERY_FAR

      edges = points.zip(points.rotate).map { |from, to| Geom.length(Geom.difference(to, from)) }
      return if edges.min > LEAST_SHARE * distance

      raise Error, "a face lies #{(distance / 1000).round} km from the origin, where a proxy cannot keep its shape: " \
                   "build it near the origin, and place the proxy where it belongs"
    end

    # Texture coordinates for a face that has none: one period a metre in its plane, u level and v uphill. On
    # a level face u is x.
    def add_plane_uvs(points, (nx, ny, nz))
      slope = Math.hypot(nx, ny)
      ux = slope > 1e-6 ? -ny / slope : 1.0
      uy = slope > 1e-6 ? nx / slope : 0.0
      vx = -nz * uy
      vy = nz * ux
      points.each { |x, y, z| @uvws.appendVector(x * ux + y * uy, x * vx + y * vy + z * slope, 0) }
    end

    def add_fan(corners)
      first = @vertex_count
      @vertex_count += corners
      (first + 2).upto(@vertex_count - 1) do |last|
        @triangles.appendInt(first)
        @triangles.appendInt(last - 1)
        @triangles.appendInt(last)
        @material_ids.appendInt(@material_id)
      end
    end
  end
end
