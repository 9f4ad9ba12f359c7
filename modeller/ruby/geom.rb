# Points and directions are arrays of three numbers, transforms arrays of 16: see dizuruze.rb.

module Geom
  class PolygonMesh
    def initialize(_point_count = 0, _face_count = 0)
      @points = []
      @polygons = []
    end

    attr_reader :polygons # each the list of its points

    def add_point(point) = @points.push(Geom.point(point)).size - 1
    def add_polygon(*indices) = @polygons.push(indices.map { |index| @points.fetch(index) }).size - 1
  end

  module_function

  def point(numbers)
    raise ArgumentError, "a point is three numbers" unless numbers.size == 3

    [Float(numbers[0]), Float(numbers[1]), Float(numbers[2])]
  end

  def difference(a, b) = [a[0] - b[0], a[1] - b[1], a[2] - b[2]]
  def cross(a, b) = [a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]]
  def dot(a, b) = a[0] * b[0] + a[1] * b[1] + a[2] * b[2]

  def length(vector) = Math.sqrt(dot(vector, vector))

  # Nil for a vector without a direction, which is zero or not finite.
  def unit(vector)
    length = length(vector)
    [vector[0] / length, vector[1] / length, vector[2] / length] if length > 0 && length.finite?
  end

  # Perpendicular to the triangle; its length is twice the triangle's area.
  def area_vector(a, b, c) = cross(difference(b, a), difference(c, a))

  # The unit normal of a polygon, or nil when it has no area. A polygon is rendered as a fan about its first
  # point, which must not fold over.
  def normal(points)
    return if points.size < 3
    return unit(area_vector(*points)) if points.size == 3

    triangles = (2...points.size).map { |last| area_vector(points[0], points[last - 1], points[last]) }
    whole = triangles.reduce { |a, b| [a[0] + b[0], a[1] + b[1], a[2] + b[2]] }
    rounding = 1e-6 * dot(whole, whole)
    raise ArgumentError, "a face must be convex, and without holes" if triangles.any? { dot(_1, whole) < -rounding }

    unit(whole)
  end

  def transform(x_axis, y_axis, z_axis, offset) = [*x_axis, 0, *y_axis, 0, *z_axis, 0, *offset, 1]

  def checked_transform(numbers)
    raise ArgumentError, "a transform is 16 finite numbers" unless numbers.size == 16 && numbers.all? { Float(_1).finite? }

    numbers.map { |number| Float(number) }
  end

  # A transform that scales, then turns about z by degrees, then moves.
  def placement(at: [0, 0, 0], turn: 0, scale: 1)
    cos = Math.cos(turn * Math::PI / 180) * scale
    sin = Math.sin(turn * Math::PI / 180) * scale
    transform([cos, sin, 0], [-sin, cos, 0], [0, 0, scale], at)
  end

  # One transform that does what first the inner and then the outer do.
  def compose(outer, inner)
    x_axis, y_axis, z_axis, offset = inner.each_slice(4).map do |x, y, z|
      Array.new(3) { |i| x * outer[i] + y * outer[4 + i] + z * outer[8 + i] }
    end
    transform(x_axis, y_axis, z_axis, Array.new(3) { |i| offset[i] + outer[12 + i] })
  end

  def apply(transform, (x, y, z))
    Array.new(3) { |i| x * transform[i] + y * transform[4 + i] + z * transform[8 + i] + transform[12 + i] }
  end

  # The transform for the normals of faces that are placed so: they stay perpendicular to their faces, and on
  # the same side, however the placement stretches or mirrors.
  def for_normals(placement)
    x, y, z = placement.each_slice(4).to_a
    axes = [cross(y, z), cross(z, x), cross(x, y)]
    axes.map! { |axis| axis.map(&:-@) } if dot(x, axes.first).negative?
    transform(*axes, [0, 0, 0])
  end

  IDENTITY = placement.freeze
end
