# A brick house in its garden, built in the modeller:  ./render examples/house.rb
# The stored materials, lamp and options in house/ come from house/write_assets.cpp.

require "tmpdir"
require_relative "house/shapes"
include Shapes

MODEL = Dizuruze.active_model
HERE = MODEL.entities

def stored(name) = "#{__dir__}/house/#{name}"
def paint(name, *color) = MODEL.materials.add(name).tap { _1.color = color }
def define(name) = MODEL.define(name).tap { yield _1.entities }
def put(definition, x, y, z = 0, **pose) = HERE.place(definition, Geom.placement(at: [x, y, z], **pose))

KeloForDizuruZe.load_options(stored("day.orlopt"))
brick, glass, leaf = %w[brick glass leaf].map { KeloForDizuruZe.load_material(stored("#{_1}.orlmat")) }
white = paint("White", 228, 224, 214)
green = paint("Dark green", 48, 88, 74)
stone = paint("Stone", 182, 172, 154)
iron = paint("Iron", 52, 52, 56)
bark = paint("Bark", 104, 86, 70)
slates = [[84, 88, 98], [94, 97, 106], [76, 80, 90]].map { paint("Slate", *_1) }
greens = [[92, 122, 52], [112, 136, 62], [138, 146, 76]].map { paint("Grass", *_1) }

# --- The walls, 9 by 6 metres. The front looks along -y.

EAVES = 3.0
RIDGE = 5.7

# A wall that runs along x, with openings given by their middles: width, bottom and top.
def wall(material, half, openings)
  define("Wall") do |faces|
    left = -half
    openings.each do |middle, (width, bottom, top)|
      gap = (middle - width / 2)..(middle + width / 2)
      [[left..gap.begin, 0..EAVES], [gap, 0..bottom], [gap, top..EAVES]].each { |x, z| box(faces, material, x, 0..0.3, z) }
      left = gap.end
    end
    box(faces, material, left..half, 0..0.3, 0..EAVES)
  end
end

opening = [1.2, 1.0, 2.4]
put(wall(brick, 4.5, { -2.7 => opening, 0 => [1.1, 0.3, 2.4], 2.7 => opening }), 0, -3)
put(wall(brick, 2.7, { -1.35 => opening, 1.35 => opening }), -4.5, 0, turn: -90)
put(wall(brick, 2.7, {}), 4.5, 0, turn: 90)
put(wall(brick, 4.5, {}), 0, 3, turn: 180)
[-4.5, 4.2].each { prism(HERE, brick, [[_1, -3, EAVES], [_1, 3, EAVES], [_1, 0, RIDGE]], [0.3, 0, 0]) }
box(HERE, stone, -4.55..4.55, -3.05..3.05, 0..0.3)
box(HERE, brick, 2.2..3.2, -0.4..0.4, 4.8..6.6)
box(HERE, stone, 2.13..3.27, -0.47..0.47, 6.6..6.7)
[2.48, 2.92].each { tube(HERE, iron, [_1, 0, 6.7], [_1, 0, 7.05], 0.13, 0.1, sides: 16) }

window = define("Window") do |faces|
  face(faces, glass, [[-0.6, 0.13, 0], [0.6, 0.13, 0], [0.6, 0.13, 1.4], [-0.6, 0.13, 1.4]])
  [-0.6..-0.53, -0.04..0.04, 0.53..0.6].each { box(faces, white, _1, 0.08..0.16, 0..1.4) }
  [0..0.07, 0.46..0.49, 0.91..0.94, 1.33..1.4].each { box(faces, white, -0.6..0.6, 0.09..0.15, _1) }
  box(faces, stone, -0.7..0.7, -0.09..0.1, -0.08..0.005)
  box(faces, stone, -0.75..0.75, -0.015..0.1, 1.395..1.6)
  [-1, 1].each do |side|
    [0.62..0.68, 1.1..1.16].each { box(faces, green, (side * _1.begin)..(side * _1.end), -0.05..0, 0..1.39) }
    20.times { box(faces, green, (side * 0.68)..(side * 1.1), -0.04..0, (0.07 * _1)..(0.07 * _1 + 0.055)) }
    5.times { tube(faces, white, [side * (0.55 - 0.06 * _1), 0.24, 0], [side * (0.55 - 0.06 * _1), 0.24, 1.4], 0.035) }
  end
end
[-2.7, 2.7].each { put(window, _1, -3, 1) }
[-1.35, 1.35].each { put(window, -4.5, _1, 1, turn: -90) }

box(HERE, green, -0.55..0.55, -2.86..-2.8, 0.3..2.4)
[-0.55..-0.47, 0.47..0.55].each { box(HERE, white, _1, -2.93..-2.8, 0.3..2.4) }
[-0.38..-0.05, 0.05..0.38].product([0.5..1.15, 1.3..2.2]) { |x, z| box(HERE, green, x, -2.885..-2.8, z) }
box(HERE, stone, -0.7..0.7, -3.015..-2.8, 2.395..2.6)
box(HERE, stone, -0.9..0.9, -3.6..-3, 0..0.28)
box(HERE, stone, -1.1..1.1, -3.95..-3, 0..0.14)

lamp = define("Lamp") do |faces|
  point_light = 2
  faces.add_light(Quillix.convert_light(File.binread(stored("lamp.record")).bytes, point_light))
  tube(faces, iron, [0, 0, 0.08], [0, 0, 0.2], 0.13, 0.01)
  tube(faces, iron, [0, 0, 0.19], [0, 0.25, 0.19], 0.012)
  tube(faces, glass, [0, 0, -0.12], [0, 0, 0.08], 0.06, 0.1)
