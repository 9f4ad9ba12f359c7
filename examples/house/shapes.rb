# Solids and plants, added to a list of entities face by face.

module Shapes
  SIDES_OF_BOX = [[0, 2, 3, 1], [4, 5, 7, 6], [0, 1, 5, 4], [2, 6, 7, 3], [0, 4, 6, 2], [1, 3, 7, 5]].freeze
  RANDOM = Random.new(7)

  refine Array do
    def plus(other, times = 1) = zip(other).map { |own, added| own + added * times }
  end
  using self

  module_function

  def face(entities, material, points) = entities.add_face(points).material = material

  # A box between the ends of three ranges.
  def box(entities, material, x, y, z)
    corners = [z, y, x].map { [_1.begin, _1.end].sort }.then { |first, *rest| first.product(*rest) }.map(&:reverse)
    SIDES_OF_BOX.each { face(entities, material, corners.values_at(*_1)) }
  end

  # A convex outline, drawn out along a vector that points to its front.
  def prism(entities, material, outline, along)
    moved = outline.map { _1.plus(along) }
    face(entities, material, outline.reverse)
    face(entities, material, moved)
    outline.each_index { |i| face(entities, material, [outline[i - 1], outline[i], moved[i], moved[i - 1]]) }
  end

  def tube(entities, material, from, to, radius, end_radius = radius, sides: 8)
    u, v = across(Geom.difference(to, from))
    ring = lambda do |centre, size|
      Array.new(sides) { |i| Complex.polar(size, 2 * Math::PI * i / sides) }.map { centre.plus(u, _1.real).plus(v, _1.imag) }
    end
    near, far = ring[from, radius], ring[to, end_radius]
    sides.times { |i| face(entities, material, [near[i - 1], near[i], far[i], far[i - 1]]) }
  end

  def across(direction)
    u = Geom.unit(Geom.cross(direction, [0.01, 1, 0.02]))
    [u, Geom.unit(Geom.cross(direction, u))]
  end

  def between(range) = RANDOM.rand(range)
  def in_ball = loop { Array.new(3) { between(-1.0..1.0) }.then { return _1 if Geom.dot(_1, _1) < 1 } }

  # A cloud of leaves that mostly look up.
  def foliage(entities, material, centre, radius, count, size)
    count.times do
      u, v = across(in_ball.plus([0, 0, 0.6]))
      middle = centre.plus(in_ball, radius)
      face(entities, material, [[u, 1], [v, 0.6], [u, -1], [v, -0.6]].map { |way, far| middle.plus(way, far * size) })
    end
  end

  def branch(entities, bark, leaf, from, direction, length, forks)
    to = from.plus(direction, length)
    radius = 0.028 * 1.55**forks
    tube(entities, bark, from, to, radius, radius / 1.5)
    foliage(entities, leaf, to, 0.7, 170, 0.085) if forks < 2
    return if forks.zero?

    u, v = across(direction)
    first = between(0.0..Math::PI)
    3.times do |i|
      aside = Complex.polar(between(0.45..0.95), first + 2 * Math::PI * i / 3)
      onward = Geom.unit(direction.plus(u, aside.real).plus(v, aside.imag).plus([0, 0, 0.15]))
      branch(entities, bark, leaf, to, onward, length * between(0.6..0.8), forks - 1)
    end
  end

  # Blades on a square metre around the origin.
  def grass(entities, materials, count)
    count.times do
      foot = [between(-0.5..0.5), between(-0.5..0.5), 0]
      width = [*Complex.polar(0.007, between(0.0..2 * Math::PI)).rect, 0]
      tip = foot.plus([0, 0, 0.09]).plus(in_ball, 0.05)
      face(entities, materials.sample(random: RANDOM), [foot.plus(width, -1), foot.plus(width), tip])
    end
  end
end
