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

    numbers.map { |number| Float(number) }
  end

  def difference(a, b) = [a[0] - b[0], a[1] - b[1], a[2] - b[2]]
  def cross(a, b) = [a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]]
  def dot(a, b) = a[0] * b[0] + a[1] * b[1] + a[2] * b[2]

  # Nil for what has no direction.
  def unit(vector)
    length = Math.sqrt(dot(vector, vector))
    [vector[0] / length, vector[1] / length, vector[2] / length] if length > 0 && length.finite?
  end

  # Of a flat, convex polygon; nil when it has no area.
  def normal(points)
    corner = 2
    while corner < points.size
      found = unit(cross(difference(points[corner - 1], points[0]), difference(points[corner], points[0])))
      return found if found

      corner += 1
    end
  end

  def transform(x_axis, y_axis, z_axis, offset) = [*x_axis, 0, *y_axis, 0, *z_axis, 0, *offset, 1]

  def checked_transform(numbers)
    raise ArgumentError, "a transform is 16 numbers" unless numbers.size == 16

    numbers.map { |number| Float(number) }
  end

  # Scaled, then turned about z by degrees, then moved.
  def placement(at: [0, 0, 0], turn: 0, scale: 1)
    cos = Math.cos(turn * Math::PI / 180) * scale
    sin = Math.sin(turn * Math::PI / 180) * scale
    transform([cos, sin, 0], [-sin, cos, 0], [0, 0, scale], at)
  end

  # First the inner, then the outer.
  def compose(outer, inner)
    x_axis, y_axis, z_axis, offset = inner.each_slice(4).map do |x, y, z|
      Array.new(3) { |i| x * outer[i] + y * outer[4 + i] + z * outer[8 + i] }
    end
    transform(x_axis, y_axis, z_axis, Array.new(3) { |i| offset[i] + outer[12 + i] })
  end

  IDENTITY = placement.freeze
end