end
put(lamp, 0.95, -3.25, 2.05)

# --- The roof: two slopes of slates, each lying on the one below.

def on_slope(x, y, lift) = [x, y, RIDGE + y * (RIDGE - EAVES) / 3 + lift]

slope = define("Slope") do |faces|
  prism(faces, white, [[-3.4, -0.08], [0, -0.08], [0, 0.1], [-3.4, 0.1]].map { on_slope(-4.85, *_1) }, [9.7, 0, 0])
  20.times do |row|
    edges = [-4.9, *(-4.9 + 0.14 * (2 - row % 2)).step(4.89, 0.28), 4.9]
    low, high = -3.48 + 0.174 * row, -3.48 + 0.174 * (row + 1)
    edges.each_cons(2) do |left, right|
      outline = [[low, 0.105], [high, 0.105], [high, 0.11], [low, between(0.14..0.155)]].map { on_slope(left, *_1) }
      prism(faces, slates.sample(random: RANDOM), outline, [right - left - 0.008, 0, 0])
    end
  end
  tube(faces, iron, on_slope(-4.9, -3.5, 0.03), on_slope(4.9, -3.5, 0.03), 0.06)
  tube(faces, iron, [4.3, -3.1, 2.4], [4.3, -3.5, 2.57], 0.04)
  tube(faces, iron, [4.3, -3.1, 0], [4.3, -3.1, 2.42], 0.04)
end
[0, 180].each { put(slope, 0, 0, turn: _1) }
tube(HERE, slates.first, on_slope(-4.9, 0, 0.07), on_slope(4.9, 0, 0.07), 0.1)

# Paints the roof red, and takes it back.
MODEL.start_operation("Paint the roof")
slates.each { _1.color = [200, 30, 20] }
MODEL.commit_operation
MODEL.undo

# --- The garden

face(HERE, paint("Earth", 88, 108, 52), [[-900, -900, 0], [900, -900, 0], [900, 900, 0], [-900, 900, 0]])
turf = define("Turf") { grass(_1, greens, 1500) }
(-12..14).to_a.product((-14..7).to_a) do |x, y|
  put(turf, x, y, turn: 90 * between(0..3)) unless (x.abs < 5 && y.abs < 3) || (x.zero? && y.negative?)
end
(-14..-4.4).step(0.55) { |y| [-0.56..-0.01, 0.01..0.56].each { box(HERE, stone, _1, y..(y + 0.52), 0..between(0.05..0.06)) } }

fence = define("Fence") do |faces|
  [0.25..0.33, 0.7..0.78].each { box(faces, white, 0..1.8, 0.02..0.05, _1) }
  (0...1.8).step(0.15) do |x|
    prism(faces, white, [[x, 0], [x + 0.08, 0], [x + 0.08, 0.92], [x + 0.04, 1], [x, 0.92]].map { [_1, 0.02, _2] }, [0, -0.02, 0])
  end
end
(-14.0..14).step(1.8) { put(fence, _1, 7) }
(-13.0..5).step(1.8) { put(fence, 14.4, _1, turn: 90) }

bush = define("Bush") { foliage(_1, leaf, [0, 0, 0.35], 0.55, 2500, 0.035) }
blossoms = define("Blossoms") { foliage(_1, nil, [0, 0, 0.42], 0.58, 350, 0.028) }
petals = [[232, 120, 150], [245, 240, 228], [150, 110, 200]].map { paint("Petal", *_1) }.cycle
[[-3.9, -3.7], [-2.9, -3.6], [-1.8, -3.7], [1.8, -3.7], [2.8, -3.6], [3.8, -3.7], [-5.2, -0.1], [-5.2, 2.6]].each do |x, y|
  pose = { turn: between(0..360), scale: between(0.8..1.1) }
  put(bush, x, y, **pose)
  put(blossoms, x, y, **pose).material = petals.next
end

tree = define("Tree") { branch(_1, bark, leaf, [0, 0, 0], [0, 0, 1], 2.1, 4) }
130.times do # a wood on the horizon
  x, y = Complex.polar(between(55.0..90), between(0.2..1.9)).rect
  put(tree, x, y, -2, turn: between(0..360), scale: between(1.2..1.9))
end

MODEL.camera.set([-9.6, -13.2, 1.9], [0, 0, 2.9])
MODEL.camera.fov = 62

# The trees of the garden stay in a file, and the model holds only a preview of them.
Dir.mktmpdir do |folder|
  slots = KeloForDizuruZe.export_proxy(tree, "#{folder}/tree.klmesh")
  file = Kelo::KLMeshFile.new
  UI.answers << "#{folder}/tree.klmesh" # for load, which asks for the file
  proxy = define("Tree proxy") { |_| }
  proxy.proxy = file.load(nil)
  file.addPreviewMeshToEntitiesObject(proxy.entities)
  both = MODEL.materials[file.makeDefaultMultiMaterial("Tree")].tap { _1.slots = slots }
  [[-6.3, 6, 1.2], [8.6, -1.5, 1.15], [12, 5, 1.4], [-2, 11, 1.5], [-5.6, -17.5, 1]].each do |x, y, scale|
    put(proxy, x, y, turn: between(0..360), scale:).material = both
  end

  KeloForDizuruZe.render(alpha: false)
end
